#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Replaces the keys of the span by samples at a fixed period, and one at its end.
class ZEMSDK_API KFCurveFilterResample : public KFCurveFilter {
public:
    enum EError { eBadPeriod, eBadInterval, eErrorCount };

    KFCurveFilterResample();

    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// Where quaternions lead a rotation from key to key, the samples of its three angles are taken together.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// Whether a start beyond the first period moves on to the next multiple of the period.
    virtual void SetKeysOnFrame(bool keysOnFrame) { mKeysOnFrame = keysOnFrame; }
    virtual bool GetKeysOnFrame() const { return mKeysOnFrame; }

    /// By default one frame of the global time mode.
    virtual KTime GetPeriodTime() const { return mPeriod; }
    virtual void SetPeriodTime(const KTime& period) { mPeriod = period; }

    /// Whether samples take the kind of the keys that they replace, and are not all automatic.
    bool GetIntelligentMode() const { return mIntelligentMode; }
    void SetIntelligentMode(bool intelligent) { mIntelligentMode = intelligent; }

private:
    void SampleRotation(KFCurveNode& node, KFCurve* const* curves);

    bool mKeysOnFrame = false;
    KTime mPeriod;
    bool mIntelligentMode = false;
};

}  // namespace zemsdk_vq_infra
