#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KString;

/// How `KBitSet::ApplyOp` combines two sets.
enum kBitwiseOperation { eBitwiseAnd = 0, eBitwiseAndNot = 1, eBitwiseOr = 2, eBitwiseXor = 3 };

/// A sequence of bits that grows as needed. Bits are 0 until they are set, and large gaps between set bits
/// need no memory.
///
/// The bits are stored in units of 32. Adjacent units form a segment, and a table lists the segments in
/// ascending order. Copies of a set share the table and its segments until one of the copies changes. So use
/// a set and its copies in the same thread only. Functions throw `std::bad_alloc` if there isn't enough
/// memory.
class ZEMSDK_API KBitSet {
public:
    KBitSet() = default;
    KBitSet(const KBitSet& other);
    KBitSet& operator=(const KBitSet& other);
    ~KBitSet();

    /// Sets bit `bit` to 1. Ignores negative indices.
    void SetBit(int bit);
    bool GetBit(int bit) const;

    /// Returns the index of the first set bit, or -1 if no bit is set.
    int GetFirstSetBit() const;
    /// Returns the number of set bits.
    int GetBitCount() const;
    void Clear();

    /// Combines this set with `other`, and stores the result in this set.
    void ApplyOp(kBitwiseOperation op, const KBitSet& other);

    // Iteration over the bits in ascending order. The functions visit the bits from index `*start` to index
    // `*end`. If `start` is null, they start at bit 0. They stop at the end of the last segment, so they
    // don't visit the unset bits after it. They process whole units of 32 bits, so they can also visit a few
    // bits before `*start` and after `*end`. If `filter` isn't null, they visit only bits with the value
    // `*filter`.
    /// Finds the first unset bit at or after `*start`, writes its index to the `int` at `data`, and returns
    /// false. Returns true if the iteration ends without finding an unset bit.
    bool ForEachBit_FindFirstUnsetBit(void* data, int* start, int* end, bool* filter) const;
    /// Finds the first bit at or after `*start` that has the value `*filter`, writes its index to `found`,
    /// and returns false. If `filter` is null, the bit can have either value. If the iteration ends without
    /// finding a bit, sets `found` to -1 and returns true. `data` isn't used.
    bool ForEachBit_FindNextSetBit(int& found, void* data, int* start, int* end, bool* filter) const;
    /// Appends "1" or "0" to the `KString` at `data` for each bit of the iteration. Always returns true.
    bool ForEachBit_PrintBit(void* data, int* start, int* end, bool* filter) const;

    void Print(KString& out) const;
    void PrintStatistics(KString& out) const;

protected:
    static constexpr int kUnitPowerOf2 = 5;

    /// A range of adjacent 32-bit units.
    struct KXRange {
        int mFirst;
        int mCount;

        int GetEnd() const { return mFirst + mCount; }
        bool Holds(const KXRange& other) const
        {
            return mFirst <= other.mFirst && other.GetEnd() <= GetEnd();
        }
        bool Overlaps(const KXRange& other) const
        {
            return mFirst < other.GetEnd() && other.mFirst < GetEnd();
        }
    };

    /// An entry in the table of segments. `mData` points to the block that contains the units of the segment,
    /// or is null if the entry is unused.
    class ZEMSDK_API KBitSegment {
    public:
        /// The header of a block of units. The units follow it in memory.
        struct KData {
            KXRange mRange;
            int mReferenceCount;

            uint32_t* GetUnits() { return reinterpret_cast<uint32_t*>(this + 1); }
            /// Returns a unit by its index in the whole set, not in this block.
            uint32_t& At(int unit) { return GetUnits()[unit - mRange.mFirst]; }
        };

        const KXRange& GetRange() const { return mData->mRange; }

        void CopyOnWrite();
        /// Changes the range of the segment, and keeps the units that are also in the new range. The bits of
        /// new units are 1 if `fill` is true, otherwise 0.
        void Resize(const KXRange& range, bool fill);
        void Release();
        /// Frees the block if its reference count is 0.
        void DestroyInternal();

        KData* mData;
    };

    /// The actions that `ForEachSegmentPair` calls for ranges of units: `mThisOnly` for ranges that only this
    /// set contains, `mOtherOnly` for ranges that only the other set contains, and `mBoth` for common ranges.
    /// Actions can be null.
    ///
    /// `slot` is the index of the segment in this set, or -1 if this set doesn't contain the range. An action
    /// returns false to stop the iteration.
    struct KXFESPParam {
        using KAction = bool (*)(KXFESPParam& param, int slot, const KBitSegment* other,
                                 const KXRange& range);

        KAction mThisOnly;
        KAction mOtherOnly;
        KAction mBoth;
        KBitSet* mSet;
        uint32_t mMask;
    };

    void CopyOnWrite();
    void DestroyInternal();

    KBitSegment* FindOrCreateSegment(const KXRange& range);
    KBitSegment* CreateSegment(const KXRange& range, bool fill);
    /// Extends the segment `found` to include the segment `slot`, which is then removed. If `found` is null,
    /// extends `slot` to include `range` instead, and stores it in `found`.
    void GuarantySegmentGrow(const KXRange& range, KBitSegment* slot, KBitSegment*& found);
    void RemoveSegment(KBitSegment* slot);

    bool ForEachSegmentPair(const KBitSet& other, KXFESPParam& param) const;

private:
    struct KTable {
        int mReserved;
        int mSlotCount;
        int mReferenceCount;
        int mPadding;

        KBitSegment* GetSlots() { return reinterpret_cast<KBitSegment*>(this + 1); }
    };

    template <typename ACTION>
    bool ForEachBit(const int* start, const int* end, const bool* filter, ACTION action) const;
    template <typename OPERATION>
    static bool Combine(KXFESPParam& param, int slot, const KBitSegment* other, const KXRange& range);

    int GetSlotCount() const { return mTable ? mTable->mSlotCount : 0; }
    /// Returns the number of segments. They are at the start of the table, before the unused entries.
    int GetSegmentCount() const;
    /// Returns the index of the segment that contains `unit`. If there is none, returns the index of the next
    /// segment, or the number of segments if `unit` is after all of them.
    int FindSlot(int unit) const;
    KBitSegment& GetSlot(int slot) const { return mTable->GetSlots()[slot]; }

    KTable* mTable = nullptr;
    /// The number of set bits, or -1 if they have to be counted again.
    mutable int mBitCount = -1;
};

}  // namespace zemsdk_vq_infra
