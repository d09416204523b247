#include "zemfilesdk/platform/registry.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra::platform;

namespace {

constexpr RegistryRoot kUser = RegistryRoot::kCurrentUser;
constexpr RegistryRoot kMachine = RegistryRoot::kLocalMachine;

class RegistryTest : public testing::Test {
protected:
    RegistryTest()
    {
        SetRegistryFile(kUser, mFolder / "home/registry");
        SetRegistryFile(kMachine, mFolder / "machine/registry");
    }
    ~RegistryTest() override
    {
        SetRegistryFile(kUser, "");
        SetRegistryFile(kMachine, "");
    }

    TemporaryFolder mFolder;
};

using Names = std::vector<std::string>;

}  // namespace

TEST_F(RegistryTest, ValuesAndTheirNamesCanContainAnyByte)
{
    const std::string everyByte = [] {
        std::string text;
        for (int i = 0; i < 256; ++i) text += static_cast<char>(i);
        return text;
    }();
    RegistryKey key;
    bool created = false;
    // "Kind" is the class of the new key.
    ASSERT_EQ(key.Create(kUser, "Software\\Shop\\Tool", "Kind", kRegistryAllAccess, &created),
              kRegistrySuccess);
    EXPECT_TRUE(created);
    for (const std::string& name : {std::string(), std::string("[x]=%41\n"), everyByte}) {
        ASSERT_EQ(key.Write(name, kRegistryBinary, name + everyByte), kRegistrySuccess);
    }
    // Read the values again. The case of letters in the name of a key is ignored.
    RegistryKey again;
    ASSERT_EQ(again.Open(kUser, "SOFTWARE\\shop\\TOOL\\", kRegistryRead), kRegistrySuccess);
    Names names;
    EXPECT_EQ(again.ListValues(names), kRegistrySuccess);
    EXPECT_EQ(names, (Names{"", "[x]=%41\n", everyByte}));
    for (const std::string& name : names) {
        uint32_t type = 0;
        std::string data;
        EXPECT_EQ(again.Read(name, type, data), kRegistrySuccess);
        EXPECT_EQ(type, kRegistryBinary);
        EXPECT_EQ(data, name + everyByte);
    }
    // Other users can't read the file with the values.
    struct stat status {};
    ASSERT_EQ(stat((mFolder / "home/registry").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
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

TEST_F(RegistryTest, ProcessesThatWriteAtTheSameTimeLoseNoKeysOrValues)
{
    // Four processes add keys and values to the same registry file. All of them must be in the file
    // afterwards.
    constexpr int kWriters = 4;
    constexpr int kValues = 20;
    for (int writer = 0; writer < kWriters; ++writer) {
        if (fork() != 0) continue;
        bool good = true;
        for (int i = 0; i < kValues; ++i) {
            RegistryKey key;
            const std::string number = std::to_string(writer * kValues + i);
            good = key.Create(kUser, "Shared\\" + number, "", kRegistryAllAccess) == kRegistrySuccess &&
                   key.Open(kUser, "Shared", kRegistryWrite) == kRegistrySuccess &&
                   key.Write(number, kRegistryText, number) == kRegistrySuccess && good;
        }
        _exit(good ? 0 : 1);
    }
    for (int writer = 0; writer < kWriters; ++writer) {
        int status = -1;
        wait(&status);
        EXPECT_EQ(status, 0);
    }
    RegistryKey key;
    ASSERT_EQ(key.Open(kUser, "Shared", kRegistryRead), kRegistrySuccess);
    Names names;
    key.ListKeys(names);
    EXPECT_EQ(names.size(), static_cast<size_t>(kWriters * kValues));
    key.ListValues(names);
    EXPECT_EQ(names.size(), static_cast<size_t>(kWriters * kValues));
}

TEST_F(RegistryTest, FailedOperationsReturnTheReason)
{
    RegistryKey key;
    EXPECT_EQ(key.Write("x", kRegistryText, ""), kRegistryInvalidHandle);  // No key is open.
    EXPECT_EQ(key.Open(kUser, "Missing", kRegistryRead), kRegistryNotFound);
    // This root can't contain keys.
    EXPECT_EQ(key.Open(RegistryRoot::kClassesRoot, "Any", kRegistryRead), kRegistryNotFound);
    // The folder of the machine's registry doesn't exist yet.
    EXPECT_EQ(key.Create(kMachine, "Any", "", kRegistryAllAccess), kRegistryAccessDenied);
    mFolder.Write("machine/other");  // Creates the folder.
    EXPECT_EQ(key.Create(kMachine, "Any", "", kRegistryRead), kRegistrySuccess);
    EXPECT_EQ(key.Write("x", kRegistryText, ""), kRegistryAccessDenied);  // The key is open only for reading.
    uint32_t type = 0;
    std::string data;
    EXPECT_EQ(key.Read("x", type, data), kRegistryNotFound);  // The key has no values.
}

TEST_F(RegistryTest, WriteReportsDamagedRegistryFileAndDoesNotOverwriteIt)
{
    RegistryKey key;
    ASSERT_EQ(key.Create(kUser, "Key", "", kRegistryAllAccess), kRegistrySuccess);
    ASSERT_EQ(key.Write("Name", kRegistryText, "value"), kRegistrySuccess);
    const std::string good = mFolder.Read("home/registry");
    const std::string cases[] = {
        "other\n",                                 // An unknown first line.
        good.substr(0, good.size() - 1),           // Without the last line feed.
        good.substr(0, good.size() - 3) + "%4\n",  // An incomplete escape sequence.
        good + "no value\n",                       // Neither a key nor a value.
        "zemfilesdk registry 1\nName=1:before any key\n",
        good + "x=99999999999:\n",  // The type of the value is too large.
        good + "[Key\n",            // Without the closing bracket.
    };
    for (const std::string& content : cases) {
        mFolder.Write("home/registry", content);
        EXPECT_EQ(key.Write("Name", kRegistryText, "new"), kRegistryCorrupt) << content;
        EXPECT_EQ(mFolder.Read("home/registry"), content);
    }
}
