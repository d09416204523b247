#include "zemfilesdk/platform/paths_p.h"

#include <ctime>
#include <filesystem>
#include <system_error>

#include <sys/stat.h>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr int64_t kSecond = 1000000000;

int64_t ToNanoseconds(const timespec& time)
{
    return time.tv_sec * kSecond + time.tv_nsec;
}

/// Whether a folder whose timestamp is `changed` would get a different timestamp if it changed now.
bool WillChangeTimestamp(int64_t changed)
{
    // Some file systems store times in steps of 2 seconds. Assume this for timestamps that are multiples of
    // 10 ms.
    constexpr int64_t kHundredth = kSecond / 100;
    constexpr int64_t kCoarsest = 2 * kSecond;
    // Use the clock from which Linux gets the times of files. It advances in steps of a few milliseconds.
    timespec now{};
    if (clock_gettime(CLOCK_REALTIME_COARSE, &now) != 0) return false;
    return changed + (changed % kHundredth == 0 ? kCoarsest : 0) < ToNanoseconds(now);
}

}  // namespace

std::filesystem::path ToPath(const std::string& name)
{
    return NativePath(name);
}

EntryType GetEntryType(const std::filesystem::path& path)
{
    std::error_code ignored;
    switch (std::filesystem::symlink_status(path, ignored).type()) {
        case std::filesystem::file_type::none:
        case std::filesystem::file_type::not_found:
            return EntryType::Missing;
        case std::filesystem::file_type::regular:
            return EntryType::File;
        case std::filesystem::file_type::directory:
            return EntryType::Folder;
        case std::filesystem::file_type::symlink:
            return EntryType::Link;
        case std::filesystem::file_type::fifo:
            return EntryType::Pipe;
        default:
            return EntryType::Device;
    }
}

bool DeleteEntry(const std::filesystem::path& path)
{
    std::error_code ignored;
    return std::filesystem::remove(path, ignored);
}

int64_t GetExactFileTime(const std::string& name)
{
    struct stat status {};
    return stat(NativePath(name).c_str(), &status) == 0 ? ToNanoseconds(status.st_mtim) : 0;
}

bool GetFolderTimes(const std::string& name, FolderTimes& times)
{
    struct stat status {};
    if (stat(name.c_str(), &status) != 0) return false;
    times = {ToNanoseconds(status.st_mtim), ToNanoseconds(status.st_ctim)};
    return WillChangeTimestamp(times.first) && WillChangeTimestamp(times.second);
}

bool IsAbsolutePath(const std::string& name)
{
    return !name.empty() && (name[0] == '/' || name[0] == '\\');
}

std::string GetAbsolutePath(const std::string& name)
{
    std::error_code ignored;
    return std::filesystem::absolute(ToPath(name), ignored).string();
}

std::string AddDrive(const std::string& name)
{
    const bool isFileName = name.size() > 2 && name[1] == ':' && name.find_first_of("/\\") == name.npos;
    return isFileName ? GetAbsolutePath(name) : name;
}

std::string GetRealPath(const std::string& name)
{
    std::error_code error;
    const std::string path = std::filesystem::weakly_canonical(GetAbsolutePath(name), error).string();
    return error ? std::string() : path;
}

std::string GetValidPath(const std::string& relativePath)
{
    return relativePath;
}

std::string GetNameKey(const std::string& name)
{
    return name;
}

}  // namespace zemsdk_vq_infra::platform
