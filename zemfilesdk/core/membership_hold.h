#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// While this object exists, connecting an object in the same thread doesn't remove it from its document.
///
/// Create a `KZemMembershipHold` before you copy objects or prepare them for a file. For example, the copy of
/// a skin is connected to the bones of the original. Without the hold, the bones would move to the document
/// of the copy.
///
/// There are exceptions:
///
/// - An object without a document joins the document of the object to which it is connected.
/// - Objects that were created while the hold exists can move as usual.
/// - `KZemObject::SetDocument` still moves objects.
///
/// Any other object can't be connected directly to another document: the connection is refused.
class ZEMSDK_API KZemMembershipHold {
public:
    KZemMembershipHold();
    KZemMembershipHold(const KZemMembershipHold&) = delete;
    KZemMembershipHold& operator=(const KZemMembershipHold&) = delete;
    ~KZemMembershipHold();

    /// Whether a `KZemMembershipHold` exists in the current thread.
    static bool Stands();
};

}  // namespace zemsdk_vq_infra
