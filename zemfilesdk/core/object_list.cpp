#include "zemfilesdk/core/object_list_p.h"

#include <algorithm>

namespace zemsdk_vq_infra {

namespace {

/// Returns the lowest bit that is set in `i`. In a binary indexed tree, entry `i` (counted from 1) is the sum
/// over the last `LowestBit(i)` slots up to slot `i`.
constexpr int LowestBit(int i)
{
    return i & -i;
}

}  // namespace

int KZemObjectList::CountBefore(int slot) const
{
    int count = 0;
    for (int i = slot; i > 0; i -= LowestBit(i)) count += mSums[i - 1];
    return count;
}

KZemObject* KZemObjectList::Get(int index) const
{
    if (index < 0 || index >= mCount) return nullptr;
    int step = 1;
    while (step * 2 <= int(mSums.size())) step *= 2;
    // Starting at the first slot, skip as many slots as possible without skipping more than `index` objects.
    // The next slot contains the object.
    int slot = 0;
    for (; step > 0; step /= 2) {
        if (slot + step <= int(mSums.size()) && mSums[slot + step - 1] <= index) {
            slot += step;
            index -= mSums[slot - 1];
        }
    }
    return mSlots[slot].mObject;
}

void KZemObjectList::Add(uint64_t number, KZemObject* object)
{
    if (mSlots.size() == mSlots.capacity() && mCount <= int(mSlots.size()) / 2) CloseGaps();
    // Reserve memory in both vectors before changing them. If memory runs out, they then still have the same
    // size.
    if (mSlots.size() == mSlots.capacity()) mSlots.reserve(std::max<size_t>(16, 2 * mSlots.size()));
    mSums.reserve(mSlots.capacity());
    const int slot = int(mSlots.size());
    mSlots.push_back({number, object});
    mSums.push_back(1 + CountBefore(slot) - CountBefore(slot + 1 - LowestBit(slot + 1)));
    ++mCount;
}

void KZemObjectList::Remove(uint64_t number)
{
    const auto slot = std::lower_bound(mSlots.begin(), mSlots.end(), number,
                                       [](const Slot& a, uint64_t b) { return a.mNumber < b; });
    if (slot == mSlots.end() || slot->mNumber != number || !slot->mObject) return;
    slot->mObject = nullptr;
    for (int i = int(slot - mSlots.begin()) + 1; i <= int(mSums.size()); i += LowestBit(i)) --mSums[i - 1];
    --mCount;
}

void KZemObjectList::CloseGaps()
{
    mSlots.erase(std::remove_if(mSlots.begin(), mSlots.end(), [](const Slot& s) { return !s.mObject; }),
                 mSlots.end());
    mSums.resize(mSlots.size());
    for (int i = 1; i <= int(mSums.size()); ++i) mSums[i - 1] = LowestBit(i);
}

}  // namespace zemsdk_vq_infra
