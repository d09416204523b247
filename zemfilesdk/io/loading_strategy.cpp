#include "zemfilesdk/io/loading_strategy.h"

#include <cstring>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/library.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra {

/// Calls the function with which the library registers its plug-ins. Returns false if there is no such
/// function.
static bool RegisterPlugins(void* library, KZemPluginContainer& container)
{
    using EntryPoint = void (*)(KZemPluginContainer & container, void* library);
    const auto entryPoint = reinterpret_cast<EntryPoint>(KLibraryGetProc(library, "ZEMPluginRegistration"));
    if (entryPoint) entryPoint(container, library);
    return entryPoint != nullptr;
}

KZemLoadingStrategy::KZemLoadingStrategy()
{
    mData.mPluginContainer = this;
}

KZemLoadingStrategy::~KZemLoadingStrategy()
{
    if (mState != eAllFailed) EndPlugins();
}

KZemLoadingStrategy::kPluginsLoadedState KZemLoadingStrategy::Load(const KZemPluginData& data)
{
    mState = eNoneLoaded;
    mData = data;
    if (!mData.mPluginContainer) mData.mPluginContainer = this;
    if (!mData.mEmitter) mData.mEmitter = this;
    SpecificLoad(mData);

    KZemPluginContainer& container = *mData.mPluginContainer;
    size_t count = 0;
    std::vector<KZemPlugin*> failed;
    for (KZemPlugin& plugin : container.GetPlugins()) {
        ++count;
        if (!plugin.Initialize(mData)) failed.push_back(&plugin);
    }
    if (count > 0) mState = failed.empty() ? eAllLoaded : failed.size() == count ? eAllFailed : eSomeFailed;

    for (KZemPlugin* plugin : failed) {
        container.Unregister(*plugin);
        plugin->Destroy();
    }
    return mState;
}

void KZemLoadingStrategy::Unload()
{
    if (mState == eAllFailed) return;
    EndPlugins();
    SpecificUnload();
    mState = eNoneLoaded;
}

void KZemLoadingStrategy::EndPlugins()
{
    KZemPluginContainer& container = *mData.mPluginContainer;
    for (KZemPlugin& plugin : container.GetPlugins()) plugin.Terminate();
    container.DestroyPlugins();
    // Forget the caller's container. The caller can now destroy it, or use it for other plug-ins.
    mData.mPluginContainer = this;
}

// Loading a single library.

KZemScopedLoadingFileName::KZemScopedLoadingFileName(const char* fileName) : mFileName(fileName) {}

KZemScopedLoadingFileName::~KZemScopedLoadingFileName()
{
    Unload();
    // `Unload` does nothing if all plug-ins have failed to initialize. So close the library here.
    KZemScopedLoadingFileName::SpecificUnload();
}

bool KZemScopedLoadingFileName::SpecificLoad(KZemPluginData& data)
{
    if (mLibrary) return false;
    mLibrary = KLibraryOpen(mFileName);
    return mLibrary && RegisterPlugins(mLibrary, *data.mPluginContainer);
}

void KZemScopedLoadingFileName::SpecificUnload()
{
    if (mLibrary && KLibraryClose(mLibrary)) mLibrary = nullptr;
}

// Loading all libraries in a folder.

KZemScopedLoadingDirectory::KZemScopedLoadingDirectory(const char* folder, const char* extension)
    : mFolder(folder), mExtension(extension)
{
    if (mFolder.IsEmpty()) mFolder = ".";
}

KZemScopedLoadingDirectory::~KZemScopedLoadingDirectory()
{
    Unload();
    KZemScopedLoadingDirectory::SpecificUnload();
}

bool KZemScopedLoadingDirectory::SpecificLoad(KZemPluginData& data)
{
    const size_t countBefore = mLibraries.size();
    KDir listing;
    for (bool hasEntry = listing.Open(mFolder); hasEntry; hasEntry = listing.Next()) {
        // Skip names with a backslash. It would be treated as a separator, and the path could lead out of the
        // folder.
        const bool isLibrary =
            platform::GetNameKey(mExtension.Buffer()) == platform::GetNameKey(listing.GetExt());
        if (!isLibrary || std::strchr(listing.Name(), '\\')) continue;
        void* library = KLibraryOpen(mFolder + "/" + listing.Name());
        if (!library) continue;
        if (RegisterPlugins(library, *data.mPluginContainer)) {
            mLibraries.push_back(library);
        } else {
            KLibraryClose(library);
        }
    }
    return mLibraries.size() > countBefore;
}

void KZemScopedLoadingDirectory::SpecificUnload()
{
    for (void* library : mLibraries) KLibraryClose(library);
    mLibraries.clear();
}

}  // namespace zemsdk_vq_infra
