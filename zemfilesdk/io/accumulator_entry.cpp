#include "zemfilesdk/io/accumulator_entry.h"

#include <deque>
#include <string_view>
#include <unordered_set>

namespace zemsdk_vq_infra {

class AccumulatorEntry::Details {
public:
    /// They never move: hosts hold pointers to them, and so does `known`.
    std::deque<KString> texts;
    std::unordered_set<std::string_view> known;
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
    return mDetails ? static_cast<int>(mDetails->texts.size()) : 0;
}

const KString* AccumulatorEntry::GetDetail(int index) const
{
    return index >= 0 && index < GetDetailsCount() ? &mDetails->texts[static_cast<size_t>(index)] : nullptr;
}

AccumulatorEntry::Details& AccumulatorEntry::GetDetails()
{
    if (!mDetails) mDetails = std::make_unique<Details>();
    return *mDetails;
}

int AccumulatorEntry::AddDetail(const KString& detail)
{
    if (detail.IsEmpty()) return -1;
    Details& details = GetDetails();
    const KString& kept = details.texts.emplace_back(detail);
    if (details.known.emplace(kept.Buffer(), kept.GetLen()).second) return GetDetailsCount() - 1;
    details.texts.pop_back();
    return -1;
}

}  // namespace zemsdk_vq_infra
