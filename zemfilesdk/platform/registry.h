#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

// Settings as a tree of keys that hold named values: one tree for each user and one for the machine.
//
// Each tree is one file, read anew for every operation and written as a whole, under a lock, so that
// programs that write at the same time lose nothing. Names match without regard to case and keep the case in
// which they were first written. Key paths are divided by '\'.

enum class RegistryRoot {
    kClassesRoot,
    kCurrentUser,
    kLocalMachine,
    kUsers,
    kPerformanceData,
    kCurrentConfig,
    kDynData,
};

/// What every operation answers.
enum RegistryResult : uint32_t {
    kRegistrySuccess = 0,
    kRegistryNotFound = 2,
    kRegistryAccessDenied = 5,
    kRegistryInvalidHandle = 6,
    kRegistryInvalidParameter = 87,
    kRegistryMoreData = 234,
    kRegistryCorrupt = 1015,  ///< The file is no registry. It is left as it is.
    kRegistryWriteFailed = 1016,
};

enum RegistryAccess : uint32_t {
    kRegistryRead = 0x20019,
    kRegistryWrite = 0x20006,
    kRegistryAllAccess = 0xF003F,
    kRegistryView64 = 0x100,  ///< Both views show the same keys here.
    kRegistryView32 = 0x200,
};

enum RegistryType : uint32_t {
    kRegistryText = 1,
    kRegistryBinary = 3,
    kRegistryNumber = 4,
};

/// What a key says about itself.
struct RegistryKeyInfo {
    std::string className;
    uint32_t keyCount = 0;
    uint32_t valueCount = 0;
    uint32_t longestKeyName = 0;
    uint32_t longestClassName = 0;
    uint32_t longestValueName = 0;
    uint32_t longestValueData = 0;
    int64_t lastWrite = 0;  ///< A file time.
};

/// An open key.
class ZEMSDK_API RegistryKey {
public:
    /// Opens an existing key. Only the trees of the user and of the machine exist; the others have no keys.
    RegistryResult Open(RegistryRoot root, const std::string& path, uint32_t access);

    /// Opens a key, and makes it first, with those above it, when it doesn't exist.
    RegistryResult Create(RegistryRoot root, const std::string& path, const std::string& className,
                          uint32_t access, bool* created = nullptr);

    bool IsOpen() const { return mIsOpen; }
    void Close();

    RegistryResult Read(const std::string& name, uint32_t& type, std::string& data) const;
    RegistryResult Write(const std::string& name, uint32_t type, const std::string& data);

    /// The keys directly below this one, in the order of the alphabet.
    RegistryResult ListKeys(std::vector<std::string>& names) const;

    /// In the order in which they were first written.
    RegistryResult ListValues(std::vector<std::string>& names) const;

    RegistryResult GetInfo(RegistryKeyInfo& info) const;

private:
    RegistryRoot mRoot = RegistryRoot::kCurrentUser;
    std::string mPath;
    uint32_t mAccess = 0;
    bool mIsOpen = false;
};

/// Keeps the tree of the user or of the machine in another file; an empty name restores its own place.
ZEMSDK_API void SetRegistryFile(RegistryRoot root, const std::string& name);

}  // namespace zemsdk_vq_infra::platform
