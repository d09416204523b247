#include "zemfilesdk/base/config_file.h"

#include <cerrno>
#include <string>

#include "zemfilesdk/base/application.h"
#include "zemfilesdk/base/computer.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/set.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kBackupName[] = "backupfile.txt";

struct Line {
    enum Kind { kNothing, kHeader, kEntry };

    Kind kind = kNothing;
    std::string_view name;  ///< The name of the section or the key.
    std::string_view value;
};

std::string_view View(const char* text)
{
    return text ? text : "";
}

bool IsBlank(char letter)
{
    return static_cast<unsigned char>(letter) <= ' ';
}

std::string_view Trim(std::string_view text)
{
    while (!text.empty() && IsBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
    return text;
}

bool BeginsWith(std::string_view text, std::string_view beginning)
{
    if (text.size() < beginning.size()) return false;
    for (size_t i = 0; i < beginning.size(); ++i) {
        if (KToLower(text[i]) != KToLower(beginning[i])) return false;
    }
    return true;
}

bool IsSame(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && BeginsWith(a, b);
}

std::string_view FirstLine(const char* text)
{
    const std::string_view whole = View(text);
    return whole.substr(0, whole.find_first_of("\r\n"));
}

/// Removes the first line from `text`, and stores it in `line` without its line break. Returns false if
/// `text` is empty.
bool TakeLine(std::string_view& text, std::string_view& line)
{
    if (text.empty()) return false;
    line = text.substr(0, text.find('\n'));
    const bool hasEnd = line.size() < text.size();
    text.remove_prefix(line.size() + hasEnd);
    if (hasEnd && !line.empty() && line.back() == '\r') line.remove_suffix(1);
    return true;
}

Line ParseLine(std::string_view text)
{
    text = Trim(text.substr(0, text.find(';')));
    if (!text.empty() && text.front() == '[') {
        const size_t end = text.find(']');
        if (end != std::string_view::npos) return {Line::kHeader, text.substr(1, end - 1), {}};
    }
    const size_t sign = text.find('=');
    if (sign == std::string_view::npos) return {};
    std::string_view value = text.substr(sign);
    while (!value.empty() && (value.front() == '=' || IsBlank(value.front()))) value.remove_prefix(1);
    return {Line::kEntry, Trim(text.substr(0, sign)), value};
}

/// Reads a settings file. Returns true and sets `exists` to false if there is no such file. Returns false if
/// the file exists but can't be read.
bool ReadSettings(const KString& path, std::string& content, bool& exists)
{
    // Some editors write a byte order mark at the start of the file. It must be removed, or the first section
    // isn't found.
    static constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    exists = platform::ReadFile(path.Buffer(), content);
    if (BeginsWith(content, kByteOrderMark)) content.erase(0, kByteOrderMark.size());
    platform::FileStatus status;
    return exists || (!platform::GetStatus(path.Buffer(), status) && (errno == ENOENT || errno == ENOTDIR));
}

/// Finds the value of a key in the section `section`. If this section doesn't contain the key, searches
/// sections whose names start with `section`.
bool FindValue(std::string_view content, const char* section, const char* key, std::string_view& value)
{
    const std::string_view wantedSection = View(section), wantedKey = Trim(View(key));
    bool isExact = false, isSimilar = false, isFound = false;
    std::string_view text;
    while (TakeLine(content, text)) {
        const Line line = ParseLine(text);
        if (line.kind == Line::kHeader) {
            isExact = IsSame(line.name, wantedSection);
            isSimilar = BeginsWith(line.name, wantedSection);
        } else if (line.kind == Line::kEntry && (isExact || (isSimilar && !isFound)) &&
                   IsSame(line.name, wantedKey)) {
            value = line.value;
            isFound = true;
            if (isExact) break;
        }
    }
    return isFound;
}

KCharPtrSet* GetSection(size_t reference)
{
    return reinterpret_cast<KCharPtrSet*>(reference);
}

char* GetText(size_t reference)
{
    return reinterpret_cast<char*>(reference);
}

}  // namespace

