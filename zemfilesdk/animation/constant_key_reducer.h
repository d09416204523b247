#pragma once

#include <vector>

#include "zemfilesdk/animation/curve_filter.h"

namespace zemsdk_vq_infra {

/// Removes keys where a curve is constant, unless this would change the curve by more than twice the value
/// tolerance.
class ZEMSDK_API KFCurveFilterConstantKeyReducer : public KFCurveFilter {
public:
    enum EError { eNoKey, eLeftUnchanged, eErrorCount };

    KFCurveFilterConstantKeyReducer();

    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// Filters the curves of a node. The tolerance depends on the name of the node: for example, "Lcl
    /// Rotation" has the tolerance `GetRotationThreshold`. `GetValueTolerance` isn't used. Returns false and
    /// does nothing if the node uses quaternions, or if all keys have constant interpolation.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// The filter stores this tolerance for the host, but doesn't use it.
    double GetDerivativeTolerance() const { return mSettings.mDerivativeTolerance; }
    void SetDerivativeTolerance(double tolerance) { mSettings.mDerivativeTolerance = tolerance; }
    /// Values that differ by no more than this tolerance count as constant.
    double GetValueTolerance() const { return mSettings.mValueTolerance; }
    void SetValueTolerance(double tolerance) { mSettings.mValueTolerance = tolerance; }

    /// The value tolerances for curve nodes. The name of the node or of its parent selects one of them: for
    /// example, "Lcl Translation" and "T" select the translation threshold. Nodes with other names use the
    /// default threshold.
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
    /// Whether a constant curve keeps its first key. Otherwise all its keys are removed.
    bool GetKeepOneKey() const { return mSettings.mKeepOneKey; }
    void SetKeepOneKey(bool keep) { mSettings.mKeepOneKey = keep; }
    /// Whether to keep cubic keys whose tangents aren't automatic.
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
