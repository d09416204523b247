// Tests that replace functions of the C library, or choose another folder for the settings of the user.

#include "zemfilesdk/base/config_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "tests/system/environment.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

static bool gNextReadFails = false;
static bool gHasReadFailed = false;

// `fread`, `ferror` and `fstat` replace the functions of the C library, so that a test can make them fail.
extern "C" __attribute__((visibility("default"))) size_t fread(void* buffer, size_t size, size_t count,
                                                               FILE* file)
{
    gHasReadFailed = std::exchange(gNextReadFails, false);
    return gHasReadFailed ? 0 : fread_unlocked(buffer, size, count, file);
}
extern "C" __attribute__((visibility("default"))) int ferror(FILE* file) noexcept
{
    return gHasReadFailed ? 1 : ferror_unlocked(file);
}

static bool gFailsFstat = false;

extern "C" __attribute__((visibility("default"))) int fstat(int file, struct stat* status) noexcept
{
    return gFailsFstat ? -1 : fstatat(file, "", status, AT_EMPTY_PATH);
}

TEST(UnreadableConfigFile, IsKeptBySetAndGetOrSet)
{
    // If the file can't be read, nobody knows which settings it contains. So it must not be replaced.
    const TemporaryFolder folder;
    folder.Write("settings.txt", "[A]\nPort = 7\n");
    const auto open = [&] { return KConfigFile("settings.txt", folder.Path().c_str()); };
    gNextReadFails = true;  // `fread` fails once.
    EXPECT_FALSE(open().GetOrSet("A", "Port", "1"));
    EXPECT_FALSE(gNextReadFails) << "the read wasn't tried";
    EXPECT_EQ(folder.Read("settings.txt"), "[A]\nPort = 7\n");
    gFailsFstat = true;  // `fstat` fails, so the file can't be read.
    EXPECT_FALSE(open().Set("A", "Speed", "1"));
    gFailsFstat = false;
    EXPECT_EQ(folder.Read("settings.txt"), "[A]\nPort = 7\n");
    // The file can be read again, so `GetOrSet` finds the existing value.
    EXPECT_TRUE(open().GetOrSet("A", "Port", "1"));
    EXPECT_STREQ(open().Get("A", "Port"), "7");
}

TEST(UsersConfigFile, IsInConfigurationFolderByDefault)
{
    // Without a folder, `KConfigFile` stores the file in the library's own folder, which is in the user's
    // configuration folder. `XDG_CONFIG_HOME` contains the path of the latter.
    const TemporaryFolder folder;
    const EnvironmentVariable home("XDG_CONFIG_HOME", folder / "home");
    EXPECT_TRUE(KConfigFile("own.txt", false).Set("A", "k", "1"));
    EXPECT_EQ(folder.Read("home/zemfilesdk/own.txt"), "[A]\nk = 1\n\n");
}
