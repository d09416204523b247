#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

// The interfaces of an asset platform. The platform stores assets of scenes, such as materials, in its own
// libraries. A host implements these interfaces or uses `KZemMemoryAssetLibraryManager`, and registers the
// platform's manager with `KZemSdkManager::SetQMARAssetLibraryManager`.
//
// Call `release` for each asset instance, descriptor, library and reader that a function returns. Libraries
// from `openLibrary` are different: close them with `closeLibrary`, and don't call `release`. All functions
// of the interfaces can throw exceptions.

namespace quillmar::platform::core::string {

class WideString;

/// A UTF-8 string. Lengths and positions are in bytes.
class ZEMSDK_API IString {
public:
    virtual ~IString();

    /// Returns the characters, never null. The pointer is valid until the string changes.
    virtual const char* value() const = 0;
    virtual size_t length() const = 0;
    /// Replaces the string. Null makes it empty.
    virtual void set(const char* text) = 0;

    const char* string() const { return value(); }
    bool isEmpty() const { return length() == 0; }
    void set(const IString& other) { set(other.value()); }
};

/// A UTF-8 string that owns its characters.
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

    /// Returns `count` bytes from the position `start`, or fewer if the string ends earlier.
    UTF8String substr(size_t start, size_t count = npos) const;
    /// Appends `other` to this string.
    UTF8String& concat(const UTF8String& other);
    /// Returns the position of the first match at or after `start`, or `npos` if there is none.
    size_t find(const UTF8String& part, size_t start = 0) const { return mText.find(part.mText, start); }
    /// Compares the strings byte by byte. Returns a negative value if this string comes first, 0 if both are
    /// equal, and otherwise a positive value.
    int compare(const UTF8String& other) const { return mText.compare(other.mText); }

    friend bool operator==(const UTF8String& a, const UTF8String& b) { return a.mText == b.mText; }
    friend bool operator!=(const UTF8String& a, const UTF8String& b) { return a.mText != b.mText; }
    friend bool operator<(const UTF8String& a, const UTF8String& b) { return a.mText < b.mText; }

private:
    std::string mText;
};

/// A string of wide characters: UTF-16 on Windows, and otherwise one `wchar_t` for each Unicode character.
///
/// File names can contain bytes that aren't valid UTF-8. Such a byte becomes a character from U+DC80 to
/// U+DCFF, and converting the string to `UTF8String` restores the byte.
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
    /// The position to which the offset of `rseek` is relative.
    enum EPosition : int { eStart = 0, eCurrent = 1, eEnd = 2 };

    virtual ~IDataStream();

    /// Opens the stream, or returns false if this fails. Does nothing and returns true if the stream is
    /// already open.
    virtual bool open() = 0;
    /// Closes the stream. Returns false if written data was lost.
    virtual bool close() = 0;
    /// `read` and `write` return the number of transferred bytes, or 0 if the stream isn't open.
    virtual size_t read(void* buffer, size_t size) = 0;
    virtual size_t write(const void* data, size_t size) = 0;
    /// Writes the buffered data. Returns false if the stream isn't open, or if written data was lost. `write`
    /// can succeed although the disk is full, because it may only fill the buffer.
    virtual bool flush() = 0;
    /// Changes the current position. `offset` is in bytes and relative to `position`, which is an
    /// `EPosition`. Returns the new position relative to the start of the stream, or -1 if this fails.
    virtual int64_t rseek(int64_t offset, int position) = 0;
};

/// A stream that reads and writes a file. The constructor doesn't open the file.
class ZEMSDK_API FileDataStream : public IDataStream {
public:
    /// `mode` is a mode of `fopen`, such as "rb". If `bufferSize` is 0, the system chooses the size of the
    /// buffer.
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

/// The beginning of URIs that refer to files embedded in an asset library.
inline constexpr char kEmbeddedUriPrefix[] = "qmp:?asset=/";

/// A read-only iterator over the properties of an asset.
class ZEMSDK_API IPropertyConstTable {
public:
    /// A property of an asset. The property and its value exist as long as the asset instance.
    class ZEMSDK_API IProperty {
    public:
        /// The kinds of properties, each with the interface that gives access to its value. References have
        /// connections instead of a value.
        enum EKind : int {
            eBinary = 1,          ///< `IBinaryValue`
            eString = 2,          ///< `IStringValue`
            eIdentifier = 3,      ///< `IStringValue`
            eUri = 4,             ///< `IUriValue`
            eBoolean = 5,         ///< `IBooleanValue`
            eInteger = 6,         ///< `IIntegerValue`
            eScalar = 7,          ///< `IScalarValue`
            eColor = 8,           ///< `IColorValue`
            eReference = 9,       ///< Has only connections.
            eChoice = 10,         ///< `IIntegerValue`
            eText = 11,           ///< `IStringValue`
            eReferenceList = 12,  ///< Has only connections.
        };

