#include "zemfilesdk/base/path.h"

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra {

namespace {

enum class PathKind {
    Relative,
    Slash,   ///< Starts with exactly one '/', such as "/x".
    Drive,   ///< Starts with a drive, such as "C:\x".
    Double,  ///< Starts with two equal separators, such as "\\server\share\x".
};

constexpr char kSeparators[] = "/\\";
constexpr size_t kNone = std::string_view::npos;

template <class Char>
bool IsSeparator(Char c)
{
    return c == '/' || c == '\\';
}

std::string_view View(const char* text)
{
    return text ? std::string_view(text) : std::string_view();
}

KString ToString(std::string_view text)
{
    return KString(text.data(), text.size());
}

/// Returns the length of the first component, including the separators before it.
template <class Char>
size_t FirstComponentEnd(std::basic_string_view<Char> path)
{
    const auto begin = std::find_if_not(path.begin(), path.end(), IsSeparator<Char>);
    return size_t(std::find_if(begin, path.end(), IsSeparator<Char>) - path.begin());
}

/// Returns the length of the drive at the start of a path, including the colon, or 0 if there is none.
template <class Char>
size_t DriveSize(std::basic_string_view<Char> path)
{
    const size_t end = FirstComponentEnd(path);
    if (end > 0 && path[end - 1] == ':') return end;
    return path.size() > 1 && path[1] == ':' ? 2 : 0;
}

template <class Char>
PathKind GetKind(std::basic_string_view<Char> path, bool slashesCount = true)
{
    if (path.empty()) return PathKind::Relative;
    const bool isDouble = path.size() > 1 && IsSeparator(path[0]) && path[0] == path[1];
    if (path[0] == '/' && !isDouble) return PathKind::Slash;
    if (DriveSize(path) > 0) return PathKind::Drive;
    return isDouble && (slashesCount || path[0] == '\\') ? PathKind::Double : PathKind::Relative;
}

template <class Char>
std::vector<std::basic_string_view<Char>> Split(std::basic_string_view<Char> path)
{
    std::vector<std::basic_string_view<Char>> components;
    for (auto begin = path.begin(); begin != path.end();) {
        const auto end = std::find_if(begin, path.end(), IsSeparator<Char>);
        if (end != begin)
            components.push_back(path.substr(size_t(begin - path.begin()), size_t(end - begin)));
        begin = end == path.end() ? end : end + 1;
    }
    return components;
}

template <class Char>
std::basic_string<Char> Clean(std::basic_string_view<Char> path, bool slashesCount)
{
    using View = std::basic_string_view<Char>;
    const Char point[] = {'.', '.'};
    const PathKind kind = GetKind(path, slashesCount);
    const Char separator = kind == PathKind::Slash ? '/' : '\\';

    std::vector<View> components = Split(path);
    std::basic_string<Char> result;
    if (kind == PathKind::Drive) {
        result = components.front();
        components.erase(components.begin());
    }
    // `C:x` can be a file in the current folder of the drive, so it must not end with a separator.
    const bool isInDriveFolder = kind == PathKind::Drive && DriveSize(View(result)) < result.size();
    if (kind == PathKind::Double) result += separator;
    if (kind != PathKind::Relative) result += separator;

    std::vector<View> kept;
    size_t climbs = 0;  // Number of unresolved ".." at the start of `kept`.
    for (const View component : components) {
        if (component == View(point, 1)) continue;
        if (component != View(point, 2)) {
            kept.push_back(component);
        } else if (kept.size() > climbs) {
            kept.pop_back();
        } else if (kind != PathKind::Slash) {
            kept.push_back(component);
            ++climbs;
        }
    }
    if (kind != PathKind::Relative && climbs > 0) return {};
    if (isInDriveFolder && kept.empty()) result.pop_back();
    // Add "." before a name such as "7:30.png". Otherwise, "7:" would be mistaken for a drive.
    if (kind == PathKind::Relative && !kept.empty() && DriveSize(kept.front()) > 0)
        kept.insert(kept.begin(), View(point, 1));
    for (size_t i = 0; i < kept.size(); ++i) {
        if (i > 0) result += separator;
        result += kept[i];
    }
    return result;
}

template <class Char>
void CleanWide(Char* out, const Char* in)
{
    const std::basic_string<Char> cleaned = Clean(std::basic_string_view<Char>(in), false);
    std::copy_n(cleaned.c_str(), cleaned.size() + 1, out);
}

/// Returns the position of the separator between the folder and the file name, or `kNone`.
size_t FindDirectoryEnd(std::string_view path)
{
    if (GetKind(path) != PathKind::Relative) return path.find_last_of(kSeparators);
    const size_t slash = path.rfind('/');
    return slash != kNone ? slash : path.rfind('\\');
}

/// Returns the position of the dot before the extension, or `kNone`.
size_t FindExtension(std::string_view path)
{
    const size_t point = path.rfind('.');
    const size_t separator = path.find_last_of(kSeparators);
    return point != kNone && (separator == kNone || separator < point) ? point : kNone;
}

/// Appends a name to a folder like `MakeFullPathNoClean`, but never adds a drive: the name `\x` becomes `/x`.
std::string Join(std::string_view folder, std::string_view name)
{
    if (GetKind(name) != PathKind::Relative) return std::string(name);
    if (!name.empty() && name[0] == '\\') return std::string("/").append(name.substr(1));
    std::string joined(folder);
    if (!joined.empty() && !IsSeparator(joined.back())) joined += '/';
    return joined.append(name);
}

/// Returns the normalized absolute path. If `path` ends with a separator, so does the result. If `path` is
/// empty, returns the current folder with a separator at its end.
std::string FullPathKeepingEnd(std::string_view path)
{
    std::string full = KCleanPath(Join(platform::GetCurrentFolder(), path).c_str()).Buffer();
    if (path.empty() || IsSeparator(path.back())) {
        const bool isSlash = GetKind(std::string_view(full)) == PathKind::Slash;
        if (!full.empty() && !IsSeparator(full.back())) full += isSlash ? '/' : '\\';
    }
    return full;
}

}  // namespace

KString KCleanPath(const char* path)
{
    return ToString(Clean(View(path), true));
}

void KCleanPathW(char16_t* out, const char16_t* in)
{
    CleanWide(out, in ? in : u"");
}

void KCleanPathW(wchar_t* out, const wchar_t* in)
{
    CleanWide(out, in ? in : L"");
}

KString ExtractDirectory(const char* path)
{
    const std::string_view text = View(path);
    const size_t end = FindDirectoryEnd(text);
    if (end == 0 && text[0] == '/') return KString("/");
    return ToString(text.substr(0, end));
}

KString ExtractDirectoryFromFilePath(const char* path)
{
    return ExtractDirectory(path);
}

KString ExtractFileName(const char* path, bool withExtension)
{
    std::string_view name = View(path);
    if (const size_t separator = name.find_last_of(kSeparators); separator != kNone)
        name.remove_prefix(separator + 1);
    return ToString(withExtension ? name : name.substr(0, name.rfind('.')));
}

KString ExtractFileExtension(const char* path)
{
    const std::string_view text = View(path);
    const size_t point = FindExtension(text);
    return point == kNone ? KString() : ToString(text.substr(point + 1));
}

KString ChangeFileExtension(const char* path, const char* extension)
{
    const std::string_view text = View(path);
    return ToString(std::string(text.substr(0, FindExtension(text))).append(View(extension)));
}

KString ExtractDrive(const char* path)
{
    std::string_view text = View(path);
    switch (GetKind(text)) {
        case PathKind::Drive:
            text = text.substr(0, DriveSize(text));
            break;
        case PathKind::Double: {
            const size_t third = text.find_first_of(kSeparators, 2);
            if (third == kNone) return KString();
            text = text.substr(0, text.find_first_of(kSeparators, third + 1));
            break;
        }
        default:
            return KString();
    }
    return ToString(text).Upper();
}

KString ExtractParentDirectory(const char* path, int level)
{
    if (level == -1) return ExtractDirectory(path);
    const std::string_view text = View(path);
    if (level < 0) return ToString(text.substr(0, text.find_first_of(kSeparators)));

    size_t begin = 0;
    if (text.substr(0, 2) == "\\\\") {
        // The server and its share count as a single component.
        const size_t server = text.find('\\', 2);
        const size_t share = server == kNone ? kNone : text.find('\\', server + 1);
        if (share == kNone) return KString();
        begin = share + 1;
        --level;
    }
    for (; level >= 0; --level) {
        const size_t separator = text.find_first_of(kSeparators, begin);
        if (separator == kNone) return KString();
        begin = separator + 1;
    }
    const size_t end = text.find_first_of(kSeparators, begin);
    return ToString(text.substr(begin, end == kNone ? kNone : end - begin));
}

bool GetIsRelativePath(const char* path)
{
    return path && GetKind(View(path)) == PathKind::Relative;
}

bool GetIsRelativePathFunc(const char* path)
{
    return GetIsRelativePath(path);
}

KString KFullPath(const char* path)
{
    const std::string name = platform::AddDrive(std::string(View(path)));
    if (!GetIsRelativePath(name.c_str())) return KCleanPath(name.c_str());
    std::string full = platform::GetCurrentFolder();
    if (!full.empty() && !IsSeparator(full.back())) full += '/';
    return KCleanPath(full.append(name).c_str());
}

KString MakeFullPathNoClean(const char* directory, const char* name)
{
    const std::string joined = Join(View(directory), View(name));
    // A name that starts with a single `\` is relative to the root folder of the current drive.
    return ToString(name && *name == '\\' ? platform::AddDrive(joined) : joined);
}

KString MakeFullPath(const char* directory, const char* name)
{
    return KCleanPath(MakeFullPathNoClean(directory, name));
}

KString& KAppendPathSeparator(KString& path)
{
    if (!path.IsEmpty() && !IsSeparator(path.Buffer()[path.GetLen() - 1])) path += '/';
    return path;
}

KString GetRelativePath(const char* from, const char* to)
{
    const std::string fullFrom = FullPathKeepingEnd(View(from));
    const std::string fullTo = FullPathKeepingEnd(View(to));
    const KString drive = ExtractDrive(fullTo.c_str());
    const PathKind kind = GetKind(std::string_view(fullTo));
    if (kind != GetKind(std::string_view(fullFrom)) || ExtractDrive(fullFrom.c_str()) != drive)
        return ToString(fullTo);

    const auto splitDirectory = [&drive](std::string_view path) {
        path = path.substr(0, path.find_last_of(kSeparators) + 1);
        return Split(path.substr(std::min(drive.GetLen(), path.size())));
    };
    const auto areEqual = [kind](std::string_view a, std::string_view b) {
        if (a == b || kind == PathKind::Slash) return a == b;
        const std::string first(a), second(b);
        return KCompareNoCase(first.c_str(), second.c_str()) == 0 ||
               platform::GetNameKey(first) == platform::GetNameKey(second);
    };
    const auto fromFolders = splitDirectory(fullFrom);
    const auto toFolders = splitDirectory(fullTo);
    const auto [fromRest, toRest] =
        std::mismatch(fromFolders.begin(), fromFolders.end(), toFolders.begin(), toFolders.end(), areEqual);

    std::string relative;
    for (auto i = fromRest; i != fromFolders.end(); ++i) relative += "../";
    for (auto i = toRest; i != toFolders.end(); ++i) relative.append(*i) += '/';
    const size_t separator = fullTo.find_last_of(kSeparators);
    relative.append(fullTo, separator == kNone ? drive.GetLen() : separator + 1);
    // A file can be called "7:30.png". Add "./", so that "7:" isn't mistaken for a drive.
    return ToString(GetKind(std::string_view(relative)) == PathKind::Drive ? "./" + relative : relative);
}

KString GetRelativeFilePath(const char* reference, const char* file)
{
    return KCleanPath(GetRelativePath(reference, file));
}

bool KTranslateSubPath(KString* out, const char* path, const char* oldReference, const char* newReference)
{
    const std::string_view text = View(path);
    const std::string_view before = View(oldReference);
    const std::string_view after = View(newReference);
    if (!out || text.empty() || before.empty() || after.empty()) return false;

    const auto shared = std::mismatch(text.begin(), text.end(), before.begin(), before.end()).first;
    const size_t folder = text.rfind('/', size_t(shared - text.begin()));
    const size_t newFolder = after.rfind('/');
    if (newFolder == kNone || newFolder + 1 == after.size()) {
        *out = ToString(text);
        return false;
    }
    *out = ToString(std::string(after.substr(0, newFolder + 1)).append(text.substr(folder + 1)));
    return true;
}

void GetNameAndIndex(const char* text, KString& name, int& index)
{
    const std::string whole(View(text));
    const size_t bracket = whole.rfind('(');
    if (bracket == kNone || whole.back() != ')') {
        name = ToString(whole);
        index = 0;
        return;
    }
    const int64_t value = ParseInt64(whole.c_str() + bracket + 1);
    index = int(std::clamp<int64_t>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
    name = ToString(std::string_view(whole).substr(0, bracket));
}

bool TestFileExtension(const char* path, const char* extension)
{
    return KCompareNoCase(ExtractFileExtension(path), extension) == 0;
}

bool TestQDFileExtension(const char* path)
{
    return TestFileExtension(path, "zem");
}

bool KPathUtilities::ConvertFromHFSToPOSIX(const char*, KString&)
{
    return false;
}

bool KPathUtilities::ConvertFromHFSToWindows(const char*, KString&)
{
    return false;
}

bool KPathUtilities::ConvertFromPOSIXToHFS(const char*, KString&)
{
    return false;
}

bool KPathUtilities::ConvertFromPOSIXToWindows(const char*, KString&)
{
    return false;
}

bool KPathUtilities::ConvertFromWindowsToHFS(const char*, KString&)
{
    return false;
}

bool KPathUtilities::ConvertFromWindowsToPOSIX(const char*, KString&)
{
    return false;
}

}  // namespace zemsdk_vq_infra
