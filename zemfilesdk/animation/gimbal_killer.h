#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Makes a rotation with three Euler angles take the shortest path between its keys, and adds the keys that
/// are necessary for this.
class ZEMSDK_API KFCurveFilterGimbleKiller : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eNotThreeCurves, eNotRotationNode, eErrorCount };

    KFCurveFilterGimbleKiller();

    /// Always fails, because the filter needs three curves.
    bool Apply(KFCurve& curve) override;
    /// Filters the curves of the X, Y and Z angles, which are applied in this order. Fails unless `count` is
    /// 3.
    bool Apply(KFCurve** curves, int count) override;
    /// Filters a rotation node with the channels "X", "Y" and "Z". Ignores `recursive`.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// Whether to add missing keys first, so that all three curves have keys at the same times. If false, the
    /// filter fails for curves with keys at different times. The default is true.
    bool GetApplyKeySyncFilter() const { return mApplyKeySyncFilter; }
    void SetApplyKeySyncFilter(bool apply) { mApplyKeySyncFilter = apply; }

private:
    bool mApplyKeySyncFilter = true;
};

}  // namespace zemsdk_vq_infra
