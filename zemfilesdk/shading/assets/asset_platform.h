#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

// What the library asks of a host's asset platform. A host implements these interfaces, or takes
// `KZemMemoryAssetLibraryManager`; without a registered manager none of them is called.
//
// Instances, descriptors, libraries and readers that an operation hands out are given up with `release`. Any
// operation may throw.

namespace quillmar::platform::core::string {

class WideString;

/// A text in UTF-8. Lengths and positions count bytes.
class ZEMSDK_API IString {
public:
    virtual ~IString();

    /// Never null; good until the text changes.
    virtual const char* value() const = 0;
    virtual size_t length() const = 0;
    /// Null is the empty text.
    virtual void set(const char* text) = 0;

    const char* string() const { return value(); }
    bool isEmpty() const { return length() == 0; }
    void set(const IString& other) { set(other.value()); }
};

/// A UTF-8 string that owns its text.
class ZEMSDK_API UTF8String : public IString {
public:
    static constexpr size_t npos = std::string::npos;

    UTF8String() = default;
    UTF8String(const char* text) : mText(text ? text : "") {}
    UTF8String(const IString& other) : UTF8String(other.value()) {}
    UTF8String(const WideString& wide);

    const char* value() const override;
    size_t length() const override;
    void set(const char* text) override;
    using IString::set;

    /// As much of the range as there is.
    UTF8String substr(size_t start, size_t count = npos) const;
    /// Appends to this text.
    UTF8String& concat(const UTF8String& other);
    /// `npos` when it isn't there.
    size_t find(const UTF8String& part, size_t start = 0) const { return mText.find(part.mText, start); }
    /// Below, at or above 0, byte by byte.
    int compare(const UTF8String& other) const { return mText.compare(other.mText); }

    friend bool operator==(const UTF8String& a, const UTF8String& b) { return a.mText == b.mText; }
    friend bool operator!=(const UTF8String& a, const UTF8String& b) { return a.mText != b.mText; }
    friend bool operator<(const UTF8String& a, const UTF8String& b) { return a.mText < b.mText; }

private:
    std::string mText;
};

/// A text of whole characters. File names are any bytes: one that isn't UTF-8 is held as U+DC80 to U+DCFF,
/// and comes back as it was.
class ZEMSDK_API WideString {
public:
    WideString() = default;
    WideString(const wchar_t* text) { set(text); }
    WideString(const UTF8String& text) { set(text); }

    void set(const wchar_t* text) { mText = text ? text : L""; }
    void set(const WideString& other) { mText = other.mText; }
    void set(const UTF8String& text);
    bool isEmpty() const { return mText.empty(); }
    const wchar_t* string() const { return mText.c_str(); }

private:
    std::wstring mText;
};

}  // namespace quillmar::platform::core::string

namespace quillmar::platform::core::io {

/// A stream of bytes to read from, to write to, or both.
class ZEMSDK_API IDataStream {
public:
    /// Where `rseek` counts from.
    enum EPosition : int { eStart = 0, eCurrent = 1, eEnd = 2 };

    virtual ~IDataStream();

    /// True, and nothing else, for a stream that is open.
    virtual bool open() = 0;
    /// False when something written was lost.
    virtual bool close() = 0;
    /// Both answer the number of bytes done; 0 on a stream that isn't open.
    virtual size_t read(void* buffer, size_t size) = 0;
    virtual size_t write(const void* data, size_t size) = 0;
    /// A full disk may show only here.
    virtual bool flush() = 0;
    /// The new position, or -1.
    virtual int64_t rseek(int64_t offset, int position) = 0;
};

/// A file, which isn't touched before `open`.
class ZEMSDK_API FileDataStream : public IDataStream {
public:
    /// The mode has the letters of `fopen`. A buffer size of 0 leaves the choice to the system.
    FileDataStream(const string::WideString& path, const string::WideString& mode, size_t bufferSize = 0);
    ~FileDataStream() override;
    FileDataStream(const FileDataStream&) = delete;
    FileDataStream& operator=(const FileDataStream&) = delete;

    bool open() override;
    bool close() override;
    size_t read(void* buffer, size_t size) override;
    size_t write(const void* data, size_t size) override;
    bool flush() override;
    int64_t rseek(int64_t offset, int position) override;

private:
    enum EDirection { eUnused, eReading, eWriting };

    bool Turn(EDirection direction);

    string::UTF8String mPath;
    string::UTF8String mMode;
    std::vector<char> mBuffer;
    FILE* mFile = nullptr;
    EDirection mDirection = eUnused;
    bool mHasLostData = false;
};

}  // namespace quillmar::platform::core::io

