#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <thread>
#include <utility>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/loading_strategy.h"
#include "zemfilesdk/io/opening_take_p.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/shading/assets/library.h"

using namespace zemsdk_vq_infra;

namespace {

class SdkManagerServices : public ManagerFixture {
protected:
    SdkManagerServices() { sHasWaited = false; }

    /// Creates and destroys a manager in another thread, and waits for this thread. Does nothing unless the
    /// test has set `sWaits`, and clears this flag.
    static void WaitForOtherThread()
    {
        if (!std::exchange(sWaits, false)) return;
        std::promise<void> promise;
        const std::future<void> future = promise.get_future();
        std::thread([promise = std::move(promise)]() mutable {
            KZemSdkManager::Create()->Destroy();
            promise.set_value();
        }).detach();
        sHasWaited = future.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
    }

    static inline bool sWaits = false;
    static inline bool sHasWaited = false;
};

/// Calls a function of the test when a manager unloads its plug-ins.
class UnloadingStrategy : public KZemLoadingStrategy {
public:
    explicit UnloadingStrategy(std::function<void()> onUnload) : mOnUnload(std::move(onUnload)) {}

    bool SpecificLoad(KZemPluginData&) override { return true; }
    void SpecificUnload() override { mOnUnload(); }

private:
    const std::function<void()> mOnUnload;
};

}  // namespace

namespace harbour {

/// An object that calls `sOnDisconnect` after one of its connections has been removed.
class Buoy : public KZemObject {
    KZEM_DECLARE_OBJECT(Buoy);

public:
    static inline std::function<void()> sOnDisconnect;

protected:
    bool ConnecNotify(const KZemConnectEvent& event) override
    {
        const bool isDisconnected = event.GetType() == eZemDisconnectAfter;
        if (const auto onDisconnect = isDisconnected ? std::exchange(sOnDisconnect, nullptr) : nullptr)
            onDisconnect();
        return KZemObject::ConnecNotify(event);
    }
};

KZEM_DEFINE_OBJECT(Buoy);
Buoy::Buoy(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}
Buoy::~Buoy() = default;

}  // namespace harbour

TEST_F(SdkManagerServices, CreateDoesNotDeadlockIfHostWaitsForOtherThread)
{
    // `KZemSdkManager::Create` creates libraries. The host replaces the function for this, and its function
    // can wait for another thread. So `Create` must not hold a lock that the other thread needs.
    kZemClassId(KZemLibrary::ClassId)
        .Override([](KZemSdkManager& manager, const char* name, const KZemPlug* from, const char* type,
                     const char* subType) {
            WaitForOtherThread();
            return KZemObjectBinding<KZemLibrary>::CreateFunction(manager, name, from, type, subType);
        });
    // During the next call of `Create`, the function above waits for a thread that creates another manager.
    sWaits = true;
    KZemSdkManager* second = KZemSdkManager::Create();
    EXPECT_TRUE(sHasWaited);
    EXPECT_TRUE(second->GetUserLibraries());
    second->Destroy();
}

TEST_F(SdkManagerServices, RecreatingSettingsDoesNotDeadlockIfPluginWaitsForOtherThread)
{
    // Register the format of a plug-in. When the settings are created, the library calls the function in the
    // last argument, in which plug-ins add their options.
    int first = 0;
    int count = 0;
    const auto describe = [](KZemReader::KInfoRequest request, int) -> void* {
        static const char* extensions[] = {"tea", nullptr};
        return request == KZemReader::eInfoExtensions ? extensions : nullptr;
    };
    manager->GetIOPluginRegistry()->RegisterReader(nullptr, describe, first, count,
                                                   [](KZemIOSettings&) { WaitForOtherThread(); });
    auto* options = KZemStreamOptionsZemReader::Create(manager, "");
    options->mOpeningTake = KZemShowOpeningTake("walk");
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Zem|Current_Take_Name", "run");
    // Destroy the settings. `KZemApplyChosenTake` needs them, so it creates them again. Meanwhile, the
    // plug-in waits for a thread that creates another manager.
    sWaits = true;
    settings.FreeIOSettings();
    KZemApplyChosenTake(*options);
    EXPECT_TRUE(sHasWaited);
}

TEST_F(SdkManagerServices, SettingsExistUntilLastManagerHasUnloadedItsPlugins)
{
    KZemSdkManager* second = KZemSdkManager::Create();
    // All managers share the settings, and plug-ins can use them while they are unloaded. The first manager
    // owns the settings. If it is destroyed, the other manager becomes the owner.
    // Test each manager as the last one. The other manager is destroyed while the last one unloads its
    // plug-ins.
    for (const bool isSecondLast : {false, true}) {
        KZemSdkManager* last = isSecondLast ? second : manager;
        KZemSdkManager* other = isSecondLast ? manager : second;
        const KZemIOSettings* settings = &KZemIOSettings::IOSettingsRef();
        // The function is called when `last` unloads its plug-ins.
        auto strategy = std::make_unique<UnloadingStrategy>([=] {
            other->Destroy();
            ASSERT_TRUE(KZemIOSettings::IsIOSettingsAllocated());
            EXPECT_EQ(&KZemIOSettings::IOSettingsRef(), settings);
            EXPECT_EQ(settings->GetZemSdkManager(), last);
        });
        strategy->Load({last, nullptr, nullptr});
        KZemSdkManagerPrivate::Of(*last).mLoadingStrategies.push_back(strategy.release());
        last->Destroy();
        EXPECT_FALSE(KZemIOSettings::IsIOSettingsAllocated());
        manager = KZemSdkManager::Create();
        second = KZemSdkManager::Create();
    }
    second->Destroy();
}

TEST_F(SdkManagerServices, DestroyDoesNotDeadlockIfDisconnectedObjectWaitsForOtherThread)
{
    // Connect an object of the host to the settings, which are destroyed with the last manager.
    using harbour::Buoy;
    Buoy::ClassId = manager->Internal_RegisterZemClass("Buoy", KZemObject::ClassId,
                                                       &KZemObjectBinding<Buoy>::CreateFunction);
    KZemIOSettings::IOSettingsRef().ConnectSrcObject(Buoy::Create(manager, ""));
    // When the object is disconnected, it waits for a thread that creates another manager.
    Buoy::sOnDisconnect = WaitForOtherThread;
    sWaits = true;
    std::exchange(manager, nullptr)->Destroy();
    EXPECT_TRUE(sHasWaited);
}
