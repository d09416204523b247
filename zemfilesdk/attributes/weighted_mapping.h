#pragma once

#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Which elements of one set correspond to which of another, each pair with a weight: the control points of a
/// surface and those of the mesh that was made from it, for example.
///
/// Every relation is kept on both sides. An element that a side doesn't have counts as one without relations.
class ZEMSDK_API KZemWeightedMapping {
public:
    enum ESet : int {
        eSource = 0,
        eDestination = 1,
    };

    /// A relation as one of its sides sees it.
    struct KElement {
        /// The element on the other side.
        int mIndex;
        double mWeight;
    };

    KZemWeightedMapping(int sourceCount, int destinationCount);

    /// Drops every relation. A negative count is 0.
    void Reset(int sourceCount, int destinationCount);
    /// A pair may come more than once. A relation with an index outside its side is ignored.
    void Add(int sourceIndex, int destinationIndex, double weight);

    int GetElementCount(ESet set) const;
    int GetRelationCount(ESet set, int element) const;
    /// The relation must exist. Writing to it changes this side only.
    KElement& GetRelation(ESet set, int element, int relation);
    const KElement& GetRelation(ESet set, int element, int relation) const;
    /// The element's first relation to `index` of the other side, or -1.
    int GetRelationIndex(ESet set, int element, int index) const;
    double GetRelationSum(ESet set, int element, bool absoluteValue) const;

    /// Divides the weights of each element of the side by their sum, or makes them 0 where that is 0. The
    /// other side follows; of a repeated pair its first relation gets the last weight, and the others stay.
    void Normalize(ESet set, bool absoluteValue);

private:
    using KRelations = std::vector<KElement>;

    const KRelations& GetRelations(ESet set, int element) const;

    std::vector<KRelations> mElements[2];
};

}  // namespace zemsdk_vq_infra