        enum EFlag : unsigned {
            /// The property has two texts, which `IProperty::texts` returns. When an object is created from
            /// the asset, its property gets the flag `ZemPropertyFlags::eFlagP` if the first text isn't
            /// empty.
            eHasTexts = 0x1,
            /// This property keeps its initial value when an asset is created from an object. The object's
            /// value isn't copied.
            eReadOnly = 0x2,
            eList = 0x4,
            /// The property is a scalar with a unit of length.
            eDistance = 0x400,
        };

        /// The value of a property, which is an array of entries. Use `dynamic_cast` to get the interface for
        /// the type of the entries, such as `IStringValue`.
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
            /// Returns the platform's code for the unit, or 0 if the value has no unit.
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
        /// Returns the value, or null if properties of this kind have none.
        virtual IValue* value() = 0;
        virtual const IValue* constValue() const = 0;

        virtual bool connectionEnabled() const = 0;
        virtual void setConnectionEnabled(bool enabled) = 0;
        virtual int connectionCount() const = 0;
        /// Returns the connected instance at `index`, or null if the index is out of range. The caller has to
        /// release the instance.
        virtual IAssetInstance* connection(int index) const = 0;
        /// Adds a connection to `instance`, or returns false if this fails. The caller still has to release
        /// its own reference to `instance`.
        virtual bool connect(IAssetInstance* instance) = 0;
    };

    virtual ~IPropertyConstTable();

    virtual bool valid() const = 0;
    /// Returns the current property, or null after the last one.
    virtual const IProperty* current() const = 0;
    virtual void next() = 0;
};

/// An iterator through which the properties of an asset can be changed.
class ZEMSDK_API IPropertyTable : public IPropertyConstTable {
public:
    ~IPropertyTable() override;
    IProperty* current() const override = 0;
};

/// The schema of an asset, which defines its properties.
class ZEMSDK_API IAssetSchema {
public:
    virtual ~IAssetSchema();
    virtual UTF8String name() const = 0;
    /// Returns the asset type, such as "texture".
    virtual UTF8String typeName() const = 0;
};

/// Contains the name of an asset.
class ZEMSDK_API IAssetDescriptor {
public:
    virtual UTF8String name() const = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetDescriptor();
};

/// An asset. A subclass of `KZemObject` can implement this interface too. If such an object was passed to
/// `KZemScene::AddAssetInstances`, the scene calls `release` instead of destroying the object.
class ZEMSDK_API IAssetInstance {
public:
    /// `properties` and `constProperties` return an iterator over the properties. It starts at the property
    /// with the index `first`. After use, pass the iterator to `releaseProperties` or
    /// `releaseConstProperties`.
    virtual IPropertyTable* properties(int first) = 0;
    virtual IPropertyConstTable* constProperties(int first) const = 0;
    virtual void releaseProperties(IPropertyTable* table) = 0;
    virtual void releaseConstProperties(IPropertyConstTable* table) const = 0;

    /// Returns the schema of the asset. The schema exists as long as the instance.
    virtual const IAssetSchema* schema() const = 0;
    virtual IAssetDescriptor* descriptor() const = 0;

    /// Adds a reference and returns this instance. Each reference needs its own call of `release`.
    virtual IAssetInstance* newReference() = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetInstance();
};

/// Finds the files that assets and shader descriptions refer to.
class ZEMSDK_API IPathResolver {
public:
    virtual ~IPathResolver();

