#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Moves all keys from time `t` to `scale * (t + shift)`, even those outside the time span of the filter. For
/// example, a scale of 0.5 doubles the speed. `Reset` doesn't change the shift and the scale.
class ZEMSDK_API KFCurveFilterTimeShiftAndScale : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eErrorCount };

    KFCurveFilterTimeShiftAndScale();

    using KFCurveFilter::Apply;
    /// Keys that would get the same time are placed one tick apart.
    bool Apply(KFCurve& curve) override;

    virtual KTime& GetShift() { return mShift; }
    virtual void SetShift(const KTime& shift) { mShift = shift; }

    /// A scale of 0 or less counts as 1, which is the default.
    virtual double GetScale() const { return mScale; }
    virtual void SetScale(double scale) { mScale = scale; }

private:
    KTime mShift = KTime(0);
    double mScale = 1.0;
};

}  // namespace zemsdk_vq_infra
