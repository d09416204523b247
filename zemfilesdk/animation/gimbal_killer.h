#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Makes three Euler angles follow the shortest rotation from key to key, with more keys where that takes
/// them.
class ZEMSDK_API KFCurveFilterGimbleKiller : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eNotThreeCurves, eNotRotationNode, eErrorCount };

    KFCurveFilterGimbleKiller();

    /// A single curve is refused.
    bool Apply(KFCurve& curve) override;
    /// X, Y and Z, in the order XYZ.
    bool Apply(KFCurve** curves, int count) override;
    /// The flag means nothing.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// Without it, curves whose keys lie at different times are refused.
    bool GetApplyKeySyncFilter() const { return mApplyKeySyncFilter; }
    void SetApplyKeySyncFilter(bool apply) { mApplyKeySyncFilter = apply; }

private:
    bool mApplyKeySyncFilter = true;
};

}  // namespace zemsdk_vq_infra
