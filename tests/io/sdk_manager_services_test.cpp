#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/opening_take_p.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/shading/assets/library.h"

using namespace zemsdk_vq_infra;

namespace {

class SdkManagerServices : public ManagerFixture {
protected:
    SdkManagerServices() { sHasWaited = false; }

    /// Has another thread use a manager, and waits for it. Does so once in a test.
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

}  // namespace

TEST_F(SdkManagerServices, HostsThatCreateTheLibrariesCanWaitForAnotherThread)
{
    kZemClassId(KZemLibrary::ClassId)
        .Override([](KZemSdkManager& manager, const char* name, const KZemPlug* from, const char* type,
                     const char* subType) {
            WaitForOtherThread();
            return KZemObjectBinding<KZemLibrary>::CreateFunction(manager, name, from, type, subType);
        });
    sWaits = true;
    KZemSdkManager* second = KZemSdkManager::Create();
    EXPECT_TRUE(sHasWaited);
    EXPECT_TRUE(second->GetUserLibraries());
    second->Destroy();
}

TEST_F(SdkManagerServices, PluginsThatFillFreedOptionsCanWaitForAnotherThread)
{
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
    sWaits = true;
    settings.FreeIOSettings();
    KZemApplyChosenTake(*options);
    EXPECT_TRUE(sHasWaited);
}
