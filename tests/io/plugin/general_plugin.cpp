// A shared library with two plug-ins. Both log calls of functions such as `Destroy`. "Formats" registers
// a class, a reader and a writer. "Picky" fails to initialize if the manager has a user notification.

#include <mutex>

#include "tests/io/plain_format.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/log_msg.h"
#include "zemfilesdk/io/message_emitter.h"
#include "zemfilesdk/io/plugin.h"
#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

namespace gadgets {

class Gadget : public KZemObject {
    KZEM_DECLARE_OBJECT(Gadget);

public:
    /// Registers the class, unless this was already done for another manager. The mutex is needed because
    /// managers in different threads can load the library at the same time.
    static void Register(KZemSdkManager* manager)
    {
        // ClassId is shared by all managers that use this library, so the check and the assignment
        // below have to happen under one lock.
        static std::mutex mutex;
        const std::lock_guard<std::mutex> lock(mutex);
        // Skips the registration only if this manager finds the very class that ClassId refers to.
        // Otherwise the class is registered through this manager, and ClassId is overwritten.
        if (ClassId && manager->FindClass("Gadget") == ClassId) return;
        ClassId = manager->Internal_RegisterZemClass("Gadget", KZemObject::ClassId,
                                                     &KZemObjectBinding<Gadget>::CreateFunction);
    }
};

KZEM_DEFINE_OBJECT(Gadget);

Gadget::Gadget(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

Gadget::~Gadget() = default;

}  // namespace gadgets

namespace {

// Readers and writers have separate request enums. With the enumerators as template arguments, one
// body serves both, and each instantiation is a plain function that can be passed as a callback.
template <typename Request, Request ExtensionsRequest, Request DescriptionsRequest>
void* GetInfo(Request request, int)
{
    // The arrays are static because the caller uses the returned pointer after the call. A null
    // pointer ends each list.
    static const char* extensions[] = {"gadget", nullptr};
    static const char* descriptions[] = {"Gadgets", nullptr};
    if (request == ExtensionsRequest) return extensions;
    return request == DescriptionsRequest ? descriptions : nullptr;
}

class Plugin : public KZemPlugin {
public:
    Plugin(const char* name, void* library) : KZemPlugin({name, "1.0"}, library) {}

    void Destroy() override
    {
        // Log reads the definition and data of this object, so it must run before the deletion.
        // `delete this` requires that the plug-in was created with `new`.
        Log("Destroy");
        delete this;
    }

    bool SpecificInitialize() override
    {
        KZemSdkManager& manager = *GetData().mSDKManager;
        // Bound before the check for "Picky", so both plug-ins log export events.
        BindHandler(*GetData().mEmitter, &Plugin::OnExport);
        if (GetDefinition().mName == "Picky") return !manager.GetUserNotification();

        gadgets::Gadget::Register(&manager);
        int first = 0;
        int count = 0;
        manager.GetIOPluginRegistry()->RegisterReader(
            [](KZemSdkManager& m, KZemImporter&, int, int id) -> KZemReader* {
                return new PlainReader(m, id);
            },
            GetInfo<KZemReader::KInfoRequest, KZemReader::eInfoExtensions, KZemReader::eInfoDescriptions>,
            first, count);
        manager.GetIOPluginRegistry()->RegisterWriter(
            [](KZemSdkManager& m, KZemExporter&, int, int id) -> KZemWriter* {
                return new PlainWriter(m, id);
            },
            GetInfo<KZemWriter::KInfoRequest, KZemWriter::eInfoExtensions, KZemWriter::eInfoDescriptions>,
            first, count);
        return true;
    }

    bool SpecificTerminate() override
    {
        Log("SpecificTerminate");
        // If the manager is already unloading its plug-ins, this call is nested in that unloading.
        // The tests expect "SpecificTerminate" and "Destroy" just once per plug-in even then.
        return GetData().mSDKManager->UnloadPlugins();
    }

    void WriteBegin(KZemScene&) override { Log("WriteBegin"); }
    // Changes the object before it is saved: "Formats Parameters" becomes "saved Formats
    // Parameters", and "Copies" is 3. ReadParameters logs whatever of this comes back.
    void WriteParameters(KZemObject& parameters) override
    {
        parameters.SetName(KString("saved ") + parameters.GetName());
        KZemTypedProperty<int>(KZemProperty::Create(parameters.GetRootProperty(), "Copies", DTInteger))
            .Set(3);
    }
    void WriteEnd(KZemScene&) override { Log("WriteEnd"); }
    void ReadBegin(KZemScene&) override { Log("ReadBegin"); }
    void ReadParameters(KZemObject& parameters) override
    {
        const KZemProperty copies = parameters.FindProperty("Copies");
        // With "Copies" equal to 3, the line ends in " 3". Without the property, only the name is
        // logged, with no trailing space.
        const KString number = copies.IsValid() ? " " + KString(KZemGet<int>(copies)) : KString();
        Log(parameters.GetName() + number);
    }
    void ReadEnd(KZemScene&) override { Log("ReadEnd"); }

private:
    void OnExport(const KZemEventPreExport&) { Log("OnExport"); }

    void Log(const char* what)
    {
        GetData().mSDKManager->GetMessageEmitter().LogMessage(
            KZemLogMsg::CreateInfoLogMsg(GetDefinition().mName + " " + what));
    }
};

}  // namespace

extern "C" ZEMSDK_PLUGIN_API void ZEMPluginRegistration(KZemPluginContainer& container, void* library)
{
    // Both objects share one class, and the name selects the behavior. "Formats" is registered
    // first, and the tests expect its log lines before those of "Picky".
    container.Register(*new Plugin("Formats", library));
    container.Register(*new Plugin("Picky", library));
}
