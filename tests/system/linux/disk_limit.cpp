/*
 * Lowers the file size limit of the process and ignores SIGXFSZ, so that larger writes fail with
 * an error. `FullFile` uses `/dev/full` instead.
 */
#include "tests/system/disk_limit.h"

#include <csignal>
#include <filesystem>

#include <sys/resource.h>

struct DiskLimit::State {
    rlimit limit;
    void (*handler)(int);
};

DiskLimit::DiskLimit(size_t size) : mState(std::make_unique<State>())
{
    // Without this line, a write beyond the limit would end the process.
    mState->handler = std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &mState->limit);
    // Only the soft limit changes, because an ordinary user couldn't raise the hard limit again.
    const rlimit limit = {size, mState->limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
}

DiskLimit::~DiskLimit()
{
    setrlimit(RLIMIT_FSIZE, &mState->limit);
    std::signal(SIGXFSZ, mState->handler);
}

FullFile::FullFile(const std::string& name) : mName(name.empty() ? "/dev/full" : name)
{
    if (!name.empty()) std::filesystem::create_symlink("/dev/full", name);
}

FullFile::~FullFile()
{
    std::error_code ignored;
    // Without a name, `mName` is the device itself, which must not be removed.
    if (std::filesystem::is_symlink(mName, ignored)) std::filesystem::remove(mName, ignored);
}
