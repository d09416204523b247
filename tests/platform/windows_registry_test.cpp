/*
 * Reads a key of Windows itself, then writes keys while an `OwnRegistry` object exists, and checks
 * both the stored data and the returned status codes. A `RegistryKey` is opened or created before
 * its values are read or written.
 */
#include "zemfilesdk/platform/registry.h"

#include "tests/own_registry.h"

using namespace zemsdk_vq_infra::platform;

TEST(WindowsRegistry, ReadsKeysOfWindows)
{
    RegistryKey key;
    ASSERT_EQ(key.Open(RegistryRoot::kLocalMachine, "SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion",
                       kRegistryRead | kRegistryView64),
              kRegistrySuccess);
    uint32_t type = 0;
    std::string folder;
    EXPECT_EQ(key.Read("SystemRoot", type, folder), kRegistrySuccess);
    EXPECT_EQ(type, kRegistryText);
    EXPECT_TRUE(std::filesystem::is_directory(folder.c_str())) << folder;
}

TEST(WindowsRegistry, OtherProgramsSeeStringsInUtf16)
{
    const OwnRegistry registry;
    RegistryKey key;
    ASSERT_EQ(key.Create(RegistryRoot::kCurrentUser, "Shop", "", kRegistryAllAccess), kRegistrySuccess);
    // \xFF isn't valid in UTF-8. It becomes U+FFFD.
    ASSERT_EQ(key.Write("\xC3\xA9", kRegistryText, std::string("\xE9\x9B\xAA\xFF\0", 5)), kRegistrySuccess);

    const std::wstring path = registry.FindKey(OwnRegistry::kUserFile) + L"\\Shop";
    wchar_t text[10];
    DWORD size = sizeof text;
    ASSERT_EQ(RegGetValueW(HKEY_CURRENT_USER, path.c_str(), L"\u00E9", RRF_RT_REG_SZ, nullptr, text, &size),
              ERROR_SUCCESS);
    // The size is in bytes and includes the terminating null: two characters and one null give 6.
    // The null at the end of the text given to `Write` therefore doesn't lead to a second one.
    EXPECT_EQ(size, 3 * sizeof(wchar_t));
    EXPECT_STREQ(text, L"\u96EA\uFFFD");
}

TEST(WindowsRegistry, RejectsNamesWithNullCharacter)
{
    const OwnRegistry registry;
    const std::string name("a\0b", 3);
    RegistryKey key;
    EXPECT_EQ(key.Create(RegistryRoot::kCurrentUser, name, "", kRegistryAllAccess),
              kRegistryInvalidParameter);
    // This key must exist, so that the next failure comes from the name of the value and not from
    // a closed key.
    ASSERT_EQ(key.Create(RegistryRoot::kCurrentUser, "a", "", kRegistryAllAccess), kRegistrySuccess);
    EXPECT_EQ(key.Write(name, kRegistryText, ""), kRegistryInvalidParameter);
}
