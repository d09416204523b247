#pragma once

#include <cstdint>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/scene_renamer.h"
#include "zemfilesdk/io/windows_names.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocument;
class KZemNode;
class KZemObject;
class KZemScene;
class KZemSdkManager;
class KZemStreamOptions;

// <windows.h> defines `GetMessage` as a macro.
#pragma push_macro("GetMessage")
#undef GetMessage

/// Base class for the writers of all file formats. `KZemExporter` creates a writer with the function that the
/// format has registered in the `KZemIOPluginRegistry`. The exporter then calls the writer's functions to
/// write a document, and finally deletes the writer.
class ZEMSDK_API KZemWriter {
public:
    enum EError : int32_t {
        eNoError = -1,
        eFileCorrupted = 0,
        eFileNotOpened,
        eFileNotCreated,
        eOutOfDiskSpace,
        eStreamOptionsNotSet,
        /// There is no document to write.
        eInvalidDocumentHandle,
        /// The document isn't a scene, but the format supports only scenes.
        eDocumentNotSupported,
        eUnidentifiedError,
        /// The file has been written, but an image or another file that belongs to it is missing.
        eEmbeddedOutOfSpace,
        eErrorCount,
    };

    /// The information that `KZemIOPluginRegistry` requests from the info function of a format
    /// (`WriterInfoFunction`).
    enum KInfoRequest : int32_t {
        /// An array with the extension of each sub-format, without a dot. The array ends with a null pointer.
        eInfoExtensions = 0,
        /// An array with the description of each sub-format. The array ends with a null pointer.
        eInfoDescriptions = 1,
        /// An array with the names of the versions that the sub-format can write. The array ends with a null
        /// pointer. If the format has no versions, the info function returns null instead.
        eInfoVersions = 2,
        /// A pointer to an `int` with the value 1 if the sub-format is the native format, otherwise null.
        eInfoNative = 0xFBFB,
    };

    KZemWriter(KZemSdkManager& manager, int pluginID);
    KZemWriter(const KZemWriter&) = delete;
    KZemWriter& operator=(const KZemWriter&) = delete;
    virtual ~KZemWriter();

    virtual bool FileCreate(char* name) = 0;
    /// Closes the file. Returns false if data couldn't be written, for example because the disk is full.
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;

    /// Creates the options for `Write`, or returns null if the format has none. The caller destroys them.
    virtual KZemStreamOptions* GetWriteOptions() = 0;
    virtual bool Write(KZemDocument* document, KZemStreamOptions* options) = 0;
    /// `PreprocessScene` adapts the scene to the format, for example by renaming nodes. `PostprocessScene`
    /// can undo these changes. `Write` has to call these functions itself: the exporter doesn't.
    virtual bool PreprocessScene(KZemScene& scene) = 0;
    virtual bool PostprocessScene(KZemScene& scene) = 0;

    /// Descends from the root node as long as each node has exactly one child. Returns the first selected
    /// node on this path, not counting the root node, or null if none is selected.
    virtual KZemNode* FindRootNode(KZemScene& scene);
    /// Returns false if the name of the node or of a descendant contains a space, a tab or a line feed.
    /// Appends each such name to `message`, on a separate line.
    virtual bool CheckSpaceInNodeNameRecursive(KZemNode* node, KString& message);
    /// Writes the properties of `parameters`, in which a plug-in has stored its data.
    virtual void PluginWriteParameters(KZemObject& parameters);

    /// Overload of `FileCreate` that accepts a `const char*`.
    bool FileCreate(const char* name) { return FileCreate(KString(name).Buffer()); }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return static_cast<EError>(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// Returns the message for the user. Writers append remarks to it, for example about missing textures.
    KString& GetMessage() { return mMessage; }
    void GetMessage(KString& message) const { message = mMessage; }
    ZEMSDK_WINDOWS_NAMES(GetMessage)
    void ClearMessage() { mMessage = ""; }

    /// Whether the format belongs to the library, and not to a plug-in.
    bool IsGenuine() const;

    // Settings that the exporter passes from the host to the writer.

    /// Sets the version of the format to write (see `eInfoVersions`). Always returns true.
    bool SetFileExportVersion(KString version);
    void SetRenamingMode(KZemSceneRenamer::ERenamingMode mode) { mRenamingMode = mode; }
    void SetResamplingRate(double rate) { mResamplingRate = rate; }

protected:
    /// Writes a record "PluginParameters" for each plug-in of the manager.
    void PluginsWrite(KZem& file);
    void PluginsWriteBegin(KZemScene& scene);
    void PluginsWriteEnd(KZemScene& scene);

    KZemSdkManager& mManager;
    KString mFileVersion;
    double mResamplingRate = 0.0;
    KZemSceneRenamer::ERenamingMode mRenamingMode = KZemSceneRenamer::eNone;

private:
    KError mError;
    KString mMessage;
    int mPluginID;
};

#pragma pop_macro("GetMessage")

}  // namespace zemsdk_vq_infra
