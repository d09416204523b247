// Loads, unloads and finds the plug-ins of an SDK manager. Unloading a plug-in leaves its code in memory,
// because objects of its classes can still exist.

#include <algorithm>
#include <memory>

#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/io/loading_strategy.h"

namespace zemsdk_vq_infra {

static KZemLoadingStrategy::kPluginsLoadedState LoadAndKeep(KZemSdkManager& manager,
                                                            std::unique_ptr<KZemLoadingStrategy> strategy)
{
    const auto state = strategy->Load({&manager, nullptr, nullptr});
    KZemSdkManagerPrivate& own = KZemSdkManagerPrivate::Of(manager);
    own.mLoadingStrategies.push_back(strategy.get());
    own.mPluginEmitters.push_back(strategy.release());
    return state;
}

bool KZemSdkManager::LoadPlugin(const char* fileName)
{
    const auto state = LoadAndKeep(*this, std::make_unique<KZemScopedLoadingFileName>(fileName));
    return state == KZemLoadingStrategy::eAllLoaded;
}

bool KZemSdkManager::LoadPluginsDirectory(const char* folder, const char* extension)
{
    const auto state = LoadAndKeep(*this, std::make_unique<KZemScopedLoadingDirectory>(folder, extension));
    return state == KZemLoadingStrategy::eAllLoaded || state == KZemLoadingStrategy::eSomeFailed;
}

bool KZemSdkManager::UnloadPlugins()
{
    // A plug-in can call this function while it is being unloaded. Do nothing then: the first call still
    // unloads the other plug-ins.
    if (mPrivate->mIsUnloadingPlugins) return true;
    mPrivate->mIsUnloadingPlugins = true;
    auto& strategies = mPrivate->mLoadingStrategies;
    auto& emitters = mPrivate->mPluginEmitters;
    while (!strategies.empty()) {
        const std::unique_ptr<KZemLoadingStrategy> strategy(strategies.front());
        strategy->Unload();
        strategies.erase(strategies.begin());
        emitters.erase(std::remove(emitters.begin(), emitters.end(), strategy.get()), emitters.end());
    }
    mPrivate->mIsUnloadingPlugins = false;
    return true;
}

KArrayTemplate<const KZemPlugin*> KZemSdkManager::GetPlugins() const
{
    KArrayTemplate<const KZemPlugin*> plugins;
    for (const KZemLoadingStrategy* strategy : mPrivate->mLoadingStrategies) {
        for (const KZemPlugin& plugin : strategy->GetPlugins()) plugins.Add(&plugin);
    }
    return plugins;
}

const KZemPlugin* KZemSdkManager::FindPlugin(const char* name, const char* version) const
{
    const KArrayTemplate<const KZemPlugin*> plugins = GetPlugins();
    for (int i = 0; i < plugins.GetCount(); ++i) {
        const KZemPluginDefinition& definition = plugins[i]->GetDefinition();
        if (definition.mName == name && definition.mVersion == version) return plugins[i];
    }
    return nullptr;
}

}  // namespace zemsdk_vq_infra
