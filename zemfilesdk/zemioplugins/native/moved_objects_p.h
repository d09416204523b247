#pragma once

// Objects that change their document for the time of a write.

#include <vector>

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra::native {

/// An object, and where it belonged before.
struct KMovedObject {
    KZemObject* mObject;
    KZemDocument* mHome;
    bool mIsRootMember;
};

/// An object takes its sources along. Null stands for no document.
void MoveObject(KZemObject& object, KZemDocument* document);

/// All go home, though each of them would take its sources to its own.
void ReturnObjects(const std::vector<KMovedObject>& moved);

}  // namespace zemsdk_vq_infra::native
