#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Moves every key from t to scale × (t + shift), whatever the span: a scale of 0.5 doubles the speed.
/// `Reset` leaves shift and scale.
class ZEMSDK_API KFCurveFilterTimeShiftAndScale : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eErrorCount };

    KFCurveFilterTimeShiftAndScale();

    using KFCurveFilter::Apply;
    /// Keys that would come to the same tick stay one tick apart.
    bool Apply(KFCurve& curve) override;

    virtual KTime& GetShift() { return mShift; }
    virtual void SetShift(const KTime& shift) { mShift = shift; }

    /// A scale that isn't positive counts as 1.
    virtual double GetScale() const { return mScale; }
    virtual void SetScale(double scale) { mScale = scale; }

private:
    KTime mShift = KTime(0);
    double mScale = 1.0;
};

}  // namespace zemsdk_vq_infra
