#pragma once

#include <array>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

class KFCurveFilter;
class KFCurveNode;

/// Copies of the three curves of a rotation, for a filter to work on.
class KEulerCurves {
public:
    using Sources = std::array<KFCurve*, 3>;

    /// Whether angles can be reckoned with: they are numbers, and small enough to tell degrees apart.
    static bool AreUsable(const KgeRVector& angles);
    static double GetSquareDistance(const KgeRVector& a, const KgeRVector& b);

    /// Turns angles into those of the same rotation that are nearest to a reference. True when that is the
    /// other triple, whose middle angle runs the other way.
    static bool SelectNearest(KgeRVector& angles, const KgeRVector& reference, int order);

    /// Applies a filter to a rotation node that borrows three curves.
    static bool ApplyAsNode(KFCurveFilter& filter, KFCurve* const* curves, int order);

    /// The node and its curves must outlive this.
    KEulerCurves(const KFCurveNode& node, const Sources& sources);

    KFCurve& operator[](int axis) { return mCurves[axis]; }

    bool AreInSync();
    void Synchronize();

    /// The values of one key of curves that are in sync.
    KgeRVector GetAngles(int index) const;

    /// Puts the keys from `start` to `stop`, where all three curves have one, in place of the node's. The
    /// angles at the start must be the node's unless it has no key before. Outside the span the node turns as
    /// it did, and the angles behind it go on from the new ones without a jump.
    void WriteBack(KTime start, KTime stop);

private:
    const KFCurveNode& mNode;
    Sources mSources;
    KFCurve mCurves[3];
};

}  // namespace zemsdk_vq_infra
