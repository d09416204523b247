#include "zemfilesdk/io/accumulator_entry.h"

#include <deque>
#include <string_view>
#include <utility>
#include <vector>

namespace zemsdk_vq_infra {

/// Stores the details of an entry in the order in which they were added, without duplicates.
class AccumulatorEntry::Details {
public:
    int GetCount() const { return static_cast<int>(mTexts.size()); }
    const KString& Get(int index) const { return mTexts[static_cast<size_t>(index)]; }

    /// Adds a string and returns its index. Returns -1 if the string already exists.
    int Add(const KString& text)
    {
        if (mSlots.size() <= 2 * mTexts.size()) Grow();
        const auto hash =
            static_cast<uint32_t>(std::hash<std::string_view>()({text.Buffer(), text.GetLen()}));
        KSlot& slot =
            Probe(hash, [&](const KSlot& taken) { return taken.hash == hash && Get(taken.index) == text; });
        if (slot.index >= 0) return -1;
        mTexts.push_back(text);
        slot = {hash, GetCount() - 1};
        return slot.index;
    }

private:
    struct KSlot {
        uint32_t hash = 0;
        int index = -1;
    };

    /// Returns the first slot that is free or for which `isWanted` returns true. The search starts at the
    /// slot that `hash` selects.
    template <typename Predicate>
    KSlot& Probe(uint32_t hash, Predicate isWanted)
    {
        for (size_t place = hash;; ++place) {
            KSlot& slot = mSlots[place & (mSlots.size() - 1)];
            if (slot.index < 0 || isWanted(slot)) return slot;
        }
    }

    void Grow()
    {
        const std::vector<KSlot> old = std::exchange(mSlots, std::vector<KSlot>(2 * mSlots.size()));
        for (const KSlot& slot : old) {
            if (slot.index >= 0) Probe(slot.hash, [](const KSlot&) { return false; }) = slot;
        }
    }

    /// A deque, because hosts keep pointers to the strings. A vector would move the strings when it grows.
    std::deque<KString> mTexts;
    /// A hash table that finds duplicates. The number of slots is a power of two, and at most half of the
    /// slots are used. A `std::unordered_set` would be slower, because its nodes need more space in the
    /// processor's cache.
    std::vector<KSlot> mSlots = std::vector<KSlot>(4);
};

AccumulatorEntry::AccumulatorEntry(AEClass entryClass, const char* name, const char* description,
                                   const char* detail, bool muted)
    : mIsMuted(muted), mClass(entryClass), mName(name), mDescription(description)
{
    AddDetail(detail);
}

AccumulatorEntry::AccumulatorEntry(const AccumulatorEntry& other, bool skipDetails)
    : mIsMuted(other.mIsMuted), mClass(other.mClass), mName(other.mName), mDescription(other.mDescription)
{
    for (int i = 0; !skipDetails && i < other.GetDetailsCount(); ++i) AddDetail(*other.GetDetail(i));
}

AccumulatorEntry::~AccumulatorEntry() = default;

int AccumulatorEntry::GetDetailsCount() const
{
    return mDetails ? mDetails->GetCount() : 0;
}

const KString* AccumulatorEntry::GetDetail(int index) const
{
    return index >= 0 && index < GetDetailsCount() ? &mDetails->Get(index) : nullptr;
}

AccumulatorEntry::Details& AccumulatorEntry::GetDetails()
{
    if (!mDetails) mDetails = std::make_unique<Details>();
    return *mDetails;
}

int AccumulatorEntry::AddDetail(const KString& detail)
{
    return detail.IsEmpty() ? -1 : GetDetails().Add(detail);
}

}  // namespace zemsdk_vq_infra
