#include "zemfilesdk/fileio/safe_path.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/system_path_p.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra {

namespace {

/// Removes drives such as `C:` and `volume:` from the first component of a path. In other components, a colon
/// is an ordinary character.
std::string_view WithoutDrive(std::string_view component)
{
    while (component.size() > 1 && component[1] == ':') component.remove_prefix(2);
    return !component.empty() && component.back() == ':' ? std::string_view() : component;
}

}  // namespace

KString KZemMakeSafeName(const char* name)
{
    const std::string_view whole = name ? name : "";
    std::string kept;
    for (size_t begin = 0; begin < whole.size();) {
        const size_t end = std::min(whole.find_first_of("/\\", begin), whole.size());
        std::string_view component = whole.substr(begin, end - begin);
        begin = end + 1;
        if (kept.empty()) component = WithoutDrive(component);
        if (component.empty() || component == "." || component == "..") continue;
        if (!kept.empty()) kept += '/';
        kept += component;
    }
    return platform::GetValidPath(kept).c_str();
}

bool KZemLeadsThroughLink(const char* folder, const char* name)
{
    std::string path = platform::NativePath(folder);
    path.erase(path.find_last_not_of('/') + 1);
    if (platform::GetEntryType(path) == platform::EntryType::Link) return true;
    const std::string levels = platform::NativePath(name) + '/';
    int depth = 0;
    for (size_t begin = 0; begin < levels.size();) {
        const size_t end = levels.find('/', begin);
        const std::string level = levels.substr(begin, end - begin);
        begin = end + 1;
        if (level.empty() || level == ".") continue;
        path += '/' + level;
        depth += level == ".." ? -1 : 1;
        const platform::EntryType type = platform::GetEntryType(path);
        if (level != ".." && depth > 0 && type == platform::EntryType::Link) return true;
        // If this part of the path doesn't exist, the rest doesn't exist either and can't contain a link.
        if (type == platform::EntryType::Missing) return false;
    }
    return false;
}

std::string KZemGetMediaRoot(const KString& folder)
{
    std::string path = platform::NativePath(folder.Buffer());
    path.erase(path.find_last_not_of('/') + 1);
    for (size_t end = path.size(); end != 0 && end != path.npos; end = path.rfind('/', end - 1)) {
        const std::string level = path.substr(0, end);
        if (TestFileExtension(level.c_str(), kZemMediaExtension + 1))
            return level.substr(0, level.rfind('/') + 1);
    }
    return path;
}

bool KZemMakeSafePath(const char* folder, const char* name, KString& path, KString* relativeName)
{
    const KString kept = KZemMakeSafeName(name);
    if (kept.IsEmpty()) return false;
    const std::string levels = std::string(kept.Buffer()) + '/';
    for (size_t end = levels.find('/'); end != levels.npos; end = levels.find('/', end + 1)) {
        const KString level = MakeFullPathNoClean(folder, levels.substr(0, end).c_str());
        const platform::EntryType type = platform::GetEntryType(level.Buffer());
        if (type == platform::EntryType::Link) return false;
        // If this part of the path doesn't exist, the rest doesn't exist either and can't contain a link.
        if (type == platform::EntryType::Missing) break;
    }
    path = KFromSystemPath(MakeFullPathNoClean(folder, kept).Buffer());
    if (relativeName) *relativeName = kept;
    return true;
}

}  // namespace zemsdk_vq_infra
