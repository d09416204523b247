#include "zemfilesdk/fileio/safe_path.h"

#include <filesystem>
#include <string>
#include <string_view>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra {

namespace {

/// A drive counts only at the start of a name: elsewhere ':' is an ordinary character.
std::string_view WithoutDrive(std::string_view component)
{
    while (component.size() > 1 && component[1] == ':') component.remove_prefix(2);
    return !component.empty() && component.back() == ':' ? std::string_view() : component;
}

std::filesystem::file_status GetOwnStatus(const char* path)
{
    std::error_code ignored;
    return std::filesystem::symlink_status(platform::NativePath(path), ignored);
}

}  // namespace

bool KZemMakeSafePath(const char* folder, const char* name, KString& path, KString* relativeName)
{
    const std::string_view whole = name ? name : "";
    std::string kept;
    bool exists = true;
    for (size_t begin = 0; begin < whole.size();) {
        const size_t end = std::min(whole.find_first_of("/\\", begin), whole.size());
        std::string_view component = whole.substr(begin, end - begin);
        begin = end + 1;
        if (kept.empty()) component = WithoutDrive(component);
        if (component.empty() || component == "." || component == "..") continue;
        if (!kept.empty()) kept += '/';
        kept += component;
        // No link lies below what isn't there.
        if (!exists) continue;
        const auto status = GetOwnStatus(MakeFullPathNoClean(folder, kept.c_str()));
        if (std::filesystem::is_symlink(status)) return false;
        exists = std::filesystem::exists(status);
    }
    if (kept.empty()) return false;
    path = MakeFullPathNoClean(folder, kept.c_str());
    if (relativeName) *relativeName = kept.c_str();
    return true;
}

}  // namespace zemsdk_vq_infra
