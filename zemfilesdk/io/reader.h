#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/fileio/file_header_info.h"
#include "zemfilesdk/io/windows_names.h"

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

// <windows.h> defines `GetMessage` as a macro.
#pragma push_macro("GetMessage")
#undef GetMessage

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
        /// An error without an id of its own, such as a reference to a document that can't be found.
        eUnidentifiedError,
        /// An error that only its text describes (see `GetLastErrorString`). Readers set the text with
        /// `KError::SetLastError`, because this id has no default text.
        eFileEngineError,
        /// A part of the file couldn't be read. The document contains the rest.
        eIncomplete,
        eErrorCount,
    };

    /// The information that `KZemIOPluginRegistry` requests from the info function of a format
    /// (`ReaderInfoFunction`).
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

    /// Gets the version of the open file. The default implementation sets all three numbers to 0.
    virtual void GetVersion(int& major, int& minor, int& revision);
    /// Opens a file. The default implementation ignores `flags` and calls `FileOpen(name)`.
    virtual bool FileOpen(char* name, EFileOpenSpecialFlags flags);
    /// Opens a stream. The stream still belongs to the caller.
    ///
    /// The default implementation looks for a file with the name that `KFile::GetFullFileName` returns for
    /// the stream. If this file has the same content as the stream, the reader opens the file. Otherwise it
    /// copies the stream to a temporary folder and opens the copy. The destructor deletes the folder.
    virtual bool FileOpen(KFile* stream);
    virtual bool FileOpen(char* name) = 0;
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;

    /// Creates the options for `Read`, or returns null if the format has none. The caller destroys them.
    ///
    /// Options for native files contain the takes and the scene information of the file. Usually, the file
    /// has a summary with this information. If there is no summary, the reader searches the whole file, or
    /// returns null if `parseFile` is false.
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

    // Overloads of `FileOpen` that accept a `const char*`.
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
    ZEMSDK_WINDOWS_NAMES(GetMessage)
    void ClearMessage() { mMessage = ""; }

    /// Whether the format belongs to the library, and not to a plug-in.
    bool IsGenuine() const;

    /// Gets the default camera, resolution mode and image size for rendering the scene. If the file doesn't
    /// contain them, returns false and leaves the arguments unchanged.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& w, double& h) const;

protected:
    /// Stores the values that `GetDefaultRenderResolution` returns. Does nothing if values are already
    /// stored.
    void SetDefaultRenderResolution(const char* cameraName, const char* resolutionMode, double w, double h);
    /// Removes the values that `SetDefaultRenderResolution` has stored. Call this function when the reader
    /// opens another file: `SetDefaultRenderResolution` doesn't replace existing values.
    void ForgetDefaultRenderResolution() { mDefaultRenderResolution.Reset(); }

    /// Whether the file is a temporary copy of a stream. If so, don't follow relative paths in the file: the
    /// copy isn't in the folder to which they are relative.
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
    /// The temporary folders that contain copies of streams. The destructor deletes these folders.
    std::vector<std::string> mTemporaryFolders;
};

#pragma pop_macro("GetMessage")

}  // namespace zemsdk_vq_infra
