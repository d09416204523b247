/*
 * Creates links and pipes, changes permissions, and lets a test give up root for a while.
 * `UnreadableFile` and `OrdinaryUser` work through their lifetime: the constructor takes access
 * away, and the destructor gives it back.
 */
#include "tests/system/special_files.h"

#include <filesystem>

#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

bool CanMakeLinks()
{
    return true;
}

void MakeLink(const std::string& target, const std::string& link)
{
    fs::create_symlink(target, link);
}

bool MakePipe(const std::string& name)
{
    EXPECT_EQ(mkfifo(name.c_str(), 0600), 0);
    return true;
}

void MakePrivate(const std::string& name)
{
    // A folder also needs the execute permission, without which its owner couldn't open anything
    // in it.
    fs::permissions(name, fs::perms(fs::is_directory(name) ? 0700 : 0600));
}

void MakePublic(const std::string& name)
{
    fs::permissions(name, fs::perms::others_write, fs::perm_options::add);
}

bool IsPrivate(const std::string& name)
{
    return fs::status(name).permissions() == fs::perms(fs::is_directory(name) ? 0700 : 0600);
}

const char* GetNullDevice()
{
    return "/dev/null";
}

EndlessFile::EndlessFile() : mName("/dev/zero") {}

EndlessFile::~EndlessFile() = default;

UnreadableFile::UnreadableFile(const std::string& name) : mName(name)
{
    fs::permissions(name, fs::perms::none);
}

UnreadableFile::~UnreadableFile()
{
    // The file gets full permissions for its owner, not those that it had before.
    fs::permissions(mName, fs::perms::owner_all);
}

struct OrdinaryUser::State {
    static constexpr uid_t kNobody = 65534;
    std::string folder;
    // This is evaluated when the state is created, before the user changes.
    bool wasRoot = geteuid() == 0;
};

OrdinaryUser::OrdinaryUser(const std::string& folder) : mState(std::make_unique<State>())
{
    mState->folder = folder;
    if (!mState->wasRoot) return;
    if (!folder.empty()) {
        // The owner must change first, while the process is still root.
        EXPECT_EQ(chown(folder.c_str(), State::kNobody, State::kNobody), 0);
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            EXPECT_EQ(chown(entry.path().c_str(), State::kNobody, State::kNobody), 0);
    }
    // The saved user ID stays 0, which lets the destructor become root again.
    EXPECT_EQ(setresuid(State::kNobody, State::kNobody, 0), 0);
}

OrdinaryUser::~OrdinaryUser()
{
    if (!mState->folder.empty()) {
        // Each folder becomes accessible before the iterator enters it in the next step.
        for (const auto& entry : fs::recursive_directory_iterator(mState->folder))
            fs::permissions(entry, fs::perms::owner_all, fs::perm_options::add);
    }
    if (!mState->wasRoot) return;
    EXPECT_EQ(setresuid(0, 0, 0), 0);
    // The leak checker needs this to read the memory of the process. Changing the user has turned it off.
    prctl(PR_SET_DUMPABLE, 1);
}
