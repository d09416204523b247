#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Multiplies the keys from the start key to the stop key, with their slopes, and the value of the curve.
class ZEMSDK_API KFCurveFilterScale : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eErrorCount };

    KFCurveFilterScale();

    using KFCurveFilter::Apply;
    /// Refuses the factors 0 and 1.
    bool Apply(KFCurve& curve) override;
    void Reset() override;

    double GetScale() const { return mScale; }
    void SetScale(double scale) { mScale = scale; }

private:
    double mScale = 0.0;
};

}  // namespace zemsdk_vq_infra
