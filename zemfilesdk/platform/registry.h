#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

// The registry.
//
// The registry stores settings as named values in a tree of keys. Each user has a tree, and all users of the
// machine share another tree. `\` separates the keys in a path. Each name is stored as it was first written,
// but the case of letters is ignored when a name is looked up.
//
// On Windows, this is the registry of the system. Windows stores the names of keys and values, and strings,
// in UTF-16. The functions convert them from and to UTF-8, and replace invalid characters.
//
// On other systems, each tree is a file. Every operation reads the file again, and every change writes it
// completely. A lock ensures that programs that write at the same time don't lose each other's changes. Names
// and strings can contain any bytes. Only the case of ASCII letters is ignored.

enum class RegistryRoot {
    kClassesRoot,
    kCurrentUser,
    kLocalMachine,
    kUsers,
    kPerformanceData,
    kCurrentConfig,
    kDynData,
};

/// The result of an operation on the registry. The values are error codes of Windows. On Windows, functions
/// can also return other codes.
enum RegistryResult : uint32_t {
    kRegistrySuccess = 0,
    kRegistryNotFound = 2,
    kRegistryAccessDenied = 5,
    kRegistryInvalidHandle = 6,
    kRegistryInvalidParameter = 87,
    kRegistryMoreData = 234,
    kRegistryCorrupt = 1015,  ///< The registry is damaged or unreadable. It isn't changed.
    kRegistryWriteFailed = 1016,
};

enum RegistryAccess : uint32_t {
    kRegistryRead = 0x20019,
    kRegistryWrite = 0x20006,
    kRegistryAllAccess = 0xF003F,
    kRegistryView64 = 0x100,  ///< Selects the keys that 64-bit programs see. Has an effect only on Windows.
    kRegistryView32 = 0x200,  ///< Selects the keys that 32-bit programs see. Has an effect only on Windows.
};

enum RegistryType : uint32_t {
    kRegistryText = 1,
    kRegistryBinary = 3,
    kRegistryNumber = 4,
};

/// Information about a key. The counts and lengths refer to its direct subkeys and to its values. Lengths are
/// in bytes. On Windows, lengths of names are in UTF-16 code units instead, and `longestValueData` is the
/// size of the data as Windows stores it.
struct RegistryKeyInfo {
    std::string className;
    uint32_t keyCount = 0;
    uint32_t valueCount = 0;
    uint32_t longestKeyName = 0;
    uint32_t longestClassName = 0;
    uint32_t longestValueName = 0;
    uint32_t longestValueData = 0;
    /// When the key was created, or one of its values was last written. On Windows, new subkeys also count.
    /// In units of 100 ns since 1601-01-01 00:00 UTC.
    int64_t lastWrite = 0;
};

/// A key of the registry. Call `Open` or `Create` before any function that reads or writes.
class ZEMSDK_API RegistryKey {
public:
    /// Opens an existing key. `access` is a combination of `RegistryAccess` values. Except on Windows, only
    /// `kCurrentUser` and `kLocalMachine` can contain keys, so the function returns `kRegistryNotFound` for
    /// other roots.
    RegistryResult Open(RegistryRoot root, const std::string& path, uint32_t access);

    /// Opens a key. If the key doesn't exist, creates it and its missing parents. `className` is the class of
    /// a new key. `created` receives whether the key is new. Returns `kRegistryAccessDenied` for roots that
    /// can't contain keys.
    RegistryResult Create(RegistryRoot root, const std::string& path, const std::string& className,
                          uint32_t access, bool* created = nullptr);

    bool IsOpen() const;
    void Close();

    /// `Read` returns the bytes of a value, and `Write` stores them. The data of strings includes a
    /// terminating zero. Windows adds it if it is missing.
    RegistryResult Read(const std::string& name, uint32_t& type, std::string& data) const;
    RegistryResult Write(const std::string& name, uint32_t type, const std::string& data);

    /// `ListKeys` lists the names of the direct subkeys in alphabetical order. `ListValues` lists the names
    /// of the values in the order in which they were first written. Windows guarantees neither order.
    RegistryResult ListKeys(std::vector<std::string>& names) const;
    RegistryResult ListValues(std::vector<std::string>& names) const;

    RegistryResult GetInfo(RegistryKeyInfo& info) const;

private:
#if defined(_WIN32)
    struct State;
    std::shared_ptr<const State> mState;  ///< Null if no key is open.
#else
    // Keep the types and the order of these members. Otherwise, hosts that were built with an earlier version
    // of the library would crash.
    RegistryRoot mRoot = RegistryRoot::kCurrentUser;
    std::string mPath;
    uint32_t mAccess = 0;
    bool mIsOpen = false;
#endif
};

/// Sets the file that stores the keys of `root`, which must be `kCurrentUser` or `kLocalMachine`. An empty
/// name restores the default.
///
/// Windows has no such files. There, the keys of `root` are stored in the key
/// `HKEY_CURRENT_USER\Software\zemfilesdk\Registries\` + `name`, in which each `\` in `name` is replaced by
/// `/`. The name can have at most 255 characters. The library then doesn't find the keys of Windows itself,
/// such as the list of serial ports in `kLocalMachine`.
ZEMSDK_API void SetRegistryFile(RegistryRoot root, const std::string& name);

}  // namespace zemsdk_vq_infra::platform
