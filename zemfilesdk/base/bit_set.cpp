#include "zemfilesdk/base/bit_set.h"

#include <algorithm>
#include <bitset>
#include <climits>
#include <cstdio>
#include <cstring>
#include <functional>
#include <new>
#include <utility>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

static constexpr int kBitsPerUnit = 32;

// A new segment is merged with an existing one if the gap between them is smaller than this number of units.
static constexpr int kGrowMargin = 9;

static void* Checked(void* block)
{
    if (!block) {
        throw std::bad_alloc();
    }
    return block;
}

void KBitSet::KBitSegment::CopyOnWrite()
{
    if (mData->mReferenceCount > 1) {
        Resize(mData->mRange, false);
    }
}

void KBitSet::KBitSegment::Resize(const KXRange& newRange, bool fill)
{
    const KXRange range = newRange;  // A copy: `newRange` can be stored in the block that is replaced.
    const size_t unitBytes = static_cast<size_t>(range.mCount) * sizeof(uint32_t);
    // If the range only grows at its end, extend the block instead of creating a new one. When bits are set
    // in ascending order, this happens for each unit, and copying all units each time would be slow.
    if (mData && mData->mReferenceCount == 1 && range.mFirst == mData->mRange.mFirst &&
        range.Holds(mData->mRange)) {
        mData = static_cast<KData*>(Checked(ZemSdkRealloc(mData, sizeof(KData) + unitBytes)));
        std::fill(mData->GetUnits() + mData->mRange.mCount, mData->GetUnits() + range.mCount,
                  fill ? ~0u : 0u);
        mData->mRange = range;
        return;
    }
    KData* data = static_cast<KData*>(Checked(ZemSdkMalloc(sizeof(KData) + unitBytes)));
    data->mRange = range;
    data->mReferenceCount = 1;
    std::memset(data->GetUnits(), fill ? 0xFF : 0, unitBytes);
    if (mData) {
        const int first = std::max(range.mFirst, mData->mRange.mFirst);
        const int end = std::min(range.GetEnd(), mData->mRange.GetEnd());
        if (first < end) {
            std::copy_n(&mData->At(first), end - first, &data->At(first));
        }
        Release();
    }
    mData = data;
}

void KBitSet::KBitSegment::Release()
{
    --mData->mReferenceCount;
    DestroyInternal();
    mData = nullptr;
}

void KBitSet::KBitSegment::DestroyInternal()
{
    if (mData->mReferenceCount == 0) {
        ZemSdkFree(std::exchange(mData, nullptr));
    }
}

KBitSet::KBitSet(const KBitSet& other) : mTable(other.mTable), mBitCount(other.mBitCount)
{
    if (mTable) {
        ++mTable->mReferenceCount;
    }
}

KBitSet& KBitSet::operator=(const KBitSet& other)
{
    KBitSet copy(other);
    std::swap(mTable, copy.mTable);
    std::swap(mBitCount, copy.mBitCount);
    return *this;
}

KBitSet::~KBitSet()
{
    Clear();
}

void KBitSet::Clear()
{
    mBitCount = -1;
    if (mTable) {
        --mTable->mReferenceCount;
        DestroyInternal();
        mTable = nullptr;
    }
}

void KBitSet::DestroyInternal()
{
    if (mTable && mTable->mReferenceCount == 0) {
        for (int i = GetSegmentCount() - 1; i >= 0; --i) {
            GetSlot(i).Release();
        }
        ZemSdkFree(std::exchange(mTable, nullptr));
    }
}

void KBitSet::CopyOnWrite()
{
    if (!mTable || mTable->mReferenceCount < 2) {
        return;
    }
    const size_t bytes = sizeof(KTable) + static_cast<size_t>(mTable->mSlotCount) * sizeof(KBitSegment);
    KTable* table = static_cast<KTable*>(Checked(ZemSdkMalloc(bytes)));
    std::memcpy(static_cast<void*>(table), mTable, bytes);
    table->mReserved = 0;
    table->mReferenceCount = 1;
    --mTable->mReferenceCount;
    mTable = table;
    for (int i = GetSegmentCount() - 1; i >= 0; --i) {
        ++GetSlot(i).mData->mReferenceCount;
    }
}

