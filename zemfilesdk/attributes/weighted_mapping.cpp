#include "zemfilesdk/attributes/weighted_mapping.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zemsdk_vq_infra {

namespace {

using KElement = KZemWeightedMapping::KElement;
using KSide = std::vector<std::vector<KElement>>;

bool Has(const KSide& side, int element)
{
    return element >= 0 && size_t(element) < side.size();
}

/// Finds the copy of a relation in the other set. Since `Normalize` visits the elements in ascending order,
/// each list of relations has to be traversed only once. A new search for each relation would take quadratic
/// time if a few elements are related to many others.
class KReciprocals {
public:
    explicit KReciprocals(KSide& side) : mSide(side), mWalks(side.size())
    {
        const auto byIndex = [](const KElement& a, const KElement& b) { return a.mIndex < b.mIndex; };
        for (size_t owner = 0; owner < side.size(); ++owner) {
            const std::vector<KElement>& relations = side[owner];
            if (std::is_sorted(relations.begin(), relations.end(), byIndex)) continue;
            const size_t start = mWalks[owner].mOrderStart = mOrders.size();
            for (size_t i = 0; i < relations.size(); ++i) mOrders.push_back({relations[i].mIndex, int(i)});
            std::sort(mOrders.begin() + std::ptrdiff_t(start), mOrders.end());
        }
    }

    /// Returns the first relation of `owner` to the element `index`, or null if there is none. For each
    /// owner, `index` must not be lower than in the previous call.
    KElement* Find(int owner, int index)
    {
        // Hosts can write any index to a relation, so check that the element exists.
        if (!Has(mSide, owner)) return nullptr;
        std::vector<KElement>& relations = mSide[size_t(owner)];
        auto& [step, start] = mWalks[size_t(owner)];
        for (; step < relations.size(); ++step) {
            KElement& relation = relations[start == kInOrder ? step : size_t(mOrders[start + step].second)];
            if (relation.mIndex >= index) return relation.mIndex == index ? &relation : nullptr;
        }
        return nullptr;
    }

private:
    static constexpr size_t kInOrder = size_t(-1);

    struct KWalk {
        size_t mStep = 0;
        size_t mOrderStart = kInOrder;
    };

    KSide& mSide;
    std::vector<KWalk> mWalks;
    /// For each list that isn't sorted by index: the indices in ascending order, with the positions of their
    /// relations in the list.
    std::vector<std::pair<int, int>> mOrders;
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
    static const auto& none = *new KRelations;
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
    KReciprocals reciprocals(mElements[set == eSource ? eDestination : eSource]);
    for (int element = 0; element < GetElementCount(set); ++element) {
        const double sum = GetRelationSum(set, element, absoluteValue);
        for (KElement& relation : mElements[set][size_t(element)]) {
            const double weight = sum != 0.0 ? relation.mWeight / sum : 0.0;
            relation.mWeight = absoluteValue ? std::fabs(weight) : weight;
            if (KElement* reciprocal = reciprocals.Find(relation.mIndex, element))
                reciprocal->mWeight = relation.mWeight;
        }
    }
}

}  // namespace zemsdk_vq_infra
