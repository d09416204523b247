// Deletes and merges folders.

#include <filesystem>
#include <system_error>
#include <vector>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths_p.h"

namespace zemsdk_vq_infra::platform {

namespace fs = std::filesystem;

namespace {

/// Merges the folder `from` into `to`, like `MoveSubfolders`. If `withFiles` is true, also moves the files of
/// `from`.
void MoveContent(const fs::path& from, const fs::path& to, bool withFiles)
{
    std::error_code ignored;
    std::vector<fs::path> names;
    if (GetEntryType(from) == EntryType::Folder) {
        for (fs::directory_iterator entry(from, ignored), end; entry != end; entry.increment(ignored))
            names.push_back(entry->path().filename());
    }
    for (const fs::path& name : names) {
        const bool isFolder = GetEntryType(from / name) == EntryType::Folder;
        const EntryType existing = GetEntryType(to / name);
        if (isFolder && existing == EntryType::Folder) {
            MoveContent(from / name, to / name, true);
        } else if ((isFolder || withFiles) && existing == EntryType::Missing) {
            fs::rename(from / name, to / name, ignored);
        } else if (!isFolder) {
            DeleteEntry(from / name);
        }
    }
    DeleteEntry(from);
}

}  // namespace

bool DeleteEmptyFolder(const std::string& name)
{
    const fs::path path = ToPath(name);
    return GetEntryType(path) == EntryType::Folder && DeleteEntry(path);
}

void MoveSubfolders(const std::string& from, const std::string& to)
{
    MoveContent(ToPath(from), ToPath(to), false);
}

}  // namespace zemsdk_vq_infra::platform
