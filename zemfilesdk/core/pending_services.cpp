// What a manager answers while the classes of its services are still to come: nothing can be registered with
// it until then.

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/core/sdk_manager_p.h"

namespace zemsdk_vq_infra {

// WAITS FOR `KZemLocalizationManager`: asking the managers that the host added.

bool KZemSdkManager::SetLocale(const char*)
{
    return false;
}

KString KZemSdkManager::Localize(const char* id, const char* defaultText) const
{
    return defaultText ? defaultText : id;
}

// WAITS FOR `KZemPlugin` and `KZemLoadingStrategy`: loading, listing and unloading plug-ins. Each strategy
// stands in `mPluginEmitters` while it is loaded. Objects of a plug-in's classes must go before its code
// does.

bool KZemSdkManager::LoadPlugin(const char*)
{
    return false;
}

bool KZemSdkManager::LoadPluginsDirectory(const char*, const char*)
{
    return false;
}

bool KZemSdkManager::UnloadPlugins()
{
    return true;
}

KArrayTemplate<const KZemPlugin*> KZemSdkManager::GetPlugins() const
{
    return {};
}

const KZemPlugin* KZemSdkManager::FindPlugin(const char*, const char*) const
{
    return nullptr;
}

// WAITS FOR `KZemMessageEmitter`: its record of `KZemStartUpStep`, without which `GetMessageEmitter` has none
// to give; replacing it; and `KZemObject::EmitMessage`.

bool KZemSdkManager::SetMessageEmitter(KZemMessageEmitter* emitter)
{
    return emitter == mPrivate->mServices[KZemStartUpStep::eMessageEmitter];
}

// WAITS FOR `KZemLogMsg`, `KZemBindingOperator`, `KZemPreviewManager` and `KZemUserNotification`: their
// records of `KZemStartUpStep`.

}  // namespace zemsdk_vq_infra
