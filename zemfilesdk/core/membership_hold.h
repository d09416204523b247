#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// While a `KZemMembershipHold` exists, objects that are connected in the same thread stay in their
/// documents.
///
/// Create a `KZemMembershipHold` before you copy objects or prepare them for a file. For example, the copy of
/// a skin is connected to the bones of the original. Without the hold, the bones would move to the document
/// of the copy.
///
/// These objects still move to the document of the object to which they are connected:
///
/// - objects without a document
/// - objects that were created while the hold exists
/// - documents that are connected directly to another document
///
/// All other objects stay in their documents, and `ConnectSrcObject` of another document refuses them. But
/// `KZemObject::SetDocument` moves any object, even while a `KZemMembershipHold` exists.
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
