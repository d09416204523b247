#pragma once

#include <string_view>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KCharPtrSet;

/// Reads and writes a settings file. Sections start with a line "[section]" and contain lines "key = value".
/// A `;` starts a comment.
///
/// By default, each `Get` reads the file, and each `Set` replaces it, so several objects and programs can
/// take turns using the same file. If you pass true for `virtualFile` to the constructor, the object reads
/// the file only once, and then works with a copy in memory, called a virtual file. If you have set a value,
/// the destructor writes this copy to the file, but without the comments.
///
/// The names of sections and keys aren't case-sensitive. A value ends before the first `;`. Spaces around a
/// value and equals signs in front of it are ignored.
class ZEMSDK_API KConfigFile {
public:
    /// Uses the file `name` in `directory`, or in the current folder if `directory` is empty. If the name
    /// starts with `@`, the computer's name and a dot replace this character: `@Application.txt` becomes
    /// `COMPUTER.Application.txt`.
    KConfigFile(const char* name, const char* directory);

    /// Uses the file `name` in the folder that was set with `KLib_SetConfigDirectory`. By default, the file
    /// is in the user's own configuration folder, which is created when the file is first written.
    KConfigFile(const char* name, bool virtualFile);

    ~KConfigFile();
    KConfigFile(const KConfigFile&) = delete;
    KConfigFile& operator=(const KConfigFile&) = delete;

    /// Returns the value of a key, or `defaultValue` if there is none. The string is valid until the next
    /// call of `Get`. If the object uses a virtual file, the string is valid until the value is set again or
    /// removed.
    ///
    /// If the section doesn't contain the key, also searches sections whose names start with `section`. This
    /// doesn't apply to virtual files.
    const char* Get(const char* section, const char* key, const char* defaultValue = nullptr);

    /// Sets the value of a key: replaces its line, or adds a line to the section. If `value` or `comment` has
    /// several lines, writes only the first one. Keeps all other values and comments.
    ///
    /// Returns false and changes nothing if the file can't be read or written, or if a name contains an
    /// invalid character. Names can't contain a `;` or a line break. Section names can't contain a `]`
    /// either. Keys can't contain a `=` or start with a `[`.
    bool Set(const char* section, const char* key, const char* value, const char* comment = nullptr);

    /// Sets the value of a key unless the key already has one. Returns false if the file can't be read, or if
    /// `Set` fails.
    bool GetOrSet(const char* section, const char* key, const char* value, const char* comment = nullptr);

    /// Removes all sections. For a virtual file, the destructor writes this change only if you have also set
    /// a value.
    bool ClearFile();

private:
    void SetPaths(const char* name, const char* directory);
    bool Write(std::string_view content) const;

    /// Reads the settings file into `file`. Returns false if the settings file exists but can't be read.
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
