#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Adds keys to a group of curves within the time span of the filter, so that all curves have keys at the
/// same times. Each new key has the value that its curve had at this time.
class ZEMSDK_API KFCurveFilterKeySync : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eMultipleKeyCount, eUnsynchedKeys, eTooManyCurves, eErrorCount };

    static constexpr int kMaxCurveCount = 20;

    KFCurveFilterKeySync();

    /// The `NeedApply` functions return whether the curves have keys at different times, even outside the
    /// time span of the filter. The error record describes the difference. The functions always return false
    /// for a single curve, and for a node with more than `kMaxCurveCount` children.
    bool NeedApply(KFCurve& curve) override;
    bool NeedApply(KFCurve** curves, int count) override;
    bool NeedApply(KFCurveNode& node, bool recursive = true) override;

    /// The `Apply` functions fail unless there are 2 to `kMaxCurveCount` curves. For a node, they synchronize
    /// the curves of its direct children, and ignore `recursive`.
    bool Apply(KFCurve& curve) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurveNode& node, bool recursive = true) override;
};

}  // namespace zemsdk_vq_infra
