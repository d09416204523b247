#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/fileio/file_header_info.h"

namespace zemsdk_vq_infra {

class KFile;
class KZemAxisSystem;
class KZemDocument;
class KZemNode;
class KZemObject;
class KZemScene;
class KZemSdkManager;
class KZemStatistics;
class KZemStreamOptions;
class KZemSystemUnit;

/// Base class for the readers of all file formats. `KZemImporter` creates a reader with the function that the
/// format has registered in the `KZemIOPluginRegistry`. The importer then calls the reader's functions to
/// read a file, and finally deletes the reader.
///
/// If a derived class overrides one of the `FileOpen` functions, it needs `using KZemReader::FileOpen;`.
/// Otherwise the override hides the other overloads.
class ZEMSDK_API KZemReader {
public:
    enum EError : int32_t {
        eNoError = -1,
        eFileCorrupted = 0,
        eFileVersionNotSupportedYet,
        eFileVersionNotSupportedAnymore,
        eFileNotOpened,
        eFileNotCreated,
        eWrongPassword,
        eStreamOptionsNotSet,
        eInvalidDocumentHandle,
        eDocumentNotSupported,
        /// Any other error, such as a reference to a document that can't be found.
        eUnidentifiedError,
        /// An error that only `GetLastErrorString` describes. This id has no default text, so readers set one
        /// with `KError::SetLastError`.
        eFileEngineError,
        /// A part of the file couldn't be read. The document contains the rest.
        eIncomplete,
        eErrorCount,
    };

    /// What `KZemIOPluginRegistry` requests from the info function of a format (`ReaderInfoFunction`).
    enum KInfoRequest : int32_t {
        /// An array with the extension of each sub-format, without a dot. The array ends with a null pointer.
        eInfoExtensions = 0,
        /// An array with the description of each sub-format. The array ends with a null pointer.
        eInfoDescriptions = 1,
        /// Requested only from writers.
        eInfoVersions = 2,
        /// A pointer to an `int` with the value 1 if the sub-format is the native format, otherwise null.
        eInfoNative = 0xFBFB,
    };

    /// Selects the information that a reader reads as soon as it opens a file. The values can be combined.
    enum EFileOpenSpecialFlags : int32_t {
        eParseNothing = 0,
        /// The axis system and the unit of the scene.
        eParseForGlobalSettings = 1,
        eParseForStatistics = 2,
    };

    KZemReader(KZemSdkManager& manager, int pluginID);
    KZemReader(const KZemReader&) = delete;
    KZemReader& operator=(const KZemReader&) = delete;
    virtual ~KZemReader();

    /// Gets the version of the open file. All three numbers are 0 if the format has no versions.
    virtual void GetVersion(int& major, int& minor, int& revision);
    /// Opens a file. The default implementation ignores `flags` and calls `FileOpen(name)`.
    virtual bool FileOpen(char* name, EFileOpenSpecialFlags flags);
    /// Opens a stream, which still belongs to the caller. If the file with the stream's name has the same
    /// content, the default implementation opens this file. Otherwise it opens a copy of the stream in a
    /// temporary folder. The destructor deletes the copy.
    virtual bool FileOpen(KFile* stream);
    virtual bool FileOpen(char* name) = 0;
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;

    /// Creates the options for `Read`, or returns null if the format has none. The caller destroys them. If
    /// `parseFile` is true, the options for native files also contain the takes and the scene information of
    /// the file.
    virtual KZemStreamOptions* GetReadOptions(bool parseFile = true) = 0;
    virtual bool Read(KZemDocument* document, KZemStreamOptions* options) = 0;
    /// Reads the data that a plug-in has stored in the file into the properties of `parameters`.
    virtual void PluginReadParameters(KZemObject& parameters);

    // Information that was read when the file was opened. The functions return false if the reader doesn't
    // provide it.
    virtual bool GetAxisInfo(KZemAxisSystem* axis, KZemSystemUnit* unit);
    virtual bool GetStatistics(KZemStatistics* statistics);

    /// Returns false if several nodes in the tree have the same name. Appends each such name to `message`, on
    /// a separate line.
    virtual bool CheckDuplicateNodeNames(KZemNode* root, KString& message);

    /// Opens a stream. The default implementation ignores `flags` and calls `FileOpen(stream)`.
    virtual bool FileOpen(KFile* stream, EFileOpenSpecialFlags flags);

    /// Whether the reader determines the axis system and the unit of a file only in `Read`. `GetAxisInfo`
    /// then returns false, although the file contains them.
    virtual bool HasLateAxisInfo() const { return false; }

    // Overloads of `FileOpen` for constant names.
    bool FileOpen(const char* name) { return FileOpen(KString(name).Buffer()); }
    bool FileOpen(const char* name, EFileOpenSpecialFlags flags)
    {
        return FileOpen(KString(name).Buffer(), flags);
    }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return static_cast<EError>(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// Returns the message for the user. Readers append remarks to it, for example about missing textures.
    KString& GetMessage() { return mMessage; }
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage = ""; }

    /// Whether the format belongs to the library, and not to a plug-in.
    bool IsGenuine() const;

    /// Gets the default camera and image size for rendering the scene. If the file contains none, returns
    /// false and leaves the arguments unchanged.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& w, double& h) const;

protected:
    /// Stores the values that `GetDefaultRenderResolution` returns. Does nothing if values are already
    /// stored.
    void SetDefaultRenderResolution(const char* cameraName, const char* resolutionMode, double w, double h);
    /// Removes the stored values. Readers call this when they open another file, since
    /// `SetDefaultRenderResolution` doesn't replace existing values.
    void ForgetDefaultRenderResolution() { mDefaultRenderResolution.Reset(); }

    /// Whether the file is a temporary copy of a stream. Don't follow relative paths in such a file: the
    /// files that they refer to aren't next to the copy.
    bool IsCopyOfStream(const char* fileName) const;

    /// Reads the content of a record "PluginParameters", and passes it to the plug-in with this name and
    /// version. If the plug-in is missing, adds a warning to the manager's `KZemUserNotification`.
    void PluginsRead(const char* name, const char* version);
    void PluginsReadBegin(KZemScene& scene);
    void PluginsReadEnd(KZemScene& scene);

    KZemSdkManager& mManager;

private:
    KDefaultRenderResolution mDefaultRenderResolution;
    KError mError;
    KString mMessage;
    int mPluginID;
    /// Folders with copies of streams. The destructor deletes them.
    std::vector<std::string> mTemporaryFolders;
};

}  // namespace zemsdk_vq_infra
