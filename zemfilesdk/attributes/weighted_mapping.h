#pragma once

#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Relates the elements of a source set to those of a destination set. Each relation has a weight. For
/// example, the sets can be the control points of a NURBS surface and of a mesh that was created from it.
///
/// Each set stores its own copy of all relations.
class ZEMSDK_API KZemWeightedMapping {
public:
    enum ESet : int {
        eSource = 0,
        eDestination = 1,
    };

    /// A relation of an element, as it is stored in one of the two sets.
    struct KElement {
        /// The index of the related element in the other set.
        int mIndex;
        double mWeight;
    };

    KZemWeightedMapping(int sourceCount, int destinationCount);

    /// Removes all relations, and sets the number of elements in each set. Treats negative numbers as 0.
    void Reset(int sourceCount, int destinationCount);
    /// Adds a relation, even if the two elements are already related. Does nothing if an index is out of
    /// range.
    void Add(int sourceIndex, int destinationIndex, double weight);

    int GetElementCount(ESet set) const;
    /// Returns the number of relations of an element, or 0 if there is no such element.
    int GetRelationCount(ESet set, int element) const;
    /// Returns a relation of an element. The relation must exist. Changes to it don't affect the copy in the
    /// other set.
    KElement& GetRelation(ESet set, int element, int relation);
    const KElement& GetRelation(ESet set, int element, int relation) const;
    /// Returns the index of the first relation of `element` to the element `index` of the other set. Returns
    /// -1 if there is none.
    int GetRelationIndex(ESet set, int element, int index) const;
    /// Returns the sum of the weights of an element, or of their absolute values if `absoluteValue` is true.
    /// Returns 0 if there is no such element.
    double GetRelationSum(ESet set, int element, bool absoluteValue) const;

    /// Divides the weights of each element in `set` by their sum, or sets them to 0 if the sum is 0. If
    /// `absoluteValue` is true, uses the absolute values of the weights.
    ///
    /// Also updates the copies in the other set. If two elements are related several times, only the first
    /// copy changes, and gets the last of the new weights.
    void Normalize(ESet set, bool absoluteValue);

private:
    using KRelations = std::vector<KElement>;

    const KRelations& GetRelations(ESet set, int element) const;

    std::vector<KRelations> mElements[2];
};

}  // namespace zemsdk_vq_infra
