#pragma once

// Objects that change their document for the time of a write.

#include <vector>

#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra::native {

/// An object, and where it belonged before.
struct KMovedObject {
    KZemObject* mObject;
    KZemDocument* mOwner;
    bool mIsRootMember;
    /// Whole ones would stay behind from a short absence.
    KZemNamedPaths mPaths = KZemNamedPaths(*mObject);
};

/// The object moves alone, and plays the take that it played before. Null stands for no document.
void MoveObject(KZemObject& object, KZemDocument* document);

/// All go home.
void ReturnObjects(const std::vector<KMovedObject>& moved);

}  // namespace zemsdk_vq_infra::native
