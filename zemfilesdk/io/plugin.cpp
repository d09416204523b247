#include "zemfilesdk/io/plugin.h"

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

KZemPlugin::KZemPlugin(const KZemPluginDefinition& definition, void* library)
    : mNode(this), mDefinition(definition), mLibrary(library)
{
}

KZemPlugin::~KZemPlugin()
{
    mNode.Unlink();
    DestroySettings();
}

void KZemPlugin::WriteBegin(KZemScene&) {}

void KZemPlugin::WriteParameters(KZemObject&) {}

void KZemPlugin::WriteEnd(KZemScene&) {}

void KZemPlugin::ReadBegin(KZemScene&) {}

void KZemPlugin::ReadParameters(KZemObject&) {}

void KZemPlugin::ReadEnd(KZemScene&) {}

KZemObject* KZemPlugin::GetPluginSettings() const
{
    return mSettings.Get();
}

bool KZemPlugin::Initialize(const KZemPluginData& data)
{
    if (mIsInitialized) return true;
    mData = data;
    DestroySettings();
    if (mData.mSDKManager) mSettings = KZemObject::Create(mData.mSDKManager, "PluginSettings");
    mIsInitialized = SpecificInitialize();
    return mIsInitialized;
}

bool KZemPlugin::Terminate()
{
    if (!mIsInitialized) return false;
    const bool result = SpecificTerminate();
    // Don't destroy the settings: the host can still use them. The SDK manager destroys them later.
    mSettings = {};
    mIsInitialized = false;
    return result;
}

void KZemPlugin::DestroySettings()
{
    if (KZemObject* settings = mSettings.Get()) settings->Destroy();
}

KZemPluginContainer::KZemPluginContainer() = default;

KZemPluginContainer::~KZemPluginContainer()
{
    DestroyPlugins();
}

void KZemPluginContainer::Register(KZemPlugin& plugin)
{
    mPlugins.PushBack(plugin);
}

void KZemPluginContainer::Unregister(KZemPlugin& plugin)
{
    if (mPlugins.Contains(&plugin)) plugin.GetListNode().Unlink();
}

void KZemPluginContainer::DestroyPlugins()
{
    // Remove each plug-in from the list before `Destroy`. If the plug-in is a static object, `Destroy`
    // doesn't delete it. It would stay in the list, and the loop would never end.
    while (KZemPlugin* plugin = mPlugins.GetFirst()) {
        Unregister(*plugin);
        plugin->Destroy();
    }
}

}  // namespace zemsdk_vq_infra
