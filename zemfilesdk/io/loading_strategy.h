#pragma once

#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/plugin.h"

namespace zemsdk_vq_infra {

/// Base class for loading plug-ins. A derived class registers the plug-ins in `SpecificLoad`, and releases
/// its own resources in `SpecificUnload`. This class initializes, terminates and destroys the plug-ins.
///
/// The destructor also terminates and destroys the plug-ins. But it can't call `SpecificUnload`, because the
/// derived class has already been destroyed. So if `SpecificUnload` has something to release, call `Unload`
/// in the destructor of the derived class.
class ZEMSDK_API KZemLoadingStrategy : public KZemPluginContainer {
public:
    enum kPluginsLoadedState {
        eAllLoaded = 0,
        /// No plug-ins were registered.
        eNoneLoaded = 1,
        eAllFailed = 2,
        eSomeFailed = 3,
    };

    KZemLoadingStrategy();
    ~KZemLoadingStrategy() override;

    /// Registers and initializes the plug-ins. Destroys those that fail to initialize. If `data` has no
    /// container or no emitter, the strategy itself is used instead. Don't destroy the container in `data`
    /// before you have called `Unload`.
    kPluginsLoadedState Load(const KZemPluginData& data);
    /// Terminates and destroys all plug-ins of the container, and calls `SpecificUnload`. Does nothing if all
    /// plug-ins have failed to initialize.
    void Unload();

    virtual bool SpecificLoad(KZemPluginData& data) = 0;
    virtual void SpecificUnload() = 0;

private:
    void EndPlugins();

    kPluginsLoadedState mState = eNoneLoaded;
    KZemPluginData mData;
};

/// Loads the plug-ins of a single shared library.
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

/// Loads the plug-ins of all shared libraries in a folder. Ignores files with another extension. The
/// extension is case-sensitive and has no dot, such as "so" or "dll".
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
