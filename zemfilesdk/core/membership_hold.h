#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// While one stands, connecting an object takes it out of no document. Whoever copies objects, or writes
/// them, stands in one: the original's bones are the copy's bones too, and stay in the scene where they are.
///
/// An object without a document joins that of what it is connected to, as ever, and one that was made
/// meanwhile moves. Documents refuse members of others. `KZemObject::SetDocument` moves objects all the same.
class ZEMSDK_API KZemMembershipHold {
public:
    KZemMembershipHold();
    KZemMembershipHold(const KZemMembershipHold&) = delete;
    KZemMembershipHold& operator=(const KZemMembershipHold&) = delete;
    ~KZemMembershipHold();

    static bool Stands();
};

}  // namespace zemsdk_vq_infra
