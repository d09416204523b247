#include "zemfilesdk/platform/linux/access_p.h"

#include <algorithm>
#include <string>
#include <string_view>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace zemsdk_vq_infra::platform {

namespace {

/// The extended attribute that contains the access control list of a file.
constexpr char kAccessList[] = "system.posix_acl_access";

constexpr mode_t kAllPermissions = 07777;
constexpr mode_t kReadAndWrite = 0666;

/// Returns the value of an extended attribute. Returns an empty string if the file doesn't have the
/// attribute, or if the file system doesn't support extended attributes.
std::string GetAttribute(int file, const char* name)
{
    std::string value(size_t(std::max<ssize_t>(fgetxattr(file, name, nullptr, 0), 0)), '\0');
    value.resize(size_t(std::max<ssize_t>(fgetxattr(file, name, value.data(), value.size()), 0)));
    return value;
}

/// Returns a pointer to the permissions in the first entry of an access control list that has the type `who`,
/// or null if there is no such entry. `list` has the binary format of the extended attribute `kAccessList`.
char* FindPermissions(std::string& list, char who)
{
    constexpr size_t kHeadSize = 4, kEntrySize = 8, kPermissions = 2;
    for (size_t at = kHeadSize; at + kEntrySize <= list.size(); at += kEntrySize) {
        if (list[at] == who) return &list[at + kPermissions];
    }
    return nullptr;
}

bool CopyPermissions(int file, int model)
{
    constexpr char kGroup = 0x04, kMask = 0x10;
    constexpr int kGroupShift = 3;
    struct stat status {};
    if (fstat(model, &status) != 0) return false;
    const mode_t others = status.st_mode & S_IRWXO;
    mode_t group = (status.st_mode & S_IRWXG) >> kGroupShift;
    std::string list = GetAttribute(model, kAccessList);
    char* const listed = FindPermissions(list, kGroup);
    const char* const mask = FindPermissions(list, kMask);
    // If a list has a mask, the mode contains the mask instead of the group's permissions. Calculate the
    // group's permissions, because the mode alone applies if the list can't be copied.
    if (listed && mask) group = mode_t(*listed & *mask);
    // Only root can change the owner of a file. Other users can still set the group to one that they belong
    // to, so try this separately.
    struct stat own {};
    const bool hasGroup = fchown(file, status.st_uid, status.st_gid) == 0 ||
                          fchown(file, uid_t(-1), status.st_gid) == 0 ||
                          // Some file systems refuse to set the group even if it stays the same.
                          (fstat(file, &own) == 0 && own.st_gid == status.st_gid);
    if (!hasGroup) {
        group = others;
        if (listed) *listed = char(others);
    }
    // A new file can inherit an access control list from its folder. Remove this list, since it could give
    // access to users who can't read `model`.
    fremovexattr(file, kAccessList);
    const mode_t mode = (status.st_mode & kAllPermissions & ~mode_t(S_IRWXG)) | group << kGroupShift;
    if (fchmod(file, mode) != 0) return false;
    if (!list.empty()) fsetxattr(file, kAccessList, list.data(), list.size(), 0);
    return true;
}

}  // namespace

bool CopyFileAccess(int file, int model)
{
    static constexpr std::string_view kUserAttributes = "user.";
    if (!CopyPermissions(file, model)) return false;
    std::string names(size_t(std::max<ssize_t>(flistxattr(model, nullptr, 0), 0)), '\0');
    names.resize(size_t(std::max<ssize_t>(flistxattr(model, names.data(), names.size()), 0)));
    for (size_t start = 0; start < names.size(); start = names.find('\0', start) + 1) {
        const char* name = names.c_str() + start;
        if (names.compare(start, kUserAttributes.size(), kUserAttributes) != 0) continue;
        const std::string value = GetAttribute(model, name);
        fsetxattr(file, name, value.data(), value.size(), 0);
    }
    return true;
}

bool IsOpenToAll(int model)
{
    constexpr mode_t kGroupAndOthersRead = S_IRGRP | S_IROTH;
    struct stat status {};
    return fstat(model, &status) == 0 && (status.st_mode & kGroupAndOthersRead) == kGroupAndOthersRead &&
           fgetxattr(model, kAccessList, nullptr, 0) <= 0;
}

bool CopyFileReaders(int file, int model)
{
    struct stat status {};
    return CopyPermissions(file, model) && fstat(file, &status) == 0 &&
           fchmod(file, (status.st_mode & kReadAndWrite) | S_IRUSR | S_IWUSR) == 0;
}

}  // namespace zemsdk_vq_infra::platform
