#pragma once

#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/plugin.h"

namespace zemsdk_vq_infra {

/// A way to come by plug-ins: a subclass registers them, and this class starts and ends them.
///
/// The destructor ends the plug-ins but can't reach `SpecificUnload` any more: a subclass that has something
/// to give back calls `Unload` in its own.
class ZEMSDK_API KZemLoadingStrategy : public KZemPluginContainer {
public:
    enum kPluginsLoadedState {
        eAllLoaded = 0,
        /// None was registered.
        eNoneLoaded = 1,
        eAllFailed = 2,
        eSomeFailed = 3,
    };

    KZemLoadingStrategy();
    ~KZemLoadingStrategy() override;

    /// Plug-ins that fail to start are destroyed. Where the data name no container or no emitter, the
    /// strategy is that itself; another container has to live until `Unload`.
    kPluginsLoadedState Load(const KZemPluginData& data);
    /// Ends and destroys all plug-ins of the container. Does nothing when all had failed.
    void Unload();

    virtual bool SpecificLoad(KZemPluginData& data) = 0;
    virtual void SpecificUnload() = 0;

private:
    void EndPlugins();

    kPluginsLoadedState mState = eNoneLoaded;
    KZemPluginData mData;
};

/// The plug-ins of one library.
class ZEMSDK_API KZemScopedLoadingFileName : public KZemLoadingStrategy {
public:
    explicit KZemScopedLoadingFileName(const char* fileName);
    ~KZemScopedLoadingFileName() override;

    bool SpecificLoad(KZemPluginData& data) override;
    void SpecificUnload() override;

private:
    void* mLibrary = nullptr;
    KString mFileName;
};

/// The plug-ins of all libraries in a folder that have exactly this extension, such as "so".
class ZEMSDK_API KZemScopedLoadingDirectory : public KZemLoadingStrategy {
public:
    KZemScopedLoadingDirectory(const char* folder, const char* extension);
    ~KZemScopedLoadingDirectory() override;

    bool SpecificLoad(KZemPluginData& data) override;
    void SpecificUnload() override;

private:
    KString mFolder;
    KString mExtension;
    std::vector<void*> mLibraries;
};

}  // namespace zemsdk_vq_infra
