#include "zemfilesdk/attributes/weighted_mapping.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zemsdk_vq_infra {

namespace {

using KElement = KZemWeightedMapping::KElement;
using KSide = std::vector<std::vector<KElement>>;

bool Has(const KSide& side, int element)
{
    return element >= 0 && size_t(element) < side.size();
}

/// The relations of the other side, grouped by the element of this side that they name. Searching the other
/// side's lists instead is quadratic where few elements stand against many.
class KReciprocals {
public:
    KReciprocals(const KSide& side, KSide& other)
        : mOther(other), mStarts(side.size() + 1), mFirst(other.size())
    {
        // Indices can be written from outside, so none is trusted.
        for (const auto& relations : other) {
            for (const KElement& relation : relations) {
                if (Has(side, relation.mIndex)) ++mStarts[size_t(relation.mIndex)];
            }
        }
        std::partial_sum(mStarts.begin(), mStarts.end(), mStarts.begin());
        mEntries.resize(mStarts.back());
        // Each group is filled from its end, so the first relation of a repeated pair is met last.
        for (int owner = 0; Has(other, owner); ++owner) {
            int position = 0;
            for (const KElement& relation : other[size_t(owner)]) {
                if (Has(side, relation.mIndex)) {
                    mEntries[--mStarts[size_t(relation.mIndex)]] = {owner, position};
                }
                ++position;
            }
        }
    }

    /// Makes `Find` answer for this element.
    void Select(int element)
    {
        mSelected = element;
        for (size_t i = mStarts[size_t(element)]; i < mStarts[size_t(element) + 1]; ++i) {
            const size_t owner = size_t(mEntries[i].mOwner);
            mFirst[owner] = &mOther[owner][size_t(mEntries[i].mPosition)];
        }
    }

    /// The first relation of that element of the other side to the selected one, or null.
    KElement* Find(int owner) const
    {
        KElement* relation = Has(mOther, owner) ? mFirst[size_t(owner)] : nullptr;
        return relation && relation->mIndex == mSelected ? relation : nullptr;
    }

private:
    struct KEntry {
        int mOwner;
        int mPosition;
    };

    KSide& mOther;
    std::vector<size_t> mStarts;
    std::vector<KEntry> mEntries;
    std::vector<KElement*> mFirst;
    int mSelected = -1;
};

}  // namespace

KZemWeightedMapping::KZemWeightedMapping(int sourceCount, int destinationCount)
{
    Reset(sourceCount, destinationCount);
}

void KZemWeightedMapping::Reset(int sourceCount, int destinationCount)
{
    KSide sources(size_t(std::max(sourceCount, 0)));
    KSide destinations(size_t(std::max(destinationCount, 0)));
    mElements[eSource].swap(sources);
    mElements[eDestination].swap(destinations);
}

void KZemWeightedMapping::Add(int sourceIndex, int destinationIndex, double weight)
{
    if (!Has(mElements[eSource], sourceIndex) || !Has(mElements[eDestination], destinationIndex)) return;
    mElements[eSource][size_t(sourceIndex)].push_back({destinationIndex, weight});
    mElements[eDestination][size_t(destinationIndex)].push_back({sourceIndex, weight});
}

const KZemWeightedMapping::KRelations& KZemWeightedMapping::GetRelations(ESet set, int element) const
{
    static const KRelations none;
    return Has(mElements[set], element) ? mElements[set][size_t(element)] : none;
}

int KZemWeightedMapping::GetElementCount(ESet set) const
{
    return int(mElements[set].size());
}

int KZemWeightedMapping::GetRelationCount(ESet set, int element) const
{
    return int(GetRelations(set, element).size());
}

KElement& KZemWeightedMapping::GetRelation(ESet set, int element, int relation)
{
    return mElements[set][size_t(element)][size_t(relation)];
}

const KElement& KZemWeightedMapping::GetRelation(ESet set, int element, int relation) const
{
    return mElements[set][size_t(element)][size_t(relation)];
}

int KZemWeightedMapping::GetRelationIndex(ESet set, int element, int index) const
{
    const KRelations& relations = GetRelations(set, element);
    const auto found = std::find_if(relations.begin(), relations.end(),
                                    [index](const KElement& relation) { return relation.mIndex == index; });
    return found != relations.end() ? int(found - relations.begin()) : -1;
}

double KZemWeightedMapping::GetRelationSum(ESet set, int element, bool absoluteValue) const
{
    double sum = 0.0;
    for (const KElement& relation : GetRelations(set, element)) {
        sum += absoluteValue ? std::fabs(relation.mWeight) : relation.mWeight;
    }
    return sum;
}

void KZemWeightedMapping::Normalize(ESet set, bool absoluteValue)
{
    KReciprocals reciprocals(mElements[set], mElements[set == eSource ? eDestination : eSource]);
    for (int element = 0; element < GetElementCount(set); ++element) {
        const double sum = GetRelationSum(set, element, absoluteValue);
        reciprocals.Select(element);
        for (KElement& relation : mElements[set][size_t(element)]) {
            const double weight = sum != 0.0 ? relation.mWeight / sum : 0.0;
            relation.mWeight = absoluteValue ? std::fabs(weight) : weight;
            if (KElement* reciprocal = reciprocals.Find(relation.mIndex))
                reciprocal->mWeight = relation.mWeight;
        }
    }
}

}  // namespace zemsdk_vq_infra
