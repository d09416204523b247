#pragma once

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Replaces the keys within the time span of the filter with samples at a fixed period, and adds a sample at
/// the end of the span.
class ZEMSDK_API KFCurveFilterResample : public KFCurveFilter {
public:
    enum EError { eBadPeriod, eBadInterval, eErrorCount };

    KFCurveFilterResample();

    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// If the node is a rotation that is interpolated with quaternions, its three angles are sampled
    /// together.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// Whether the first sample is moved forward from the start time to the next multiple of the period. It
    /// isn't moved if the start time is negative or less than one period after time 0. The default is false.
    virtual void SetKeysOnFrame(bool keysOnFrame) { mKeysOnFrame = keysOnFrame; }
    virtual bool GetKeysOnFrame() const { return mKeysOnFrame; }

    /// The time between two samples. The default is one frame of the global time mode.
    virtual KTime GetPeriodTime() const { return mPeriod; }
    virtual void SetPeriodTime(const KTime& period) { mPeriod = period; }

    /// Whether each sample gets the interpolation and tangent mode that the curve had at this time. By
    /// default, all samples are cubic and have automatic tangents.
    bool GetIntelligentMode() const { return mIntelligentMode; }
    void SetIntelligentMode(bool intelligent) { mIntelligentMode = intelligent; }

private:
    void SampleRotation(KFCurveNode& node, KFCurve* const* curves);

    bool mKeysOnFrame = false;
    KTime mPeriod;
    bool mIntelligentMode = false;
};

}  // namespace zemsdk_vq_infra
