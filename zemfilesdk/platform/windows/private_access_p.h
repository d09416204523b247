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

}  // namespace zemsdk_vq_infra::platform
