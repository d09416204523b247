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

/// The base of every format's reader. The format's create callback makes one (`KZemIOPluginRegistry`); the
/// importer drives it through the virtual operations and deletes it.
///
/// A class that overrides one `FileOpen` keeps the others in sight with `using KZemReader::FileOpen`.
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
        /// Also: a reference to another document stayed unresolved.
        eUnidentifiedError,
        /// A failure of the file engine that no other id describes. It has no text but the one it is set
        /// with.
        eFileEngineError,
        /// A part of the file is missing in the document, which holds the rest.
        eIncomplete,
        eErrorCount,
    };

    /// What the registry asks of a format's info callback.
    enum KInfoRequest : int32_t {
        /// Texts up to a null, one for each sub-format. Extensions come without their point.
        eInfoExtensions = 0,
        eInfoDescriptions = 1,
        /// Asked of writers only.
        eInfoVersions = 2,
        /// An int that isn't 0 when the sub-format is the native one, else null.
        eInfoNative = 0xFBFB,
    };

    /// Bit masks: what is read already while the file is opened.
    enum EFileOpenSpecialFlags : int32_t {
        eParseNothing = 0,
        /// The axis system and the unit.
        eParseForGlobalSettings = 1,
        eParseForStatistics = 2,
    };

    KZemReader(KZemSdkManager& manager, int pluginID);
    KZemReader(const KZemReader&) = delete;
    KZemReader& operator=(const KZemReader&) = delete;
    virtual ~KZemReader();

    /// Of the open file; 0, 0, 0 for a format without versions.
    virtual void GetVersion(int& major, int& minor, int& revision);
    /// Drops the flags unless a format overrides it.
    virtual bool FileOpen(char* name, EFileOpenSpecialFlags flags);
    /// Opens the file of the stream's name if that holds the stream's bytes, or else a copy in a folder of
    /// its own, which goes with the reader: an entry of an archive may be called as any other file. The
    /// stream stays the caller's.
    virtual bool FileOpen(KFile* stream);
    virtual bool FileOpen(char* name) = 0;
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;

    /// New options, which the caller destroys; null for a format that has none. With `parseFile` they tell of
    /// the file's takes and its scene information.
    virtual KZemStreamOptions* GetReadOptions(bool parseFile = true) = 0;
    virtual bool Read(KZemDocument* document, KZemStreamOptions* options) = 0;
    /// Fills the object with what the file holds for a plug-in.
    virtual void PluginReadParameters(KZemObject& parameters);

    // What was read while the file was opened; false for a format that doesn't tell.
    virtual bool GetAxisInfo(KZemAxisSystem* axis, KZemSystemUnit* unit);
    virtual bool GetStatistics(KZemStatistics* statistics);

    /// False when nodes of the tree share a name. Each such name is appended to the message, on a line of its
    /// own.
    virtual bool CheckDuplicateNodeNames(KZemNode* root, KString& message);

    /// The same for a stream as for a named file. Drops the flags unless a format overrides it.
    virtual bool FileOpen(KFile* stream, EFileOpenSpecialFlags flags);

    /// Whether files say how their numbers are meant though `GetAxisInfo` doesn't tell: only `Read` finds
    /// out.
    virtual bool HasLateAxisInfo() const { return false; }

    // The same with a name that is constant.
    bool FileOpen(const char* name) { return FileOpen(KString(name).Buffer()); }
    bool FileOpen(const char* name, EFileOpenSpecialFlags flags)
    {
        return FileOpen(KString(name).Buffer(), flags);
    }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return static_cast<EError>(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// Free text for the user; formats append to it.
    KString& GetMessage() { return mMessage; }
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage = ""; }

    /// Whether the format belongs to the library, and not to a plug-in.
    bool IsGenuine() const;

    /// False, and nothing is changed, when the file told of none.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& w, double& h) const;

protected:
    /// Only the first call counts, until the resolution is forgotten.
    void SetDefaultRenderResolution(const char* cameraName, const char* resolutionMode, double w, double h);
    /// For readers that open another file.
    void ForgetDefaultRenderResolution() { mDefaultRenderResolution.Reset(); }

    /// Whether the file is the copy of a stream. It has no place, so its relative names lead nowhere.
    bool IsCopyOfStream(const char* fileName) const;

    /// For a record "PluginParameters": hands its content to that plug-in, or tells the user that it is
    /// missing.
    void PluginsRead(const char* name, const char* version);
    void PluginsReadBegin(KZemScene& scene);
    void PluginsReadEnd(KZemScene& scene);

    KZemSdkManager& mManager;

private:
    KDefaultRenderResolution mDefaultRenderResolution;
    KError mError;
    KString mMessage;
    int mPluginID;
    /// Each holds the copy of a stream.
    std::vector<std::string> mTemporaryFolders;
};

}  // namespace zemsdk_vq_infra
