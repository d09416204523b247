#pragma once

#include <array>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

class KFCurveFilter;
class KFCurveNode;

/// Copies of the X, Y and Z curves of a rotation. A filter changes these copies, and then writes them back.
class KEulerCurves {
public:
    using Sources = std::array<KFCurve*, 3>;

    /// Whether filters can use the angles. They must be numbers from -1e9 to 1e9, because larger ones are too
    /// imprecise.
    static bool AreUsable(const KgeRVector& angles);
    static double GetSquareDistance(const KgeRVector& a, const KgeRVector& b);

    /// Replaces Euler angles with those that describe the same rotation and are closest to `reference`.
    /// Returns true if this subtracts the middle angle of the rotation order from 180 degrees. The caller
    /// must then negate the slopes of the middle angle.
    static bool SelectNearest(KgeRVector& angles, const KgeRVector& reference, int order);

    /// Puts three curves into a temporary rotation node, and applies a filter to this node. Returns the
    /// result of the filter.
    static bool ApplyAsNode(KFCurveFilter& filter, KFCurve* const* curves, int order);

    /// The node and the original curves must outlive this object.
    KEulerCurves(const KFCurveNode& node, const Sources& sources);

    KFCurve& operator[](int axis) { return mCurves[axis]; }

    /// Whether all three copies have keys at the same times.
    bool AreInSync();
    void Synchronize();

    /// Returns the angles at a key. All three copies must have keys at the same times.
    KgeRVector GetAngles(int index) const;

    /// Replaces the keys of the original curves from `start` to `stop` with those of the copies. All copies
    /// need a key at both times. If the original curves have keys before `start`, the copies must still have
    /// the original angles at `start`.
    ///
    /// Outside the span, the rotation stays the same. If the angles would jump at `stop`, the later angles
    /// are replaced with others that describe the same rotation, such as 370 degrees instead of 10.
    void WriteBack(KTime start, KTime stop);

private:
    const KFCurveNode& mNode;
    Sources mSources;
    KFCurve mCurves[3];
};

}  // namespace zemsdk_vq_infra
