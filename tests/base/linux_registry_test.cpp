/*
 * Checks that strings survive a round trip byte for byte and that connecting fails without a
 * folder, each with its own `OwnRegistry`.
 */
#include "zemfilesdk/base/registry.h"

#include "tests/own_registry.h"

using namespace zemsdk_vq_infra;

TEST(RegistryFile, StringsNeedNotBeValidUtf8)
{
    const OwnRegistry ownRegistry;
    KRegistry registry;
    KString text;
    ASSERT_TRUE(registry.Connect("Key", "", false, true, false));
    // E9 followed by a space is invalid UTF-8, while C3 A9 is valid.
    EXPECT_TRUE(registry.WriteString("Window", "Title", "caf\xE9 \xC3\xA9"));
    EXPECT_STREQ(registry.ReadString("Window", "Title", "", text), "caf\xE9 \xC3\xA9");
}

TEST(RegistryFile, ConnectFailsWithoutFolderForSettingsOfMachine)
{
    const OwnRegistry ownRegistry;
    // `remove` deletes a folder only if it's empty.
    std::filesystem::remove(ownRegistry.Folder() / "machine");
    // The third argument selects the settings of the machine.
    EXPECT_FALSE(KRegistry().Connect("Key", "", true, true, false));
}