int KBitSet::GetSegmentCount() const
{
    return FindSlot(INT_MAX);
}

int KBitSet::FindSlot(int unit) const
{
    const KBitSegment* slots = mTable ? mTable->GetSlots() : nullptr;
    const auto endsBefore = [unit](const KBitSegment& slot) {
        return slot.mData && slot.GetRange().GetEnd() <= unit;
    };
    return static_cast<int>(std::partition_point(slots, slots + GetSlotCount(), endsBefore) - slots);
}

void KBitSet::SetBit(int bit)
{
    if (bit < 0) {
        return;
    }
    const int unit = bit >> kUnitPowerOf2;
    const uint32_t mask = uint32_t(1) << (bit % kBitsPerUnit);
    KBitSegment* segment = FindOrCreateSegment({unit, 1});
    mBitCount = -1;
    if (segment->mData->At(unit) & mask) {
        return;
    }
    const int slot = static_cast<int>(segment - mTable->GetSlots());
    CopyOnWrite();
    GetSlot(slot).CopyOnWrite();
    GetSlot(slot).mData->At(unit) |= mask;
}

bool KBitSet::GetBit(int bit) const
{
    const int unit = bit >> kUnitPowerOf2;
    const int slot = FindSlot(unit);
    return slot < GetSegmentCount() && GetSlot(slot).GetRange().mFirst <= unit &&
           (GetSlot(slot).mData->At(unit) >> (bit % kBitsPerUnit) & 1);
}

int KBitSet::GetFirstSetBit() const
{
    int found = -1;
    bool set = true;
    ForEachBit_FindNextSetBit(found, nullptr, nullptr, nullptr, &set);
    return found;
}

int KBitSet::GetBitCount() const
{
    if (mBitCount < 0) {
        mBitCount = 0;
        for (int i = 0, count = GetSegmentCount(); i < count; ++i) {
            const KXRange& range = GetSlot(i).GetRange();
            for (int unit = range.mFirst; unit < range.GetEnd(); ++unit) {
                mBitCount += static_cast<int>(std::bitset<kBitsPerUnit>(GetSlot(i).mData->At(unit)).count());
            }
        }
    }
    return mBitCount;
}

KBitSet::KBitSegment* KBitSet::FindOrCreateSegment(const KXRange& range)
{
    if (const int i = FindSlot(range.mFirst); i < GetSegmentCount() && GetSlot(i).GetRange().Holds(range)) {
        return &GetSlot(i);
    }
    KBitSegment* found = nullptr;
    for (int i = FindSlot(range.mFirst - kGrowMargin); i < GetSegmentCount();) {
        const KXRange& base = found ? found->GetRange() : range;
        const KXRange window = {std::max(base.mFirst - kGrowMargin, 0), base.mCount + 2 * kGrowMargin};
        const bool merge = found;
        if (!GetSlot(i).GetRange().Overlaps(window)) {
            break;
        }
        GuarantySegmentGrow(range, &GetSlot(i), found);
        if (!merge) {
            ++i;
        }
    }
    return found ? found : CreateSegment(range, false);
}

void KBitSet::GuarantySegmentGrow(const KXRange& range, KBitSegment* slot, KBitSegment*& found)
{
    const int slotIndex = static_cast<int>(slot - mTable->GetSlots());
    const int foundIndex = found ? static_cast<int>(found - mTable->GetSlots()) : slotIndex;
    const KXRange base = found ? found->GetRange() : range;
    const KXRange other = slot->GetRange();
    const int first = std::min(base.mFirst, other.mFirst);
    const int end = std::max(base.GetEnd(), other.GetEnd());

    CopyOnWrite();
    found = &GetSlot(foundIndex);
    found->Resize({first, end - first}, false);
    if (foundIndex != slotIndex) {
        for (int unit = other.mFirst; unit < other.GetEnd(); ++unit) {
            found->mData->At(unit) |= GetSlot(slotIndex).mData->At(unit);
        }
        RemoveSegment(&GetSlot(slotIndex));
    }
}

