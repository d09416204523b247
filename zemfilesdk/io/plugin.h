#pragma once

#include "zemfilesdk/base/intrusive_list.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemPluginContainer;
class KZemScene;
class KZemSdkManager;

/// Tells a plug-in from all others, in files too.
struct KZemPluginDefinition {
    KString mName;
    KString mVersion;
};

/// What a plug-in is given when it starts.
struct KZemPluginData {
    KZemSdkManager* mSDKManager = nullptr;
    KZemPluginContainer* mPluginContainer = nullptr;
    /// Where the events of imports and exports arrive.
    kzemevents::KZemEmitter* mEmitter = nullptr;
};

/// Code of a separate library that takes part in imports and exports. The library makes its plug-ins in a
/// function of this name:
///
/// ```
/// extern "C" ZEMSDK_API void ZEMPluginRegistration(KZemPluginContainer& container, void* library)
/// {
///     container.Register(*new MyPlugin({"Mine", "1.0"}, library));
/// }
/// ```
class ZEMSDK_API KZemPlugin : public kzemevents::KZemListener {
public:
    /// Deletes the plug-in.
    virtual void Destroy() = 0;
    /// A plug-in that answers false is destroyed at once, without `SpecificTerminate`.
    virtual bool SpecificInitialize() = 0;
    virtual bool SpecificTerminate() = 0;

    // Around a version-6 file. What a plug-in puts into its parameters comes back when the file is read.
    virtual void WriteBegin(KZemScene& scene);
    virtual void WriteParameters(KZemObject& parameters);
    virtual void WriteEnd(KZemScene& scene);
    virtual void ReadBegin(KZemScene& scene);
    virtual void ReadParameters(KZemObject& parameters);
    virtual void ReadEnd(KZemScene& scene);

    const KZemPluginDefinition& GetDefinition() const { return mDefinition; }
    void* GetLibraryHandle() const { return mLibrary; }
    /// An object for the plug-in's own properties, from before its start until after its end; else null.
    KZemObject* GetPluginSettings() const;

    KListNode<KZemPlugin>& GetListNode(int = 0) { return mNode; }

protected:
    KZemPlugin(const KZemPluginDefinition& definition, void* library);
    virtual ~KZemPlugin();

    KZemPluginData& GetData() { return mData; }
    const KZemPluginData& GetData() const { return mData; }

private:
    friend class KZemLoadingStrategy;

    bool Initialize(const KZemPluginData& data);
    bool Terminate();
    void DestroySettings();

    KListNode<KZemPlugin> mNode;
    bool mIsInitialized = false;
    KZemPluginData mData;
    KZemPluginDefinition mDefinition;
    void* mLibrary;
    KZemWeakPointer<KZemObject> mSettings;
};

/// Holds plug-ins in the order of their registration, and destroys those that it still has when it goes.
class ZEMSDK_API KZemPluginContainer : public kzemevents::KZemEmitter {
public:
    using PluginList = KIntrusiveList<KZemPlugin>;

    KZemPluginContainer();
    virtual ~KZemPluginContainer();

    void Register(KZemPlugin& plugin);
    /// The plug-in is the caller's afterwards.
    void Unregister(KZemPlugin& plugin);

    PluginList& GetPlugins() { return mPlugins; }
    const PluginList& GetPlugins() const { return mPlugins; }

private:
    friend class KZemLoadingStrategy;

    void DestroyPlugins();

    PluginList mPlugins;
};

}  // namespace zemsdk_vq_infra
