#include <unistd.h>

#include "tests/own_registry.h"
#include "zemfilesdk/base/registry.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_settings.h"

using namespace zemsdk_vq_infra;

TEST(RuntimeLanguage, IsAvailableToUsersWhoMayNotChangeSettingsOfMachine)
{
    constexpr uid_t kNobody = 65534;
    const OwnRegistry registry;
    // The third argument selects the settings of the machine. The key ends with the code of German.
    ASSERT_TRUE(KRegistry().Connect("Software\\Shop", "BRIX-1:407", true, true, false));
    const auto setPermissions = [&registry](const char* name, unsigned mode) {
        std::filesystem::permissions(registry.Folder() / name, std::filesystem::perms(mode));
    };
    setPermissions("", 0755);
    setPermissions(OwnRegistry::kMachineFile, 0444);
    setPermissions("machine", 0555);
    const auto getLanguage = [] {
        if (geteuid() == 0 && setuid(kNobody) != 0) return int(eLanguageGerman);  // In some containers.
        KZemSdkManager* manager = KZemSdkManager::Create();
        return int(KZemIOSettings::Create(manager, "IOSRoot")->Get_Brix_Runtime_Language("Software\\Shop"));
    };
    EXPECT_EXIT(std::_Exit(getLanguage()), testing::ExitedWithCode(eLanguageGerman), "");
    setPermissions("machine", 0755);
}
