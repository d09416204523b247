#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/assets/library.h"

using namespace zemsdk_vq_infra;

namespace {

using SdkManagerServices = ManagerFixture;

bool gWaits = false;
bool gHasWaited = false;

/// Has another thread use a manager, and waits for it.
KZemPlug* CreateLibrary(KZemSdkManager& manager, const char* name, const KZemPlug* from, const char* type,
                        const char* subType)
{
    if (std::exchange(gWaits, false)) {
        std::promise<void> promise;
        const std::future<void> future = promise.get_future();
        std::thread([promise = std::move(promise)]() mutable {
            KZemSdkManager::Create()->Destroy();
            promise.set_value();
        }).detach();
        gHasWaited = future.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
    }
    return KZemObjectBinding<KZemLibrary>::CreateFunction(manager, name, from, type, subType);
}

}  // namespace

TEST_F(SdkManagerServices, HostsThatCreateTheLibrariesCanWaitForAnotherThread)
{
    kZemClassId(KZemLibrary::ClassId).Override(&CreateLibrary);
    gWaits = true;
    KZemSdkManager* second = KZemSdkManager::Create();
    EXPECT_TRUE(gHasWaited);
    EXPECT_TRUE(second->GetUserLibraries());
    second->Destroy();
}