KConfigFile::KConfigFile(const char* name, const char* directory)
{
    SetPaths(name, directory);
}

KConfigFile::KConfigFile(const char* name, bool virtualFile)
{
    const std::string ownFolder = platform::GetUserConfigFolder();
    const char* directory = KLib_GetConfigDirectory();
    if (!*directory) directory = ownFolder.c_str();
    // If there is no folder for settings, the path stays empty. Nothing can then be read or written.
    if (*directory) SetPaths(name, directory);
    if (virtualFile) {
        mVirtualFile = new KCharPtrSet;
        mIsLoaded = VirtualFileLoad(mVirtualFile);
    }
}

KConfigFile::~KConfigFile()
{
    if (!mVirtualFile) return;
    if (mIsModified) VirtualFileDump(mVirtualFile);
    VirtualFileClear(mVirtualFile);
    delete mVirtualFile;
}

void KConfigFile::SetPaths(const char* name, const char* directory)
{
    KString folder(directory);
    if (!folder.IsEmpty()) folder += "/";
    if (name && *name == '@') {
        char computer[256];
        KLib_GetComputerName(computer, sizeof computer);
        folder = folder + computer + ".";
        ++name;
    }
    mPath = folder + name;
    mBackupPath = folder + kBackupName;
}

/// Replaces the content of the file. If writing fails, the file keeps its old content.
bool KConfigFile::Write(std::string_view content) const
{
    if (mPath.IsEmpty()) return false;
    const std::string ownFolder = platform::GetUserConfigFolder();
    if (ExtractDirectory(mPath) == ownFolder.c_str()) platform::MakeFolders(ownFolder);
    return platform::ReplaceFile(mPath.Buffer(), content, mBackupPath.Buffer());
}

const char* KConfigFile::Get(const char* section, const char* key, const char* defaultValue)
{
    if (mVirtualFile) {
        const char* value = VirtualFileGet(mVirtualFile, section, key);
        return value ? value : defaultValue;
    }
    std::string content;
    bool exists = false;
    ReadSettings(mPath, content, exists);

    std::string_view found;
    const bool isFound = FindValue(content, section, key, found);
    if (!isFound && !defaultValue) return nullptr;
    mValue = isFound ? KString(found.data(), found.size()) : KString(defaultValue);
    return mValue;
}

bool KConfigFile::Set(const char* section, const char* key, const char* value, const char* comment)
{
    const std::string_view sectionName = View(section), keyName = Trim(View(key));
    if (sectionName.find_first_of("];\r\n") != std::string_view::npos ||
        keyName.find_first_of("=;\r\n") != std::string_view::npos || BeginsWith(keyName, "[")) {
        return false;
    }
    if (mVirtualFile) {
        // Don't change the virtual file if the settings file exists but couldn't be read. Otherwise the
        // destructor would replace all of the user's settings with the new value.
        const bool isSet = mIsLoaded && VirtualFileSet(mVirtualFile, sectionName.data(),
                                                       std::string(keyName).c_str(), FirstLine(value));
        mIsModified |= isSet;
        return isSet;
    }

    const std::string header = '[' + std::string(sectionName) + "]\n";
    std::string entry = std::string(keyName) + " = " + std::string(FirstLine(value));
    if (comment) entry += " ; " + std::string(FirstLine(comment));
    entry += '\n';

    std::string content;
    bool exists = false;
    if (!ReadSettings(mPath, content, exists)) return false;
    if (!exists) return Write(header + entry + '\n');

    std::string changed;
    bool isInside = false, isSectionFound = false, isWritten = false;
    std::string_view rest = content, text;
    while (TakeLine(rest, text)) {
        const Line line = ParseLine(text);
        if (line.kind == Line::kHeader) {
            const bool isWanted = IsSame(line.name, sectionName);
            if (isInside && !isWanted && !isWritten) {
                changed += entry;
                isWritten = true;
            }
            isInside = isWanted;
            isSectionFound |= isWanted;
            if (!changed.empty()) changed += '\n';
        } else if (isInside && !isWritten && line.kind == Line::kEntry && IsSame(line.name, keyName)) {
            changed += entry;
            isWritten = true;
            continue;
        }
        if (!text.empty()) changed.append(text) += '\n';
    }
    if (!isSectionFound) {
        if (!changed.empty()) changed += '\n';
        changed += header;
    }
    if (!isWritten) changed += entry;
    return Write(changed);
}

