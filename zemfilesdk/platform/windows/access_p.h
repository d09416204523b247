#pragma once

#include <memory>
#include <string>

#include "zemfilesdk/platform/windows/system_p.h"

struct _SECURITY_ATTRIBUTES;

namespace zemsdk_vq_infra::platform {

/// Returns the security identifier of this user as text, such as "S-1-5-21-1-2-3-1001".
std::string GetUserId();

/// The access rights of a new file, folder or pipe that only this user can open. As everywhere in the user's
/// own folders, the system and administrators can open it too.
class PrivateAccess {
public:
    PrivateAccess();
    ~PrivateAccess();
    PrivateAccess(const PrivateAccess&) = delete;
    PrivateAccess& operator=(const PrivateAccess&) = delete;

    /// Returns the argument for functions such as `CreateFileW`. It is valid as long as this object.
    _SECURITY_ATTRIBUTES* Get() const;

private:
    struct State;
    std::unique_ptr<State> mState;
};

/// Whether an open file or folder belongs to this user, and nobody else can open it, except the system and
/// administrators. `file` needs the access right READ_CONTROL.
bool IsPrivate(const Handle& file);

struct SecurityDescriptorDeleter {
    void operator()(void* descriptor) const;
};

/// Owns a security descriptor of Windows, which contains the permissions of a file.
using SecurityDescriptor = std::unique_ptr<void, SecurityDescriptorDeleter>;

/// Returns a security descriptor with the access control list of a file. If `addsThisUser` is true, this user
/// also gets all access rights. Returns null if the file has no list, or if the list can't be read.
SecurityDescriptor GetAccess(const std::string& name, bool addsThisUser);

/// Gives the file `to` the permissions of the file `from`. Ignores a failure, since some file systems have no
/// permissions, and some network folders don't allow changing them.
void CopyAccess(const std::string& from, const std::string& to);

}  // namespace zemsdk_vq_infra::platform
