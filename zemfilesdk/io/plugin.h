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

/// Identifies a plug-in. If a plug-in stores data in a file, the file also contains the name and version of
/// the plug-in, so that the reader can pass the data to the same plug-in.
struct KZemPluginDefinition {
    KString mName;
    KString mVersion;
};

/// The objects that a plug-in can use. `KZemPlugin::GetData` returns them. The pointers are null until the
/// library calls `SpecificInitialize`.
struct KZemPluginData {
    KZemSdkManager* mSDKManager = nullptr;
    KZemPluginContainer* mPluginContainer = nullptr;
    /// Sends the events about imports and exports, such as `KZemEventPreImport`.
    kzemevents::KZemEmitter* mEmitter = nullptr;
};

/// Base class of plug-ins. A plug-in is code in a shared library that takes part in imports and exports. The
/// library has to export this function, which creates and registers its plug-ins:
///
/// ```
/// extern "C" ZEMSDK_PLUGIN_API void ZEMPluginRegistration(KZemPluginContainer& container, void* library)
/// {
///     container.Register(*new MyPlugin({"Mine", "1.0"}, library));
/// }
/// ```
class ZEMSDK_API KZemPlugin : public kzemevents::KZemListener {
public:
    /// Called when the plug-in is no longer needed. Delete the plug-in here, unless it is a static object.
    virtual void Destroy() = 0;
    /// Called when the plug-in is loaded. If this returns false, the plug-in is destroyed without a call to
    /// `SpecificTerminate`.
    virtual bool SpecificInitialize() = 0;
    /// Called when the plug-in is unloaded, before `Destroy`. The result is ignored.
    virtual bool SpecificTerminate() = 0;

    // Reading and writing native files of version 6. The file stores the properties that `WriteParameters`
    // adds to `parameters`. `ReadParameters` gets an object with these properties.
    virtual void WriteBegin(KZemScene& scene);
    virtual void WriteParameters(KZemObject& parameters);
    virtual void WriteEnd(KZemScene& scene);
    virtual void ReadBegin(KZemScene& scene);
    virtual void ReadParameters(KZemObject& parameters);
    virtual void ReadEnd(KZemScene& scene);

    const KZemPluginDefinition& GetDefinition() const { return mDefinition; }
    void* GetLibraryHandle() const { return mLibrary; }
    /// Returns an object for the plug-in's own properties. Returns null before the library calls
    /// `SpecificInitialize`, and after `SpecificTerminate` has returned.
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

/// A list of plug-ins in the order of their registration. The destructor destroys the plug-ins in the list.
class ZEMSDK_API KZemPluginContainer : public kzemevents::KZemEmitter {
public:
    using PluginList = KIntrusiveList<KZemPlugin>;

    KZemPluginContainer();
    virtual ~KZemPluginContainer();

    void Register(KZemPlugin& plugin);
    /// Removes a plug-in from the list, but doesn't destroy it. The caller owns it afterwards.
    void Unregister(KZemPlugin& plugin);

    PluginList& GetPlugins() { return mPlugins; }
    const PluginList& GetPlugins() const { return mPlugins; }

private:
    friend class KZemLoadingStrategy;

    void DestroyPlugins();

    PluginList mPlugins;
};

}  // namespace zemsdk_vq_infra
