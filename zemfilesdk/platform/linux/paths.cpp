#include "zemfilesdk/platform/paths_p.h"

#include <filesystem>
#include <system_error>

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

std::string GetAbsolutePath(const std::string& name)
{
    std::error_code ignored;
    return std::filesystem::absolute(ToPath(name), ignored).string();
}

std::string GetRealPath(const std::string& name)
{
    std::error_code error;
    const std::string path = std::filesystem::weakly_canonical(GetAbsolutePath(name), error).string();
    return error ? std::string() : path;
}

}  // namespace zemsdk_vq_infra::platform