namespace quillmar::platform::assets {

using core::io::IDataStream;
using core::string::IString;
using core::string::UTF8String;
using core::string::WideString;

class IAssetInstance;

/// How the URI of a file that lies inside a library begins.
inline constexpr char kEmbeddedUriPrefix[] = "qmp:?asset=/";

/// A walk over the properties of an instance, which only reads.
class ZEMSDK_API IPropertyConstTable {
public:
    /// A property, and its value, live as long as their instance.
    class ZEMSDK_API IProperty {
    public:
        /// Each with the interface of its value. Others have none.
        enum EKind : int {
            eBinary = 1,          ///< `IBinaryValue`
            eString = 2,          ///< `IStringValue`
            eIdentifier = 3,      ///< `IStringValue`
            eUri = 4,             ///< `IUriValue`
            eBoolean = 5,         ///< `IBooleanValue`
            eInteger = 6,         ///< `IIntegerValue`
            eScalar = 7,          ///< `IScalarValue`
            eColor = 8,           ///< `IColorValue`
            eReference = 9,       ///< Connections only.
            eChoice = 10,         ///< `IIntegerValue`
            eText = 11,           ///< `IStringValue`
            eReferenceList = 12,  ///< Connections only.
        };

        enum EFlag : unsigned {
            /// The first of its texts counts.
            eHasTexts = 0x1,
            /// It takes no value from an object.
            eReadOnly = 0x2,
            eList = 0x4,
            /// A scalar whose unit is one of length.
            eDistance = 0x400,
        };

        /// A row of entries; `dynamic_cast` tells of which type.
        class ZEMSDK_API IValue {
        public:
            virtual ~IValue();
            virtual int count() const = 0;
            virtual void resize(int count) = 0;
        };

        /// A value whose entries are blocks of bytes.
        class ZEMSDK_API IBinaryValue : public IValue {
        public:
            ~IBinaryValue() override;
            virtual size_t size(int index = 0) const = 0;
            virtual const void* data(int index = 0) const = 0;
            virtual void setData(const void* data, size_t size, int index = 0) = 0;
        };

        /// A value whose entries are strings.
        class ZEMSDK_API IStringValue : public IValue {
        public:
            ~IStringValue() override;
            virtual UTF8String get(int index = 0) const = 0;
            virtual void set(const UTF8String& text, int index = 0) = 0;
        };

        /// A value whose entries are URIs, such as the files of a texture.
        class ZEMSDK_API IUriValue : public IValue {
        public:
            ~IUriValue() override;
            virtual UTF8String get(int index = 0) const = 0;
            virtual void set(const UTF8String& uri, int index = 0) = 0;
        };

        /// A value whose entries are true or false.
        class ZEMSDK_API IBooleanValue : public IValue {
        public:
            ~IBooleanValue() override;
            virtual bool get(int index = 0) const = 0;
            virtual void set(bool value, int index = 0) = 0;
        };

        /// A value whose entries are integers.
        class ZEMSDK_API IIntegerValue : public IValue {
        public:
            ~IIntegerValue() override;
            virtual int get(int index = 0) const = 0;
            virtual void set(int value, int index = 0) = 0;
        };

        /// A value whose entries are floating-point numbers with a common unit.
        class ZEMSDK_API IScalarValue : public IValue {
        public:
            ~IScalarValue() override;
            virtual double get(int index = 0) const = 0;
            virtual void set(double value, int index = 0) = 0;
            /// A code; 0 for none.
            virtual int unit() const = 0;
            virtual void setUnit(int unit) = 0;
        };

        /// A value whose entries are colors.
        class ZEMSDK_API IColorValue : public IValue {
        public:
            ~IColorValue() override;
            virtual void get(double& red, double& green, double& blue, double& alpha,
                             int index = 0) const = 0;
            virtual void set(double red, double green, double blue, double alpha, int index = 0) = 0;
        };

        virtual ~IProperty();

        virtual UTF8String name() const = 0;
        virtual int kind() const = 0;
        virtual unsigned flags() const = 0;
        virtual void texts(UTF8String& first, UTF8String& second) const = 0;
        /// Null for a kind without a value.
        virtual IValue* value() = 0;
        virtual const IValue* constValue() const = 0;

        virtual bool connectionEnabled() const = 0;
        virtual void setConnectionEnabled(bool enabled) = 0;
        virtual int connectionCount() const = 0;
        /// A new reference; null when there is no such connection.
        virtual IAssetInstance* connection(int index) const = 0;
        /// Appends a connection. The caller's reference stays the caller's.
        virtual bool connect(IAssetInstance* instance) = 0;
    };

    virtual ~IPropertyConstTable();

