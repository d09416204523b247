#pragma once

#include <cstdint>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/scene_renamer.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocument;
class KZemNode;
class KZemObject;
class KZemScene;
class KZemSdkManager;
class KZemStreamOptions;

/// The base of every format's writer. The format's create callback makes one (`KZemIOPluginRegistry`); the
/// exporter drives it through the virtual operations and deletes it.
class ZEMSDK_API KZemWriter {
public:
    enum EError : int32_t {
        eNoError = -1,
        eFileCorrupted = 0,
        eFileNotOpened,
        eFileNotCreated,
        eOutOfDiskSpace,
        eStreamOptionsNotSet,
        /// There is no document.
        eInvalidDocumentHandle,
        /// The document is not a scene.
        eDocumentNotSupported,
        eUnidentifiedError,
        /// A media file was left out; the rest of the file is sound.
        eEmbeddedOutOfSpace,
        eErrorCount,
    };

    /// What the registry asks of a format's info callback.
    enum KInfoRequest : int32_t {
        /// Texts up to a null, one for each sub-format. Extensions come without their point.
        eInfoExtensions = 0,
        eInfoDescriptions = 1,
        /// The versions that the sub-format can write, up to a null; null when it has none.
        eInfoVersions = 2,
        /// An int that isn't 0 when the sub-format is the native one, else null.
        eInfoNative = 0xFBFB,
    };

    KZemWriter(KZemSdkManager& manager, int pluginID);
    KZemWriter(const KZemWriter&) = delete;
    KZemWriter& operator=(const KZemWriter&) = delete;
    virtual ~KZemWriter();

    virtual bool FileCreate(char* name) = 0;
    /// False when something written could not be stored.
    virtual bool FileClose() = 0;
    virtual bool IsFileOpen() = 0;

    /// New options; null for a format that has none.
    virtual KZemStreamOptions* GetWriteOptions() = 0;
    virtual bool Write(KZemDocument* document, KZemStreamOptions* options) = 0;
    /// Makes the scene fit the format before it is written, and sets it back afterwards.
    virtual bool PreprocessScene(KZemScene& scene) = 0;
    virtual bool PostprocessScene(KZemScene& scene) = 0;

    /// The first selected node on the way down from the root while the tree doesn't branch; else null.
    virtual KZemNode* FindRootNode(KZemScene& scene);
    /// False when a name in the tree holds a blank, a tab or a line feed. Each such name is appended to the
    /// message, on a line of its own.
    virtual bool CheckSpaceInNodeNameRecursive(KZemNode* node, KString& message);
    /// Writes what a plug-in has put into the object.
    virtual void PluginWriteParameters(KZemObject& parameters);

    /// The same with a name that is constant.
    bool FileCreate(const char* name) { return FileCreate(KString(name).Buffer()); }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return static_cast<EError>(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// Free text for the user; formats append to it.
    KString& GetMessage() { return mMessage; }
    void GetMessage(KString& message) const { message = mMessage; }
    void ClearMessage() { mMessage = ""; }

    /// Whether the format belongs to the library, and not to a plug-in.
    bool IsGenuine() const;

    // What the exporter passes on from the host.

    /// Always true.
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

}  // namespace zemsdk_vq_infra
