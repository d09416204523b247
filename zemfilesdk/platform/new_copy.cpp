#include "zemfilesdk/platform/new_copy.h"

#include <cerrno>

#include <sys/stat.h>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/replacement.h"

namespace zemsdk_vq_infra::platform {

namespace {

bool IsTaken(const std::string& name)
{
    struct stat status {};
    return lstat(NativePath(name).c_str(), &status) == 0;
}

}  // namespace

bool CopyToNewFile(const std::string& from, const std::string& to)
{
    if (!IsTaken(to)) {
        FileReplacement copy(to);
        if (copy.Begin() && CopyContent(from, copy.GetNameToWrite()) && copy.CommitNew()) return true;
        const int reason = errno;
        // Somebody may have taken it meanwhile, whatever that has led to here.
        if (!IsTaken(to)) {
            errno = reason;
            return false;
        }
    }
    errno = EEXIST;
    return false;
}

}  // namespace zemsdk_vq_infra::platform
