#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Gives each curve of a group a key wherever one of them has a key within the span, with the value that the
/// curve had there.
class ZEMSDK_API KFCurveFilterKeySync : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eMultipleKeyCount, eUnsynchedKeys, eTooManyCurves, eErrorCount };

    static constexpr int kMaxCurveCount = 20;

    KFCurveFilterKeySync();

    /// Whether the times of the keys differ anywhere, within the span or not. The error record tells how.
    bool NeedApply(KFCurve& curve) override;
    bool NeedApply(KFCurve** curves, int count) override;
    bool NeedApply(KFCurveNode& node, bool recursive = true) override;

    /// A group has two curves at least. That of a node is made of the curves that its children have; the
    /// flag means nothing.
    bool Apply(KFCurve& curve) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurveNode& node, bool recursive = true) override;
};

}  // namespace zemsdk_vq_infra
