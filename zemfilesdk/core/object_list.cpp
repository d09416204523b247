#include "zemfilesdk/core/object_list_p.h"

#include <algorithm>

namespace zemsdk_vq_infra {

namespace {

// Entry i of a binary indexed tree, counted from 1, is the sum of the last LowestBit(i) slots up to it.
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

void KZemObjectList::Count(int slot, int change)
{
    for (int i = slot + 1; i <= int(mSums.size()); i += LowestBit(i)) mSums[i - 1] += change;
    mCount += change;
}

KZemObject* KZemObjectList::Get(int index) const
{
    if (index < 0 || index >= mCount) return nullptr;
    int step = 1;
    while (step * 2 <= int(mSums.size())) step *= 2;
    // The longest run of slots that holds no more than the objects before the one asked for.
    int slot = 0;
    for (; step > 0; step /= 2) {
        if (slot + step <= int(mSums.size()) && mSums[slot + step - 1] <= index) {
            slot += step;
            index -= mSums[slot - 1];
        }
    }
    return mSlots[slot];
}

void KZemObjectList::Add(KZemObject* object)
{
    if (mSlots.size() == mSlots.capacity() && mCount <= int(mSlots.size()) / 2) CloseGaps();
    const int slot = int(mSlots.size());
    mSlotOf.emplace(object, slot);
    mSlots.push_back(object);
    mSums.push_back(CountBefore(slot) - CountBefore(slot + 1 - LowestBit(slot + 1)));
    Count(slot, 1);
}

bool KZemObjectList::Remove(KZemObject* object)
{
    const auto [begin, end] = mSlotOf.equal_range(object);
    if (begin == end) return false;
    const auto first =
        std::min_element(begin, end, [](const auto& a, const auto& b) { return a.second < b.second; });
    mSlots[first->second] = nullptr;
    Count(first->second, -1);
    mSlotOf.erase(first);
    return true;
}

void KZemObjectList::CloseGaps()
{
    for (auto& place : mSlotOf) place.second = CountBefore(place.second);
    mSlots.erase(std::remove(mSlots.begin(), mSlots.end(), nullptr), mSlots.end());
    mSums.resize(mSlots.size());
    for (int i = 1; i <= int(mSums.size()); ++i) mSums[i - 1] = LowestBit(i);
}

}  // namespace zemsdk_vq_infra
