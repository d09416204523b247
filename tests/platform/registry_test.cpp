#include "zemfilesdk/platform/registry.h"

#include "tests/own_registry.h"

using namespace zemsdk_vq_infra::platform;

namespace {

constexpr RegistryRoot kUser = RegistryRoot::kCurrentUser;

class RegistryTest : public testing::Test {
    const OwnRegistry mRegistry;
};

using Names = std::vector<std::string>;

}  // namespace

TEST_F(RegistryTest, StoresStringsInAnyScriptAndAnyBytes)
{
    std::string everyByte;
    for (int i = 0; i < 256; ++i) everyByte += static_cast<char>(i);
    // The last character of the second string has two code units in UTF-16.
    const struct {
        const char* name;
        RegistryType type;
        std::string data;
    } cases[] = {{"", kRegistryText, std::string("caf\xC3\xA9\0", 6)},
                 {"\xE9\x9B\xAA", kRegistryText, std::string("\xF0\x9F\x98\x80\0", 5)},
                 {"[x]=%41\n", kRegistryBinary, everyByte},
                 {"large", kRegistryText, std::string(100'000, 'x') + '\0'},
                 {"number", kRegistryNumber, "1234"}};
    RegistryKey key;
    bool created = false;
    // "Kind" is the class of the new key.
    ASSERT_EQ(key.Create(kUser, "Software\\Shop\\Tool", "Kind", kRegistryAllAccess, &created),
              kRegistrySuccess);
    EXPECT_TRUE(created);
    for (const auto& c : cases) ASSERT_EQ(key.Write(c.name, c.type, c.data), kRegistrySuccess);

    // Open the key again. The case of letters in its name, and superfluous separators, are ignored.
    ASSERT_EQ(key.Create(kUser, "SOFTWARE\\\\shop\\TOOL\\", "Kind", kRegistryRead, &created),
              kRegistrySuccess);
    EXPECT_FALSE(created);
    for (const auto& c : cases) {
        uint32_t type = 0;
        std::string data;
        EXPECT_EQ(key.Read(c.name, type, data), kRegistrySuccess) << c.name;
        EXPECT_EQ(type, c.type) << c.name;
        EXPECT_EQ(data, c.data) << c.name;
    }
    Names names;
    EXPECT_EQ(key.ListValues(names), kRegistrySuccess);
    EXPECT_THAT(names, testing::UnorderedElementsAre("", "\xE9\x9B\xAA", "[x]=%41\n", "large", "number"));
    RegistryKeyInfo info;
    EXPECT_EQ(key.GetInfo(info), kRegistrySuccess);
    EXPECT_EQ(info.className, "Kind");
    EXPECT_EQ(info.valueCount, std::size(cases));
}

TEST_F(RegistryTest, ListKeysReturnsDirectSubkeysInAlphabeticalOrder)
{
    // `Create` also creates missing parents, such as "A".
    RegistryKey key;
    for (const char* path : {"A\\c\\d", "A\\B\\x", "A\\b c", "Ab"}) {
        ASSERT_EQ(key.Create(kUser, path, "", kRegistryAllAccess), kRegistrySuccess);
    }
    ASSERT_EQ(key.Open(kUser, "a", kRegistryRead), kRegistrySuccess);
    Names names;
    EXPECT_EQ(key.ListKeys(names), kRegistrySuccess);
    EXPECT_EQ(names, (Names{"B", "b c", "c"}));
    RegistryKeyInfo info;
    EXPECT_EQ(key.GetInfo(info), kRegistrySuccess);
    EXPECT_EQ(info.keyCount, 3u);
    EXPECT_EQ(info.longestKeyName, 3u);  // "b c"
    // An empty path opens the root of the tree.
    ASSERT_EQ(key.Open(kUser, "", kRegistryRead), kRegistrySuccess);
    EXPECT_EQ(key.ListKeys(names), kRegistrySuccess);
    EXPECT_EQ(names, (Names{"A", "Ab"}));
}

TEST_F(RegistryTest, FailedOperationsReturnTheReason)
{
    RegistryKey key;
    EXPECT_EQ(key.Write("x", kRegistryText, ""), kRegistryInvalidHandle);  // No key is open.
    EXPECT_EQ(key.Open(kUser, "Missing", kRegistryRead), kRegistryNotFound);
    EXPECT_EQ(key.Create(RegistryRoot::kLocalMachine, "Any", "", kRegistryRead), kRegistrySuccess);
    EXPECT_EQ(key.Write("x", kRegistryText, ""), kRegistryAccessDenied);  // The key is open only for reading.
    uint32_t type = 0;
    std::string data;
    EXPECT_EQ(key.Read("x", type, data), kRegistryNotFound);  // The key has no values.
}