    virtual bool valid() const = 0;
    /// Null behind the last.
    virtual const IProperty* current() const = 0;
    virtual void next() = 0;
};

/// A walk that may change the properties.
class ZEMSDK_API IPropertyTable : public IPropertyConstTable {
public:
    ~IPropertyTable() override;
    IProperty* current() const override = 0;
};

/// Which properties an asset has.
class ZEMSDK_API IAssetSchema {
public:
    virtual ~IAssetSchema();
    virtual UTF8String name() const = 0;
    /// The asset type, such as "texture".
    virtual UTF8String typeName() const = 0;
};

/// The name of an asset.
class ZEMSDK_API IAssetDescriptor {
public:
    virtual UTF8String name() const = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetDescriptor();
};

/// One asset. An object of a scene may be one too: the scene then releases it in place of destroying it.
class ZEMSDK_API IAssetInstance {
public:
    /// A walk that begins at the property of that index, and goes back through `releaseProperties`.
    virtual IPropertyTable* properties(int first) = 0;
    virtual IPropertyConstTable* constProperties(int first) const = 0;
    virtual void releaseProperties(IPropertyTable* table) = 0;
    virtual void releaseConstProperties(IPropertyConstTable* table) const = 0;

    /// Lives as long as the instance.
    virtual const IAssetSchema* schema() const = 0;
    virtual IAssetDescriptor* descriptor() const = 0;

    /// The same instance, to be released once more.
    virtual IAssetInstance* newReference() = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetInstance();
};

/// Finds the files that assets and shader descriptions name.
class ZEMSDK_API IPathResolver {
public:
    virtual ~IPathResolver();

    /// The full path of the file.
    virtual bool resolve(const UTF8String& path, UTF8String& resolved) = 0;
    virtual int pathCount() const = 0;
    virtual bool searchPath(int index, UTF8String& folder) const = 0;
    /// An import tells of the folder that holds the media of its file. Does nothing here.
    virtual void addSearchPath(const UTF8String& folder);
};

/// Contains the interface `IPathSerializer`.
class ZEMSDK_API IAssetSerializer {
public:
    /// Decides in which form a library stores a path.
    class ZEMSDK_API IPathSerializer {
    public:
        virtual void serializePath(const IString& path, IString& stored) = 0;
        virtual ~IPathSerializer();
    };

    virtual ~IAssetSerializer() = 0;
};

/// What the host wants of a read. It passes from the host to the platform's reader unseen.
class ZEMSDK_API ILibraryRequest {
public:
    virtual ~ILibraryRequest() = 0;
};

/// How a library is serialized.
struct LibraryOptions {
    enum EFlag {
        /// The files that assets name go into the library.
        eEmbedExternalFiles = 0,
        /// Set for the copy that older readers take.
        eLegacy = 2,
        eFlagCount = 7,
    };

    bool flags[eFlagCount] = {};
};

/// A library of assets, which can be written to a stream.
class ZEMSDK_API IAssetLibrary {
public:
    /// The library takes a reference of its own, and tells the id under which a reader finds the instance.
    virtual bool addInstance(IAssetInstance* instance, UTF8String& id) = 0;
    /// Into a stream that is open. Throws when it fails.
    virtual void serialize(IDataStream& stream, IAssetSerializer::IPathSerializer& paths) = 0;
    virtual void setOptions(const LibraryOptions& options) = 0;
    /// Writes a file that lies inside the library into the folder, and tells its path.
    virtual bool extractFile(UTF8String& path, const UTF8String& uri, const UTF8String& folder,
                             bool overwrite) = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetLibrary();
};

/// Reads the assets of a library from a stream.
class ZEMSDK_API IAssetLibraryReader {
public:
    /// Opens the stream and leaves it open. False when it holds no library.
    virtual bool read(IDataStream& stream, ILibraryRequest* request) = 0;
    /// A new reference, or null.
    virtual IAssetInstance* findInstance(const UTF8String& id) = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetLibraryReader();
};

/// The pointer given to `KZemSdkManager::SetQMARAssetLibraryManager` points to exactly this class.
class ZEMSDK_API IAssetLibraryManager {
public:
    virtual ~IAssetLibraryManager();

    /// Null when the file holds no library. It goes back through `closeLibrary`.
    virtual IAssetLibrary* openLibrary(const WideString& path) = 0;
    virtual void closeLibrary(IAssetLibrary* library) = 0;
    virtual IAssetLibrary* createLibrary(const LibraryOptions& options) = 0;
    virtual IAssetLibraryReader* createLibraryReader() = 0;

    /// The manager's own; never null.
    virtual IPathResolver* pathResolver() = 0;
    virtual UTF8String rootFolder() const = 0;

    /// The manager's own, or null.
    virtual const IAssetSchema* findSchema(const UTF8String& name) const = 0;
    /// An empty id leaves the choice to the manager. Null when it can't be made.
    virtual IAssetInstance* createInstance(const IAssetSchema* schema, const UTF8String& id,
                                           const UTF8String& name) = 0;
};

}  // namespace quillmar::platform::assets
