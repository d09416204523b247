#include "zemfilesdk/base/registry.h"

#include "tests/own_registry.h"

using namespace zemsdk_vq_infra;
using platform::RegistryRoot;

namespace {

class Registry : public testing::Test {
    const OwnRegistry mOwnRegistry;

protected:
    KRegistry mRegistry;
    KString mText;
};

}  // namespace

TEST_F(Registry, StoresAndReadsValuesInSections)
{
    // The first two arguments of `Connect` are the key and its subkey. The fourth determines whether a
    // missing key is created.
    EXPECT_FALSE(mRegistry.Connect("Software\\Shop", "Tool", false, false, false));
    ASSERT_TRUE(mRegistry.Connect("Software\\Shop", "Tool", false, true, false));
    EXPECT_TRUE(mRegistry.WriteInt("Window", "Width", -800));
    EXPECT_TRUE(mRegistry.WriteFloat("Window", "Scale", 1.5f));
    EXPECT_TRUE(mRegistry.WriteString("Window\\Pane", "Title", "caf\xC3\xA9"));
    EXPECT_FALSE(mRegistry.WriteString("Window", "None", nullptr));
    EXPECT_FALSE(mRegistry.WriteInt("Window", nullptr, 1));
    EXPECT_TRUE(mRegistry.Close());

    // The case of letters in the path doesn't matter.
    ASSERT_TRUE(mRegistry.Connect("software\\shop\\tool", "", false, false, false));
    EXPECT_EQ(mRegistry.ReadInt("Window", "Width", 7), -800);
    EXPECT_EQ(mRegistry.ReadInt("Window", "Height", 7), 7);
    EXPECT_EQ(mRegistry.ReadInt("Door", "Width", 7), 7);
    EXPECT_EQ(mRegistry.ReadFloat("Window", "Scale", 0), 1.5f);
    EXPECT_EQ(mRegistry.ReadInt("Window", "Scale", 0), 0x3FC00000) << "a float is stored as its bits";
    EXPECT_STREQ(mRegistry.ReadString("Window\\Pane", "Title", "", mText), "caf\xC3\xA9");
    EXPECT_STREQ(mRegistry.ReadString("Window", "Title", "none", mText), "none");

    // All values are in sections, so the key itself has none.
    KStringList names;
    EXPECT_FALSE(mRegistry.ReadValueNames(names));
    EXPECT_TRUE(mRegistry.ReadKeyNames(names));
    ASSERT_EQ(names.GetCount(), 1);
    EXPECT_STREQ(names.GetStringAt(0), "Window");
    // `ReadValueNames` adds no names, but returns true because the list isn't empty.
    EXPECT_TRUE(mRegistry.ReadValueNames(names)) << "the list isn't empty";
}

TEST_F(Registry, StringsOver2047BytesNeedReadLargeString)
{
    // `ReadString` returns the default if the string has more than 2047 bytes. `ReadLargeString` reads such
    // strings into a buffer of the caller.
    ASSERT_TRUE(mRegistry.Connect("Key", "", false, true, false));
    const struct {
        size_t length;
        bool isShort;
    } cases[] = {{2047, true}, {2048, false}, {3000, false}};
    for (const auto& c : cases) {
        const std::string text(c.length, 'x');
        ASSERT_TRUE(mRegistry.WriteString("S", "v", text.c_str()));
        EXPECT_EQ(mRegistry.ReadString("S", "v", "default", mText), c.isShort ? text.c_str() : "default");
        std::vector<char> buffer(c.length + 1, 'y');
        EXPECT_EQ(mRegistry.ReadLargeString("S", "v", "", buffer.data(), int(c.length + 1), mText),
                  text.c_str());
        // The buffer has no space for the terminator.
        EXPECT_STREQ(mRegistry.ReadLargeString("S", "v", "default", buffer.data(), int(c.length), mText),
                     "default");
        EXPECT_EQ(buffer[0], '\0');
    }
}

TEST_F(Registry, GetLastErrorReturnsReasonOfLastFailure)
{
    KRegistryConnection connection;
    uint32_t value = 0;
    // There is no connection yet.
    EXPECT_FALSE(connection.OpenKey("Key", platform::kRegistryRead));
    EXPECT_EQ(connection.GetLastError(), platform::kRegistryInvalidHandle);
    // Other computers aren't supported.
    EXPECT_FALSE(connection.Connect(RegistryRoot::kCurrentUser, "elsewhere", false));
    EXPECT_EQ(connection.GetLastError(), platform::kRegistryInvalidHandle);
    ASSERT_TRUE(connection.Connect(RegistryRoot::kCurrentUser, nullptr, false));
    EXPECT_EQ(connection.GetLastError(), platform::kRegistrySuccess);
    EXPECT_STREQ(connection.GetRootName(), "HKEY_CURRENT_USER");
    // There is a connection now, but the key doesn't exist.
    EXPECT_FALSE(connection.OpenKey("Key", platform::kRegistryRead));
    EXPECT_EQ(connection.GetLastError(), platform::kRegistryNotFound);

    uint32_t disposition = 0;
    ASSERT_TRUE(connection.CreateKey("Key", "Kind", 0, 0, nullptr, &disposition));
    EXPECT_EQ(disposition, 1u);  // The key is new.
    EXPECT_TRUE(connection.WriteValue("v", platform::kRegistryBinary, "abcdef", 6));
    ASSERT_TRUE(connection.OpenKey("Key", platform::kRegistryRead));
    EXPECT_EQ(connection.GetKeyInfo().className, "Kind");
    EXPECT_EQ(connection.GetKeyInfo().valueCount, 1u);
    EXPECT_FALSE(connection.WriteDword("v", 1));  // The key is open only for reading.
    EXPECT_EQ(connection.GetLastError(), platform::kRegistryAccessDenied);
    EXPECT_FALSE(connection.ReadDword("v", &value));  // The value has more than 4 bytes.
    EXPECT_EQ(connection.GetLastError(), platform::kRegistryMoreData);

    // If the buffer is too small, `ReadValue` fails, but stores the required size.
    char data[6] = {};
    uint32_t type = 0, size = 4;
    EXPECT_FALSE(connection.ReadValue("v", &type, data, &size));
    EXPECT_EQ(size, 6u);
    EXPECT_TRUE(connection.ReadValue("v", &type, data, &size));
    EXPECT_EQ(std::string(data, size), "abcdef");
    EXPECT_EQ(type, platform::kRegistryBinary);

    // After `Close`, no key is open.
    EXPECT_TRUE(connection.Close());
    EXPECT_FALSE(connection.ReadDword("v", &value));
}

TEST_F(Registry, MachineAndUserSettingsAreSeparate)
{
    // The third argument selects the settings of the machine instead of those of the user. If the fourth
    // argument is true, `Connect` creates a missing key.
    ASSERT_TRUE(mRegistry.Connect("Key", "", true, true, false));
    EXPECT_TRUE(mRegistry.WriteInt("S", "v", 1));
    // The user's settings don't contain the key.
    EXPECT_FALSE(mRegistry.Connect("Key", "", false, false, false));
}