    /// Finds a file, and sets `resolved` to its absolute path. Returns false if the file isn't found.
    virtual bool resolve(const UTF8String& path, UTF8String& resolved) = 0;
    virtual int pathCount() const = 0;
    virtual bool searchPath(int index, UTF8String& folder) const = 0;
    /// Adds a folder to search. The importer calls this function with the media folder of the imported file.
    /// The default implementation does nothing.
    virtual void addSearchPath(const UTF8String& folder);
};

/// Contains only the nested interface `IPathSerializer`, and has no functions of its own.
class ZEMSDK_API IAssetSerializer {
public:
    /// Converts the paths of files to the form in which an asset library stores them. Pass a path serializer
    /// to `IAssetLibrary::serialize`.
    class ZEMSDK_API IPathSerializer {
    public:
        virtual void serializePath(const IString& path, IString& stored) = 0;
        virtual ~IPathSerializer();
    };

    virtual ~IAssetSerializer() = 0;
};

/// Options for reading asset libraries. The host and its asset platform define what they contain. The host
/// registers the options with `KZemSdkManager::SetQMARAssetLibraryRequest`, and `IAssetLibraryReader::read`
/// receives them unchanged.
class ZEMSDK_API ILibraryRequest {
public:
    virtual ~ILibraryRequest() = 0;
};

/// Options for writing an asset library.
struct LibraryOptions {
    enum EFlag {
        /// Embed the files that assets refer to.
        eEmbedExternalFiles = 0,
        /// Write the library in a form that older readers understand. A scene file can contain a library
        /// twice: in the current form and in this older one.
        eLegacy = 2,
        eFlagCount = 7,
    };

    bool flags[eFlagCount] = {};
};

/// A library of assets, which can be written to a stream.
class ZEMSDK_API IAssetLibrary {
public:
    /// Adds an instance, and keeps a reference to it. Sets `id` to the id with which
    /// `IAssetLibraryReader::findInstance` finds the instance. Returns false if the instance can't be added.
    virtual bool addInstance(IAssetInstance* instance, UTF8String& id) = 0;
    /// Writes the library to a stream that is already open. Throws an exception if this fails.
    virtual void serialize(IDataStream& stream, IAssetSerializer::IPathSerializer& paths) = 0;
    virtual void setOptions(const LibraryOptions& options) = 0;
    /// Extracts the embedded file `uri` to `folder`, and sets `path` to the path of the extracted file.
    /// Returns false if this fails.
    virtual bool extractFile(UTF8String& path, const UTF8String& uri, const UTF8String& folder,
                             bool overwrite) = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetLibrary();
};

/// Reads the assets of a library from a stream.
class ZEMSDK_API IAssetLibraryReader {
public:
    /// Opens the stream and reads the library. Doesn't close the stream. Returns false if the stream doesn't
    /// contain a library.
    virtual bool read(IDataStream& stream, ILibraryRequest* request) = 0;
    /// Returns a new reference to the instance with this id, or null if there is none.
    virtual IAssetInstance* findInstance(const UTF8String& id) = 0;
    virtual void release() = 0;

protected:
    virtual ~IAssetLibraryReader();
};

/// The main interface of an asset platform.
///
/// `KZemSdkManager::SetQMARAssetLibraryManager` expects a `void*`. Convert a pointer to your own class to
/// `IAssetLibraryManager*` before you pass it, because this conversion can change the address.
class ZEMSDK_API IAssetLibraryManager {
public:
    virtual ~IAssetLibraryManager();

    /// Opens a library file, or returns null if the file doesn't contain a library. Close the library with
    /// `closeLibrary` instead of `release`.
    virtual IAssetLibrary* openLibrary(const WideString& path) = 0;
    virtual void closeLibrary(IAssetLibrary* library) = 0;
    virtual IAssetLibrary* createLibrary(const LibraryOptions& options) = 0;
    virtual IAssetLibraryReader* createLibraryReader() = 0;

    /// Returns the path resolver, which belongs to the manager. Never returns null.
    virtual IPathResolver* pathResolver() = 0;
    virtual UTF8String rootFolder() const = 0;

    /// Returns the schema with this name, or null if there is none. The schema belongs to the manager.
    virtual const IAssetSchema* findSchema(const UTF8String& name) const = 0;
    /// Creates an asset, or returns null if this fails. If `id` is empty, the manager chooses an id.
    virtual IAssetInstance* createInstance(const IAssetSchema* schema, const UTF8String& id,
                                           const UTF8String& name) = 0;
};

}  // namespace quillmar::platform::assets
