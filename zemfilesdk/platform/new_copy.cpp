#include "zemfilesdk/platform/new_copy.h"

#include <cerrno>
#include <cstdio>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/replacement.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// Not every file system knows how to rename without replacing, or links.
bool GiveFreeName(const std::string& file, const std::string& name)
{
    if (renameat2(AT_FDCWD, file.c_str(), AT_FDCWD, name.c_str(), RENAME_NOREPLACE) == 0) return true;
    if (errno == EEXIST) return false;
    if (link(file.c_str(), name.c_str()) == 0) return true;
    if (errno == EEXIST) return false;

    const int claim = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (claim < 0) return false;
    close(claim);
    if (std::rename(file.c_str(), name.c_str()) == 0) return true;
    const int reason = errno;
    unlink(name.c_str());
    errno = reason;
    return false;
}

}  // namespace

bool CopyToNewFile(const std::string& from, const std::string& to)
{
    const std::string name = NativePath(to);
    struct stat status {};
    if (lstat(name.c_str(), &status) == 0) {
        errno = EEXIST;
        return false;
    }
    // What is left of it under its first name goes with it.
    FileReplacement copy(name);
    return copy.Begin() && CopyContent(from, copy.GetNameToWrite()) &&
           GiveFreeName(copy.GetNameToWrite(), name);
}

}  // namespace zemsdk_vq_infra::platform