KBitSet::KBitSegment* KBitSet::CreateSegment(const KXRange& range, bool fill)
{
    CopyOnWrite();
    const int count = GetSegmentCount();
    const int oldSlotCount = GetSlotCount();
    if (count == oldSlotCount) {
        const int slotCount = oldSlotCount ? oldSlotCount * 2 : 1;
        const size_t bytes = sizeof(KTable) + static_cast<size_t>(slotCount) * sizeof(KBitSegment);
        mTable = static_cast<KTable*>(Checked(ZemSdkRealloc(mTable, bytes)));
        *mTable = {0, slotCount, 1, 0};
        std::fill(&GetSlot(oldSlotCount), &GetSlot(slotCount), KBitSegment{nullptr});
    }

    KBitSegment segment{nullptr};
    segment.Resize(range, fill);
    const int position = FindSlot(range.mFirst);
    std::copy_backward(&GetSlot(position), &GetSlot(count), &GetSlot(count + 1));
    GetSlot(position) = segment;
    return &GetSlot(position);
}

void KBitSet::RemoveSegment(KBitSegment* slot)
{
    const ptrdiff_t index = mTable ? slot - mTable->GetSlots() : -1;
    const int count = GetSegmentCount();
    if (index < 0 || index >= count) {
        return;
    }
    CopyOnWrite();
    slot = &GetSlot(static_cast<int>(index));
    slot->Release();
    std::copy(slot + 1, &GetSlot(count), slot);
    GetSlot(count - 1).mData = nullptr;
}

bool KBitSet::ForEachSegmentPair(const KBitSet& other, KXFESPParam& param) const
{
    static constexpr KXRange kNone = {INT_MAX, 0};
    const int count = GetSegmentCount();
    const int otherCount = other.GetSegmentCount();
    int slot = 0;
    int otherSlot = 0;
    int position = INT_MIN;
    while (slot < count || otherSlot < otherCount) {
        // Copy the ranges, because an action can replace the segments that contain them.
        const KXRange mine = slot < count ? GetSlot(slot).GetRange() : kNone;
        const KXRange theirs = otherSlot < otherCount ? other.GetSlot(otherSlot).GetRange() : kNone;
        const int first = std::max(position, std::min(mine.mFirst, theirs.mFirst));
        const bool inMine = mine.mFirst <= first;
        const bool inTheirs = theirs.mFirst <= first;
        position = std::min(inMine ? mine.GetEnd() : mine.mFirst, inTheirs ? theirs.GetEnd() : theirs.mFirst);

        const auto action = inMine && inTheirs ? param.mBoth : inMine ? param.mThisOnly : param.mOtherOnly;
        if (action && !action(param, inMine ? slot : -1, inTheirs ? &other.GetSlot(otherSlot) : nullptr,
                              {first, position - first})) {
            return false;
        }
        slot += inMine && position == mine.GetEnd();
        otherSlot += inTheirs && position == theirs.GetEnd();
    }
    return true;
}

// Combines each unit in `range` with the unit at the same index in `other`, or with `param.mMask` if `other`
// is null. Data that this set shares with its copies is duplicated only if a unit changes.
template <typename OPERATION>
bool KBitSet::Combine(KXFESPParam& param, int slot, const KBitSegment* other, const KXRange& range)
{
    KBitSegment* segment = &param.mSet->GetSlot(slot);
    bool own = false;
    for (int unit = range.mFirst; unit < range.GetEnd(); ++unit) {
        const uint32_t old = segment->mData->At(unit);
        const uint32_t changed = OPERATION()(old, other ? other->mData->At(unit) : param.mMask);
        if (changed == old) {
            continue;
        }
        if (!own) {
            param.mSet->CopyOnWrite();
            segment = &param.mSet->GetSlot(slot);
            segment->CopyOnWrite();
            own = true;
        }
        segment->mData->At(unit) = changed;
    }
    return true;
}

