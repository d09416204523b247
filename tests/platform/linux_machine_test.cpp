#include "zemfilesdk/platform/machine.h"

#include <cstdlib>

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra::platform;

TEST(Machine, EndProcessEndsOnlyTheGivenProcess)
{
    const auto waitFor = [](pid_t child) {
        int status = 0;
        return waitpid(child, &status, 0) == child ? status : -1;
    };
    // `other` waits until it is ended.
    const pid_t other = fork();
    if (other == 0) {
        pause();
        _exit(0);
    }
    // `child` ends itself with `EndProcess(-1)`. This must not end `other` too.
    const pid_t child = fork();
    if (child == 0) {
        // If `EndProcess` had a bug and passed -1 to the system, the system would end all processes of this
        // user. If this user is root, switch to a user without processes, so that other programs are safe.
        // Ignore a failure, which is possible in containers.
        [[maybe_unused]] const int result = getuid() == 0 ? setuid(54321) : 0;
        // `EndProcess` must refuse 0 and -2. The system would end a group of processes for them.
        for (const int none : {0, -2}) {
            if (EndProcess(none)) _exit(0);
        }
        EndProcess(-1);  // Ends this process with the exit code 1.
        _exit(0);
    }
    const int own = waitFor(child);
    EXPECT_TRUE(WIFEXITED(own) && WEXITSTATUS(own) == 1);
    EXPECT_EQ(kill(other, 0), 0);
    EXPECT_TRUE(EndProcess(other));
    EXPECT_TRUE(WIFSIGNALED(waitFor(other)));
}

TEST(Machine, UserFoldersDependOnHomeAndXdgConfigHome)
{
    const TemporaryFolder folder;
    const char* const names[] = {"HOME", "XDG_CONFIG_HOME"};
    std::map<std::string, std::string> before;
    for (const char* name : names) {
        if (const char* value = std::getenv(name)) before[name] = value;
    }
    // By default, both folders are in the home folder.
    setenv("HOME", folder.Path().c_str(), 1);
    unsetenv("XDG_CONFIG_HOME");
    EXPECT_EQ(GetUserConfigFolder(), folder / ".config/zemfilesdk");
    EXPECT_EQ(GetUserDocumentsFolder(), folder / "Documents");
    // XDG_CONFIG_HOME is another folder for settings. Its file "user-dirs.dirs" can specify another folder
    // for documents.
    folder.Write("own/user-dirs.dirs", "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/Papers\"\n");
    setenv("XDG_CONFIG_HOME", (folder / "own").c_str(), 1);
    EXPECT_EQ(GetUserConfigFolder(), folder / "own/zemfilesdk");
    EXPECT_EQ(GetUserDocumentsFolder(), folder / "Papers");
    // Restore the environment of the process.
    for (const char* name : names) {
        unsetenv(name);
        if (before.count(name) != 0) setenv(name, before[name].c_str(), 1);
    }
}
