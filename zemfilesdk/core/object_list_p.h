#pragma once

#include <cstdint>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// A list of objects. Each object is added with a number that identifies it, and the list is sorted by these
/// numbers. Removing an object doesn't move the others in memory, so it takes little time to destroy a large
/// scene object by object.
class ZEMSDK_API KZemObjectList {
public:
    int GetCount() const { return mCount; }
    /// Returns the object at `index`, or null if the index is out of range.
    KZemObject* Get(int index) const;
    /// Appends an object. `number` must be greater than all numbers that were added before.
    void Add(uint64_t number, KZemObject* object);
    void Remove(uint64_t number);

private:
    struct Slot {
        uint64_t mNumber;
        /// Null if the object was removed.
        KZemObject* mObject;
    };

    /// Returns the number of objects before `slot`.
    int CountBefore(int slot) const;
    void CloseGaps();

    std::vector<Slot> mSlots;
    /// The number of objects in each of several ranges of `mSlots`, as a binary indexed tree. `Get` uses
    /// these sums to skip empty slots quickly.
    std::vector<int> mSums;
    int mCount = 0;
};

}  // namespace zemsdk_vq_infra