void KBitSet::ApplyOp(kBitwiseOperation op, const KBitSet& other)
{
    struct KAndNot {
        uint32_t operator()(uint32_t a, uint32_t b) const { return a & ~b; }
    };

    if (mTable == other.mTable) {
        if (op == eBitwiseAndNot || op == eBitwiseXor) {
            Clear();
        }
        return;
    }
    if ((op == eBitwiseAnd || op == eBitwiseAndNot) && GetBitCount() == 0) {
        return;
    }
    if (other.GetBitCount() == 0) {
        if (op == eBitwiseAnd) {
            Clear();
        }
        return;
    }

    KXFESPParam param = {nullptr, nullptr, nullptr, this, 0};
    switch (op) {
        case eBitwiseAnd:
            param.mBoth = param.mThisOnly = Combine<std::bit_and<uint32_t>>;
            break;
        case eBitwiseAndNot:
            param.mBoth = Combine<KAndNot>;
            break;
        case eBitwiseOr:
            param.mBoth = Combine<std::bit_or<uint32_t>>;
            break;
        case eBitwiseXor:
            param.mBoth = Combine<std::bit_xor<uint32_t>>;
            break;
    }
    if (op == eBitwiseOr || op == eBitwiseXor) {
        for (int i = 0, count = other.GetSegmentCount(); i < count; ++i) {
            FindOrCreateSegment(other.GetSlot(i).GetRange());
        }
    }
    mBitCount = -1;
    ForEachSegmentPair(other, param);
}

template <typename ACTION>
bool KBitSet::ForEachBit(const int* start, const int* end, const bool* filter, ACTION action) const
{
    int64_t bit = start ? std::max(*start, 0) : 0;
    const int64_t limit = end ? static_cast<int64_t>(*end | (kBitsPerUnit - 1)) + 1 : INT64_MAX;
    for (int i = FindSlot(static_cast<int>(bit >> kUnitPowerOf2)), count = GetSegmentCount(); i < count;
         ++i) {
        const KXRange& range = GetSlot(i).GetRange();
        const int64_t first = static_cast<int64_t>(range.mFirst) << kUnitPowerOf2;
        const int64_t last = std::min(static_cast<int64_t>(range.GetEnd()) << kUnitPowerOf2, limit);
        if (bit >= first) {
            bit -= bit % kBitsPerUnit;
        } else if (filter && *filter) {
            bit = first;
        }
        for (; bit < last; ++bit) {
            const bool set =
                bit >= first &&
                (GetSlot(i).mData->At(static_cast<int>(bit >> kUnitPowerOf2)) >> (bit % kBitsPerUnit) & 1);
            if ((!filter || *filter == set) && !action(static_cast<int>(bit), set)) {
                return false;
            }
        }
        if (end && bit >= *end) {
            break;
        }
    }
    return true;
}

bool KBitSet::ForEachBit_FindFirstUnsetBit(void* data, int* start, int* end, bool* filter) const
{
    return ForEachBit(start, end, filter, [data, start](int bit, bool set) {
        if (set || (start && bit < *start)) {
            return true;
        }
        *static_cast<int*>(data) = bit;
        return false;
    });
}

bool KBitSet::ForEachBit_FindNextSetBit(int& found, void*, int* start, int* end, bool* filter) const
{
    found = -1;
    return ForEachBit(start, end, filter, [&found, start](int bit, bool) {
        if (start && bit < *start) {
            return true;
        }
        found = bit;
        return false;
    });
}

bool KBitSet::ForEachBit_PrintBit(void* data, int* start, int* end, bool* filter) const
{
    return ForEachBit(start, end, filter, [data](int, bool set) {
        *static_cast<KString*>(data) += set ? '1' : '0';
        return true;
    });
}

void KBitSet::Print(KString& out) const
{
    PrintStatistics(out);
    out += " {\n";
    ForEachBit_PrintBit(&out, nullptr, nullptr, nullptr);
    out += "\n}";
}

void KBitSet::PrintStatistics(KString& out) const
{
    size_t bytes = 16;
    if (mTable) {
        bytes = 32 + static_cast<size_t>(mTable->mSlotCount) * sizeof(KBitSegment);
        for (int i = 0, count = GetSegmentCount(); i < count; ++i) {
            bytes += sizeof(KBitSegment::KData) +
                     static_cast<size_t>(GetSlot(i).GetRange().mCount) * sizeof(uint32_t);
        }
    }
    char text[160];
    std::snprintf(text, sizeof(text), "this:%p, SegmentsCount:%d, BitsCount:%d, MemUsage:%d bytes",
                  static_cast<const void*>(this), GetSlotCount(), GetBitCount(), static_cast<int>(bytes));
    out += text;
}

}  // namespace zemsdk_vq_infra
