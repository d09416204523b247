#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KString;

/// How `KBitSet::ApplyOp` combines two sets.
enum kBitwiseOperation { eBitwiseAnd = 0, eBitwiseAndNot = 1, eBitwiseOr = 2, eBitwiseXor = 3 };

/// A sparse set of numbers from 0 up.
///
/// The bits stand in units of 32, neighbouring units in segments, and segments in a table ordered by
/// position. Copies share the table and the segments until one of them changes, so sets that were copied
/// from each other belong to one thread. Memory that runs out throws `std::bad_alloc`.
class ZEMSDK_API KBitSet {
public:
    KBitSet() = default;
    KBitSet(const KBitSet& other);
    KBitSet& operator=(const KBitSet& other);
    ~KBitSet();

    /// A negative number is ignored.
    void SetBit(int bit);
    bool GetBit(int bit) const;

    /// The lowest number in the set, or -1.
    int GetFirstSetBit() const;
    int GetBitCount() const;
    void Clear();

    /// Makes this set `this op other`.
    void ApplyOp(kBitwiseOperation op, const KBitSet& other);

    // Three walks over the bits, in ascending order, from `start` (null: 0) to `end` (null: the end of the
    // last segment). The units of 32 bits that hold the two are walked whole where a segment has them.
    // `filter` asks for set bits (true), unset ones (false) or all (null). The first two walks answer false
    // when they found a bit, which is never one before `start`.
    /// Writes the first unset bit to the `int` at `data`.
    bool ForEachBit_FindFirstUnsetBit(void* data, int* start, int* end, bool* filter) const;
    /// Writes the first bit that passes the filter to `found`, -1 when there is none. `data` isn't used.
    bool ForEachBit_FindNextSetBit(int& found, void* data, int* start, int* end, bool* filter) const;
    /// Appends "1" or "0" for each bit to the `KString` at `data`.
    bool ForEachBit_PrintBit(void* data, int* start, int* end, bool* filter) const;

    void Print(KString& out) const;
    void PrintStatistics(KString& out) const;

protected:
    static constexpr int kUnitPowerOf2 = 5;

    /// A run of units.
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

    /// A slot of the table: null, or a counted block of units.
    class ZEMSDK_API KBitSegment {
    public:
        /// The header of a block. The units follow it in memory.
        struct KData {
            KXRange mRange;
            int mReferenceCount;

            uint32_t* GetUnits() { return reinterpret_cast<uint32_t*>(this + 1); }
            /// The unit at a position within the whole set.
            uint32_t& At(int unit) { return GetUnits()[unit - mRange.mFirst]; }
        };

        const KXRange& GetRange() const { return mData->mRange; }

        void CopyOnWrite();
        /// Moves to a block for `range`, with the units that both have. `fill` sets the bits of the others.
        void Resize(const KXRange& range, bool fill);
        void Release();
        /// Frees the block when nobody counts on it any more.
        void DestroyInternal();

        KData* mData;
    };

    /// What a walk over two sets does with units of this set only, of the other only, and of both; null does
    /// nothing. An action gets the slot in this set (-1: none) and answers false to end the walk.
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
    /// Makes `found` (or the slot, while nothing is found) cover the range and the slot's segment. A slot
    /// that was merged into an earlier one is removed.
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
    /// The segments in use stand first.
    int GetSegmentCount() const;
    /// The first segment that holds the unit or lies behind it; the count of segments when there is none.
    int FindSlot(int unit) const;
    KBitSegment& GetSlot(int slot) const { return mTable->GetSlots()[slot]; }

    KTable* mTable = nullptr;
    /// -1 while it has to be counted again.
    mutable int mBitCount = -1;
};

}  // namespace zemsdk_vq_infra
