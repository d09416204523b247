#include "zemfilesdk/platform/paths_p.h"

#include <filesystem>
#include <system_error>

#include <sys/stat.h>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::platform {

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

int64_t GetExactFileTime(const std::string& name)
{
    constexpr int64_t kSecond = 1000000000;
    struct stat status {};
    if (stat(NativePath(name).c_str(), &status) != 0) return 0;
    return status.st_mtim.tv_sec * kSecond + status.st_mtim.tv_nsec;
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
    return name;
}

std::string GetRealPath(const std::string& name)
{
    std::error_code error;
    const std::string path = std::filesystem::weakly_canonical(GetAbsolutePath(name), error).string();
    return error ? std::string() : path;
}

std::string GetValidName(std::string_view name)
{
    return std::string(name);
}

std::string GetNameKey(const std::string& name)
{
    return name;
}

}  // namespace zemsdk_vq_infra::platform
