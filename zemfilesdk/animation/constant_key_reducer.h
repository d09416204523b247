#pragma once

#include <vector>

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Removes the keys inside the flat stretches of a curve, but for those without which the curve would
/// move by more than twice the value tolerance.
class ZEMSDK_API KFCurveFilterConstantKeyReducer : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eErrorCount };

    KFCurveFilterConstantKeyReducer();

    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// Takes the threshold of each channel as the tolerance. False for quaternions and for a node whose keys
    /// are all constant.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// Kept for the host; no comparison reads it.
    double GetDerivativeTolerance() const { return mSettings.mDerivativeTolerance; }
    void SetDerivativeTolerance(double tolerance) { mSettings.mDerivativeTolerance = tolerance; }
    /// How far up or down the keys of a flat stretch may lie.
    double GetValueTolerance() const { return mSettings.mValueTolerance; }
    void SetValueTolerance(double tolerance) { mSettings.mValueTolerance = tolerance; }

    /// The tolerances for the channels of a node, by its name or that of its parent.
    double GetTranslationThreshold() const { return mSettings.mTranslationThreshold; }
    void SetTranslationThreshold(double threshold) { mSettings.mTranslationThreshold = threshold; }
    double GetRotationThreshold() const { return mSettings.mRotationThreshold; }
    void SetRotationThreshold(double threshold) { mSettings.mRotationThreshold = threshold; }
    double GetScalingThreshold() const { return mSettings.mScalingThreshold; }
    void SetScalingThreshold(double threshold) { mSettings.mScalingThreshold = threshold; }
    double GetDefaultThreshold() const { return mSettings.mDefaultThreshold; }
    void SetDefaultThreshold(double threshold) { mSettings.mDefaultThreshold = threshold; }

    bool GetKeepFirstAndLastKeys() const { return mSettings.mKeepFirstAndLastKeys; }
    void SetKeepFirstAndLastKeys(bool keep) { mSettings.mKeepFirstAndLastKeys = keep; }
    /// Whether a curve that is flat throughout keeps its first key.
    bool GetKeepOneKey() const { return mSettings.mKeepOneKey; }
    void SetKeepOneKey(bool keep) { mSettings.mKeepOneKey = keep; }
    /// Whether cubic keys stay unless they are automatic.
    void SetKeepNotPureAutoKeys(bool keep) { mSettings.mKeepNotPureAutoKeys = keep; }

private:
    void RemoveRuns(KFCurve& curve, int lowest, int highest, const std::vector<bool>& isSpared) const;

    struct Settings {
        double mDerivativeTolerance = 0.009;
        double mValueTolerance = 0.009;
        double mTranslationThreshold = 9e-05;
        double mRotationThreshold = 0.009;
        double mScalingThreshold = 0.004;
        double mDefaultThreshold = 0.009;
        bool mKeepFirstAndLastKeys = false;
        bool mKeepOneKey = false;
        bool mKeepNotPureAutoKeys = true;
    };

    Settings mSettings;
};

}  // namespace zemsdk_vq_infra
