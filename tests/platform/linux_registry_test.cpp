#include "zemfilesdk/platform/registry.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/own_registry.h"

using namespace zemsdk_vq_infra::platform;

namespace {

constexpr RegistryRoot kUser = RegistryRoot::kCurrentUser;
constexpr const char* kUserFile = OwnRegistry::kUserFile;

class RegistryFileTest : public testing::Test {
    const OwnRegistry mRegistry;

protected:
    const TemporaryFolder& mFolder = mRegistry.Folder();
};

using Names = std::vector<std::string>;

}  // namespace

TEST_F(RegistryFileTest, ValuesAndTheirNamesCanContainAnyByte)
{
    const std::string everyByte = [] {
        std::string text;
        for (int i = 0; i < 256; ++i) text += static_cast<char>(i);
        return text;
    }();
    RegistryKey key;
    ASSERT_EQ(key.Create(kUser, "Software\\Shop\\Tool", "", kRegistryAllAccess), kRegistrySuccess);
    for (const std::string& name : {std::string(), std::string("[x]=%41\n"), everyByte}) {
        ASSERT_EQ(key.Write(name, kRegistryBinary, name + everyByte), kRegistrySuccess);
    }
    RegistryKey again;
    ASSERT_EQ(again.Open(kUser, "Software\\Shop\\Tool", kRegistryRead), kRegistrySuccess);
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
    ASSERT_EQ(stat((mFolder / kUserFile).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(RegistryFileTest, ProcessesThatWriteAtTheSameTimeLoseNoKeysOrValues)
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

TEST_F(RegistryFileTest, KeysCannotBeCreatedWithoutFolderOfMachineOrInOtherRoots)
{
    RegistryKey key;
    std::filesystem::remove(mFolder / "machine");
    EXPECT_EQ(key.Create(RegistryRoot::kLocalMachine, "Any", "", kRegistryAllAccess), kRegistryAccessDenied);
    EXPECT_EQ(key.Open(RegistryRoot::kClassesRoot, "Any", kRegistryRead), kRegistryNotFound);
}

TEST_F(RegistryFileTest, WriteReportsDamagedRegistryFileAndDoesNotOverwriteIt)
{
    RegistryKey key;
    ASSERT_EQ(key.Create(kUser, "Key", "", kRegistryAllAccess), kRegistrySuccess);
    ASSERT_EQ(key.Write("Name", kRegistryText, "value"), kRegistrySuccess);
    const std::string good = mFolder.Read(kUserFile);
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
        mFolder.Write(kUserFile, content);
        EXPECT_EQ(key.Write("Name", kRegistryText, "new"), kRegistryCorrupt) << content;
        EXPECT_EQ(mFolder.Read(kUserFile), content);
    }
}
