// What a manager answers while nothing can be registered with it, since the classes of these services have no
// source of their own yet. Each function goes when its class comes.

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/core/sdk_manager_p.h"

namespace zemsdk_vq_infra {

// KZemLocalizationManager

bool KZemSdkManager::SetLocale(const char*)
{
    return false;
}

KString KZemSdkManager::Localize(const char* id, const char* defaultText) const
{
    return defaultText ? defaultText : id;
}

// KZemPlugin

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

int KZemSdkManager::GetPluginCount() const
{
    return 0;
}

const KZemPlugin* KZemSdkManager::FindPlugin(const char*, const char*) const
{
    return nullptr;
}

bool KZemSdkManager::EmitPluginsEvent(const kzemevents::KZemEventBase&)
{
    return true;
}

// KZemMessageEmitter

bool KZemSdkManager::SetMessageEmitter(KZemMessageEmitter* emitter)
{
    return emitter == mPrivate->mServices[KZemStartUpStep::eMessageEmitter];
}

// KZemIOPluginRegistry

void KZemSdkManager::FillIOSettingsForReadersRegistered(KZemIOSettings&) {}

void KZemSdkManager::FillIOSettingsForWritersRegistered(KZemIOSettings&) {}

}  // namespace zemsdk_vq_infra
