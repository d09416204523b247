// zemfilesdk/core/object_list_p.h
#pragma once

#include <unordered_map>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Objects in the order in which they were added; one may stand there more than once. No operation moves the
/// other objects, wherever in a long list it happens: scenes are torn down object by object.
class ZEMSDK_API KZemObjectList {
public:
    int GetCount() const { return mCount; }
    /// Null out of range.
    KZemObject* Get(int index) const;
    void Add(KZemObject* object);
    /// Takes out the first occurrence; false when there is none.
    bool Remove(KZemObject* object);

private:
    /// The objects that stand before a slot.
    int CountBefore(int slot) const;
    void Count(int slot, int change);
    void CloseGaps();

    /// Null where an object was taken out.
    std::vector<KZemObject*> mSlots;
    /// Sums over the slots in use, as a binary indexed tree.
    std::vector<int> mSums;
    std::unordered_multimap<const KZemObject*, int> mSlotOf;
    int mCount = 0;
};

}  // namespace zemsdk_vq_infra
