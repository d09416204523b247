// The functions for files that are the same on all operating systems.

#include "zemfilesdk/platform/files.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <random>

#include "zemfilesdk/platform/files_p.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr int kAttempts = 100;

/// Reads the rest of the file in blocks, and calls `take` with each block. Stops and returns false if `take`
/// returns false.
template <class Take>
bool ReadBlocks(FILE* file, Take take)
{
    // Keep this buffer small. With musl, the C library of Alpine Linux, the stack of a thread has only 128 KB
    // by default.
    char block[16384];
    uint64_t left = 0;
    if (!CountBytesToRead(file, left)) return false;
    while (left > 0) {
        const size_t count = std::fread(block, 1, std::min<uint64_t>(sizeof block, left), file);
        if (count == 0) break;
        if (!take(std::string_view(block, count))) return false;
        left -= count;
    }
    return std::ferror(file) == 0;
}

std::string TemporaryPrefix(const std::string& folder, const std::string& prefix)
{
    std::string path = NativePath(folder);
    if (path.empty() || !IsFolder(path)) {
        path = GetTemporaryFolder();
    } else if (path.back() != '/') {
        path += '/';
    }
    // Use only the last component of the prefix, so that it can't lead to another folder.
    const std::string name = NativePath(prefix);
    return path + name.substr(name.rfind('/') + 1);
}

char Lower(char letter)
{
    return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
}

}  // namespace

bool Fail(int reason)
{
    errno = reason;
    return false;
}

std::string GetUniqueSuffix()
{
    constexpr size_t kLength = 10;
    static constexpr char kLetters[] = "0123456789abcdefghijklmnopqrstuvwxyz";
    std::random_device device;
    std::string suffix;
    for (size_t i = 0; i < kLength; ++i) suffix += kLetters[device() % (sizeof kLetters - 1)];
    return suffix;
}

std::string NativePath(const std::string& name)
{
    std::string path = name;
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

std::string NativePath(const char* name)
{
    return name != nullptr ? NativePath(std::string(name)) : std::string();
}

bool IsFolder(const std::string& name)
{
    FileStatus status;
    return GetStatus(name, status) && status.isFolder;
}

bool MatchesPattern(const std::string& name, const std::string& pattern)
{
    if (pattern == "*.*") return true;
    size_t n = 0, p = 0;
    size_t star = std::string::npos, retry = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            retry = n;
        } else if (p < pattern.size() && (pattern[p] == '?' || Lower(pattern[p]) == Lower(name[n]))) {
            ++p;
            ++n;
        } else if (star != std::string::npos) {
            p = star + 1;
            n = ++retry;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == std::string::npos;
}

bool IsSelfOrParent(std::string_view entry)
{
    return entry == "." || entry == "..";
}

std::string WithoutLastSeparators(std::string nativeName)
{
    nativeName.erase(nativeName.find_last_not_of('/') + 1);
    return nativeName;
}

bool HasHiddenName(const std::string& nativeName)
{
    const std::string path = WithoutLastSeparators(nativeName);
    const std::string_view entry = std::string_view(path).substr(path.rfind('/') + 1);
    return !entry.empty() && entry[0] == '.' && !IsSelfOrParent(entry);
}

void SortEntries(std::vector<FolderEntry>& entries)
{
    std::sort(entries.begin(), entries.end(), [](const FolderEntry& one, const FolderEntry& other) {
        const bool oneFirst = IsSelfOrParent(one.name);
        const bool otherFirst = IsSelfOrParent(other.name);
        return oneFirst != otherFirst ? oneFirst : one.name < other.name;
    });
}

bool MakeFolders(const std::string& name)
{
    const std::string path = NativePath(name);
    // Start at the last folder that exists. The first components needn't be folders: a path can start with a
    // drive or a server.
    size_t end = path.size();
    while (end != std::string::npos && end > 0 && !IsFolder(path.substr(0, end))) {
        end = path.rfind('/', end - 1);
    }
    while ((end = path.find('/', end + 1)) != std::string::npos) MakeFolder(path.substr(0, end));
    return MakeFolder(path) || IsFolder(path);
}

std::string GetTemporaryName(const std::string& folder, const std::string& prefix)
{
    const std::string start = TemporaryPrefix(folder, prefix);
    std::string name;
    do {
        name = start + GetUniqueSuffix();
    } while (GetEntryType(name) != EntryType::Missing);
    return name;
}

std::string MakeTemporaryFile(const std::string& folder, const std::string& prefix)
{
    const std::string start = TemporaryPrefix(folder, prefix);
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        std::string name = start + GetUniqueSuffix();
        if (MakePrivateFile(name)) return name;
        if (errno != EEXIST) break;
    }
    return {};
}

std::string MakeTemporaryFolder(const std::string& folder, const std::string& prefix)
{
    const std::string start = TemporaryPrefix(folder, prefix);
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        std::string name = start + GetUniqueSuffix();
        // Reserve memory for the final `/` before creating the folder. Otherwise, appending the `/` could
        // throw an exception, and nobody would delete the new folder.
        name.reserve(name.size() + 1);
        if (MakePrivateFolder(name)) {
            name += '/';
            return name;
        }
        if (errno != EEXIST) break;
    }
    return {};
}

bool HasContent(const std::string& name)
{
    FileStatus status;
    // Pipes and devices have a size of 0.
    return GetStatus(name, status) && !status.isFolder && status.size > 0;
}

bool ReadFile(const std::string& name, std::string& content)
{
    content.clear();
    const std::unique_ptr<FILE, FileCloser> file(OpenFile(name, "rb"));
    const auto take = [&content](std::string_view block) {
        content.append(block);
        return true;
    };
    return file != nullptr && ReadBlocks(file.get(), take);
}

bool HaveSameContent(const std::string& first, const std::string& second)
{
    FileStatus one, other;
    if (!IsRegularFile(first) || !IsRegularFile(second) || !GetStatus(first, one) ||
        !GetStatus(second, other) || one.size != other.size) {
        return false;
    }
    const std::unique_ptr<FILE, FileCloser> file(OpenFile(first, "rb"));
    const std::unique_ptr<FILE, FileCloser> model(OpenFile(second, "rb"));
    std::string expected;
    const auto compare = [&](std::string_view block) {
        expected.resize(block.size());
        return std::fread(expected.data(), 1, expected.size(), model.get()) == block.size() &&
               expected == block;
    };
    return file != nullptr && model != nullptr && ReadBlocks(file.get(), compare);
}

bool CopyBytes(FILE* from, int to)
{
    const auto write = [to](std::string_view block) { return WriteAll(to, block); };
    return ReadBlocks(from, write) && Sync(to);
}

}  // namespace zemsdk_vq_infra::platform