bool KConfigFile::GetOrSet(const char* section, const char* key, const char* value, const char* comment)
{
    if (mVirtualFile) return Get(section, key) || Set(section, key, value, comment);
    // If the file can't be read at the moment, it might still contain a value, which the default mustn't
    // replace.
    std::string content;
    bool exists = false;
    if (!ReadSettings(mPath, content, exists)) return false;
    std::string_view found;
    return FindValue(content, section, key, found) || Set(section, key, value, comment);
}

bool KConfigFile::ClearFile()
{
    if (!mVirtualFile) return Write("");
    VirtualFileClear(mVirtualFile);
    return true;
}

bool KConfigFile::VirtualFileLoad(KCharPtrSet* file) const
{
    std::string content;
    bool exists = false;
    if (!ReadSettings(mPath, content, exists)) return false;
    KCharPtrSet* section = nullptr;
    std::string_view rest = content, text;
    while (TakeLine(rest, text)) {
        const Line line = ParseLine(text);
        const std::string name(line.name);
        if (line.kind == Line::kHeader) {
            section = GetSection(file->Get(name.c_str()));
            if (section) continue;
            section = new KCharPtrSet;
            file->Add(name.c_str(), reinterpret_cast<size_t>(section));
        } else if (line.kind == Line::kEntry && section && !section->Get(name.c_str())) {
            // If a section contains a key twice, use the first value, as `FindValue` does.
            const char* value = ZemStrDup(std::string(line.value).c_str());
            if (!value) return false;
            section->Add(name.c_str(), reinterpret_cast<size_t>(value));
        }
    }
    return true;
}

const char* KConfigFile::VirtualFileGet(const KCharPtrSet* file, const char* section, const char* key) const
{
    const KCharPtrSet* entries = GetSection(file->Get(View(section).data()));
    return entries ? GetText(entries->Get(std::string(Trim(View(key))).c_str())) : nullptr;
}

bool KConfigFile::VirtualFileSet(KCharPtrSet* file, const char* section, const char* key,
                                 std::string_view value)
{
    char* text = ZemStrDup(std::string(value).c_str());
    if (!text) return false;
    KCharPtrSet* entries = GetSection(file->Get(section));
    if (!entries) {
        entries = new KCharPtrSet;
        file->Add(section, reinterpret_cast<size_t>(entries));
    }
    int index = -1;
    if (char* old = GetText(entries->Get(key, &index))) {
        ZemSdkFree(old);
        (*entries)[index] = reinterpret_cast<size_t>(text);
    } else {
        entries->Add(key, reinterpret_cast<size_t>(text));
    }
    return true;
}

bool KConfigFile::VirtualFileDump(const KCharPtrSet* file) const
{
    std::string content;
    for (int i = 0; i < file->GetCount(); ++i) {
        const char* name = nullptr;
        const KCharPtrSet* entries = GetSection(file->GetFromIndex(i, &name));
        if (i > 0) content += '\n';
        content.append("[").append(name).append("]\n");
        for (int j = 0; j < entries->GetCount(); ++j) {
            const char* value = GetText(entries->GetFromIndex(j, &name));
            content.append(name).append(" = ").append(value).append("\n");
        }
    }
    return Write(content);
}

void KConfigFile::VirtualFileClear(KCharPtrSet* file)
{
    for (int i = 0; i < file->GetCount(); ++i) {
        KCharPtrSet* entries = GetSection(file->GetFromIndex(i));
        for (int j = 0; j < entries->GetCount(); ++j) ZemSdkFree(GetText(entries->GetFromIndex(j)));
        delete entries;
    }
    file->Clear();
}

}  // namespace zemsdk_vq_infra
