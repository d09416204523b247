/*
 * Runs all tests in a child process with another folder, locale and, if started as root, another
 * user. The parent keeps its own state and waits for the result.
 */
#include "tests/formats/elsewhere.h"

#include <grp.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <clocale>
#include <filesystem>
#include <iostream>
#include <locale>

#include <gtest/gtest.h>

#include "tests/temporary_folder.h"

namespace {

constexpr unsigned kNobody = 65534;

/// Switches to a locale with a decimal comma, also for streams. Returns false if the locale can't be created.
bool UseCommaLocale(const TemporaryFolder& folder)
{
    const std::string name = folder / "de_DE.UTF-8";
    const std::string command = "localedef -i de_DE -f UTF-8 '" + name + "' 2>/dev/null";
    if (std::system(command.c_str()) != 0) return false;
    setenv("LOCPATH", folder.Path().c_str(), 1);
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    // Reads `LC_ALL` and also sets the C locale, which `localeconv` reports.
    std::locale::global(std::locale(""));
    return *std::localeconv()->decimal_point == ',';
}

bool BecomeNobody()
{
    // The groups go first, because after `setuid` the process may no longer change them.
    return geteuid() != 0 || (setgroups(0, nullptr) == 0 && setgid(kNobody) == 0 && setuid(kNobody) == 0);
}

}  // namespace

int RunTestsElsewhere(char**)
{
    const TemporaryFolder folder;
    const std::string own = folder / "für 100% alle";
    std::filesystem::create_directory(own);
    // Lets the other user reach `own`, but not write beside it. So the locale is created before
    // the user changes.
    std::filesystem::permissions(folder.Path(), std::filesystem::perms(0755));
    if (geteuid() == 0 && chown(own.c_str(), kNobody, kNobody) != 0) return 1;

    const pid_t child = fork();
    if (child == 0) {
        setenv("TMPDIR", own.c_str(), 1);
        std::cout << (UseCommaLocale(folder)
                          ? "First run, in another folder and with a decimal comma:"
                          : "First run, in another folder (SKIPPED decimal comma: no locale):")
                  << std::endl;
        const int result = BecomeNobody() && chdir(own.c_str()) == 0 ? RUN_ALL_TESTS() : 1;
        std::cout.flush();
        // `_exit` doesn't flush streams, hence the flush before it.
        _exit(result);
    }
    // Stays 1 if `fork` fails and there is no child to wait for.
    int status = 1;
    waitpid(child, &status, 0);
    return status;
}
