#pragma once

#include <string_view>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KCharPtrSet;

/// A settings file: sections that begin with a line "[section]" and hold lines "key = value". A ';' begins a
/// comment.
///
/// An object works either on the file itself, which every Get reads and every Set replaces as a whole, so
/// that several objects and programs can use it in turn; or on a copy in memory, the virtual file, which is
/// read once and written back by the destructor when something was set, without the comments.
///
/// Sections and keys match without regard to case. A value is read without the blanks around it and the
/// equals signs in front of it, and up to the first ';'.
class ZEMSDK_API KConfigFile {
public:
    /// A name that begins with '@' is this computer's own: "@Application.txt" is the file
    /// "COMPUTER.Application.txt". An empty directory is the current folder.
    KConfigFile(const char* name, const char* directory);

    /// The file is in the folder that `KLib_SetConfigDirectory` set, or else in the user's own configuration
    /// folder, which is made when something is written there.
    KConfigFile(const char* name, bool virtualFile);

    ~KConfigFile();
    KConfigFile(const KConfigFile&) = delete;
    KConfigFile& operator=(const KConfigFile&) = delete;

    /// The value, or the default when there is none. The text stays valid until the next Get; that of a
    /// virtual file until the value is set again.
    ///
    /// In a file, a section whose name only begins with `section` is looked at too; one that has exactly that
    /// name comes first. A virtual file wants the exact name.
    const char* Get(const char* section, const char* key, const char* defaultValue = nullptr);

    /// Replaces the line of the key, or adds it to its section; all else in the file stays. A value and a
    /// comment end at their first line break.
    ///
    /// False when nothing was stored, and the file is then as it was: it couldn't be read or written, or the
    /// names couldn't be read back, because they hold a line break, a ';', a key's '=' or a section's ']'.
    bool Set(const char* section, const char* key, const char* value, const char* comment = nullptr);

    /// True when the key has a value already; else what Set answers. False, with nothing written, when the
    /// file can't be read.
    bool GetOrSet(const char* section, const char* key, const char* value, const char* comment = nullptr);

    /// Removes everything. A virtual file that nothing else changed isn't written back for this.
    bool ClearFile();

private:
    void SetPaths(const char* name, const char* directory);
    bool Write(std::string_view content) const;

    /// False when there is a file that can't be read.
    bool VirtualFileLoad(KCharPtrSet* file) const;
    const char* VirtualFileGet(const KCharPtrSet* file, const char* section, const char* key) const;
    bool VirtualFileSet(KCharPtrSet* file, const char* section, const char* key, std::string_view value);
    bool VirtualFileDump(const KCharPtrSet* file) const;
    void VirtualFileClear(KCharPtrSet* file);

    KString mPath;
    KString mBackupPath;
    KString mValue;
    KCharPtrSet* mVirtualFile = nullptr;
    bool mIsLoaded = false;
    bool mIsModified = false;
};

}  // namespace zemsdk_vq_infra
