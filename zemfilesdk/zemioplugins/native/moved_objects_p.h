#pragma once

// Temporarily moves objects to other documents while a file is written.

#include <vector>

#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra::native {

/// An object that is moved temporarily, with the data that `ReturnObjects` needs to undo the move.
struct KMovedObject {
    KZemObject* mObject;
    KZemDocument* mOwner;
    bool mIsRootMember;
    /// The file names in the object's properties. Moving the object can make relative names absolute, so
    /// `ReturnObjects` restores the names.
    KZemNamedPaths mPaths = KZemNamedPaths(*mObject);
};

/// Moves an object to another document, but not the objects that are connected to it. The object keeps its
/// current take. If `document` is null, the object no longer belongs to a document.
void MoveObject(KZemObject& object, KZemDocument* document);

/// Moves the objects back to their previous documents.
void ReturnObjects(const std::vector<KMovedObject>& moved);

}  // namespace zemsdk_vq_infra::native
