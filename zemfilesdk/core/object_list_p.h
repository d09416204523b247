#pragma once

#include <cstdint>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Objects in the order of the numbers under which they were added. No operation moves the other objects,
/// wherever in a long list it happens: scenes are torn down object by object.
class ZEMSDK_API KZemObjectList {
public:
    int GetCount() const { return mCount; }
    /// Null out of range.
    KZemObject* Get(int index) const;
    /// The number must be greater than those before.
    void Add(uint64_t number, KZemObject* object);
    void Remove(uint64_t number);

private:
    struct Slot {
        uint64_t mNumber;
        /// Null once it was removed.
        KZemObject* mObject;
    };

    /// The objects that stand before a slot.
    int CountBefore(int slot) const;
    void CloseGaps();

    std::vector<Slot> mSlots;
    /// Sums over the slots in use, as a binary indexed tree.
    std::vector<int> mSums;
    int mCount = 0;
};

}  // namespace zemsdk_vq_infra
