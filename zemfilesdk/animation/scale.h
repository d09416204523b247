#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Multiplies a curve by a factor: the values and slopes of the keys from `GetStartKey` to `GetStopKey`, and
/// `KFCurve::GetValue`, the value of a curve without keys.
class ZEMSDK_API KFCurveFilterScale : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eErrorCount };

    KFCurveFilterScale();

    using KFCurveFilter::Apply;
    /// Fails if the factor is 1, or if it is 0, which is the default.
    bool Apply(KFCurve& curve) override;
    void Reset() override;

    double GetScale() const { return mScale; }
    void SetScale(double scale) { mScale = scale; }

private:
    double mScale = 0.0;
};

}  // namespace zemsdk_vq_infra
