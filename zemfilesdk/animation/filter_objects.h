#pragma once

#include "zemfilesdk/animation/constant_key_reducer.h"
#include "zemfilesdk/animation/matrix_converter.h"
#include "zemfilesdk/animation/resample.h"
#include "zemfilesdk/animation/time_shift_and_scale.h"
#include "zemfilesdk/animation/unroll.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

// `KZemKFCurveFilterOwner` hides `GetLastErrorID` and `GetLastErrorString` of its base class on purpose, so
// turn off the warning.
#if defined(__GNUC__) || defined(__clang__)
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Woverloaded-virtual"
#endif

/// Base class of curve filters that are objects of an SDK manager. The functions are those of
/// `KFCurveFilter`. An object of this class itself has no filter, and changes nothing.
///
/// ```
/// KZemKFCurveFilterTSS* filter = KZemKFCurveFilterTSS::Create(manager, "later");
/// filter->SetShift(shift);
/// filter->Apply(curveNode, true);
/// filter->Destroy();
/// ```
class ZEMSDK_API KZemKFCurveFilters : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemKFCurveFilters);

public:
    /// Returns the name of the filter, or null if the object has no filter. `KZemObject::GetName` returns the
    /// name of the object.
    virtual const char* GetName();

    virtual KTime& GetStartTime();
    virtual void SetStartTime(const KTime& time);
    virtual KTime& GetStopTime();
    virtual void SetStopTime(const KTime& time);
    virtual int GetStartKey(KFCurve& curve);
    virtual int GetStopKey(KFCurve& curve);

    virtual bool NeedApply(KFCurve& curve);
    virtual bool NeedApply(KFCurve** curves, int count);
    virtual bool NeedApply(KFCurveNode& node, bool recursive = true);
    virtual bool Apply(KFCurve& curve);
    virtual bool Apply(KFCurve** curves, int count);
    virtual bool Apply(KFCurveNode& node, bool recursive = true);
    virtual void Reset();

    /// Returns the error record of the filter. If the object has no filter, the record contains no error.
    virtual KError& GetError();
    /// `GetLastErrorID` and `GetLastErrorString` of this class always return -1 and null, even if the filter
    /// has recorded an error. Use `GetError` instead.
    virtual int GetLastErrorID();
    virtual char* GetLastErrorString();

private:
    KTime mTime;
    KError mNoError;
};

/// Base class of the objects that have a filter. Forwards all calls to the filter. This class has no class id
/// of its own.
template <class Filter>
class ZEMSDK_TEMPLATE_API KZemKFCurveFilterOwner : public KZemKFCurveFilters {
public:
    const char* GetName() override { return mFilter.GetName(); }

    KTime& GetStartTime() override { return mFilter.GetStartTime(); }
    void SetStartTime(const KTime& time) override { mFilter.SetStartTime(time); }
    KTime& GetStopTime() override { return mFilter.GetStopTime(); }
    void SetStopTime(const KTime& time) override { mFilter.SetStopTime(time); }
    int GetStartKey(KFCurve& curve) override { return mFilter.GetStartKey(curve); }
    int GetStopKey(KFCurve& curve) override { return mFilter.GetStopKey(curve); }

    bool NeedApply(KFCurve& curve) override { return mFilter.NeedApply(curve); }
    bool NeedApply(KFCurve** curves, int count) override { return mFilter.NeedApply(curves, count); }
    bool NeedApply(KFCurveNode& node, bool recursive = true) override
    {
        return mFilter.NeedApply(node, recursive);
    }
    bool Apply(KFCurve& curve) override { return mFilter.Apply(curve); }
    bool Apply(KFCurve** curves, int count) override { return mFilter.Apply(curves, count); }
    bool Apply(KFCurveNode& node, bool recursive = true) override { return mFilter.Apply(node, recursive); }
    void Reset() override { mFilter.Reset(); }

    KError& GetError() override { return mFilter.GetError(); }
    int GetLastErrorID() const { return mFilter.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mFilter.GetLastErrorString(); }

protected:
    KZemKFCurveFilterOwner(KZemSdkManager& manager, const char* name) : KZemKFCurveFilters(manager, name) {}

    Filter mFilter;
};

/// Removes redundant keys where curves are flat.
class ZEMSDK_API KZemKFCurveFilterConstantKeyReducer
    : public KZemKFCurveFilterOwner<KFCurveFilterConstantKeyReducer> {
    KZEM_DECLARE_OBJECT(KZemKFCurveFilterConstantKeyReducer);

public:
    double GetDerivativeTolerance() const { return mFilter.GetDerivativeTolerance(); }
    void SetDerivativeTolerance(double tolerance) { mFilter.SetDerivativeTolerance(tolerance); }
    double GetValueTolerance() const { return mFilter.GetValueTolerance(); }
    void SetValueTolerance(double tolerance) { mFilter.SetValueTolerance(tolerance); }

    void SetTranslationThreshold(double threshold) { mFilter.SetTranslationThreshold(threshold); }
    void SetRotationThreshold(double threshold) { mFilter.SetRotationThreshold(threshold); }
    void SetScalingThreshold(double threshold) { mFilter.SetScalingThreshold(threshold); }
    void SetDefaultThreshold(double threshold) { mFilter.SetDefaultThreshold(threshold); }

    bool GetKeepFirstAndLastKeys() const { return mFilter.GetKeepFirstAndLastKeys(); }
    void SetKeepFirstAndLastKeys(bool keep) { mFilter.SetKeepFirstAndLastKeys(keep); }
    bool GetKeepOneKey() const { return mFilter.GetKeepOneKey(); }
    void SetKeepOneKey(bool keep) { mFilter.SetKeepOneKey(keep); }
};

/// Recalculates the transform curves of a node for new pivots, offsets and rotation orders, so that the
/// animation of the node looks the same as before.
class ZEMSDK_API KZemKFCurveFilterMatrixConverter
    : public KZemKFCurveFilterOwner<KFCurveFilterMatrixConverter> {
    KZEM_DECLARE_OBJECT(KZemKFCurveFilterMatrixConverter);

public:
    using EMatrixID = KFCurveFilterMatrixConverter::EMatrixID;

    void SetSourceMatrix(EMatrixID id, const KZemXMatrix& matrix) { mFilter.SetSourceMatrix(id, matrix); }
    void GetSourceMatrix(EMatrixID id, KZemXMatrix& matrix) const { mFilter.GetSourceMatrix(id, matrix); }
    void SetDestMatrix(EMatrixID id, const KZemXMatrix& matrix) { mFilter.SetDestMatrix(id, matrix); }
    void GetDestMatrix(EMatrixID id, KZemXMatrix& matrix) const { mFilter.GetDestMatrix(id, matrix); }
    void SetSrcRotateOrder(int order) { mFilter.SetSrcRotateOrder(order); }
    void SetDestRotateOrder(int order) { mFilter.SetDestRotateOrder(order); }

    KTime GetResamplingPeriod() const { return mFilter.GetResamplingPeriod(); }
    void SetResamplingPeriod(const KTime& period) { mFilter.SetResamplingPeriod(period); }
    bool GetResamplingOnFrameRateMultiple() const { return mFilter.GetResamplingOnFrameRateMultiple(); }
    void SetResamplingOnFrameRateMultiple(bool on) { mFilter.SetResamplingOnFrameRateMultiple(on); }
    bool GetGenerateLastKeyExactlyAtEndTime() const { return mFilter.GetGenerateLastKeyExactlyAtEndTime(); }
    void SetGenerateLastKeyExactlyAtEndTime(bool on) { mFilter.SetGenerateLastKeyExactlyAtEndTime(on); }
    bool GetResampleTranslation() const { return mFilter.GetResampleTranslation(); }
    void SetResampleTranslation(bool on) { mFilter.SetResampleTranslation(on); }

    bool GetApplyUnroll() const { return mFilter.GetApplyUnroll(); }
    void SetApplyUnroll(bool apply) { mFilter.SetApplyUnroll(apply); }
    bool GetApplyConstantKeyReducer() const { return mFilter.GetApplyConstantKeyReducer(); }
    void SetApplyConstantKeyReducer(bool apply) { mFilter.SetApplyConstantKeyReducer(apply); }
    bool GetForceApply() const { return mFilter.GetForceApply(); }
    void SetForceApply(bool force) { mFilter.SetForceApply(force); }
};

/// Replaces the keys of curves with samples at regular intervals.
class ZEMSDK_API KZemKFCurveFilterResample : public KZemKFCurveFilterOwner<KFCurveFilterResample> {
    KZEM_DECLARE_OBJECT(KZemKFCurveFilterResample);

public:
    KTime GetPeriodTime() const { return mFilter.GetPeriodTime(); }
    void SetPeriodTime(const KTime& period) { mFilter.SetPeriodTime(period); }
    bool GetKeysOnFrame() const { return mFilter.GetKeysOnFrame(); }
    bool GetIntelligentMode() const { return mFilter.GetIntelligentMode(); }
    void SetIntelligentMode(bool intelligent) { mFilter.SetIntelligentMode(intelligent); }
};

/// Shifts and scales the times of keys.
class ZEMSDK_API KZemKFCurveFilterTSS : public KZemKFCurveFilterOwner<KFCurveFilterTimeShiftAndScale> {
    KZEM_DECLARE_OBJECT(KZemKFCurveFilterTSS);

public:
    KTime& GetShift() { return mFilter.GetShift(); }
    void SetShift(const KTime& shift) { mFilter.SetShift(shift); }
    double GetScale() const { return mFilter.GetScale(); }
    void SetScale(double scale) { mFilter.SetScale(scale); }
};

/// Removes jumps from Euler angles. Replaces the angles of each key with those that describe the same
/// rotation and are closest to the angles of the previous key.
class ZEMSDK_API KZemKFCurveFilterUnroll : public KZemKFCurveFilterOwner<KFCurveFilterUnroll> {
    KZEM_DECLARE_OBJECT(KZemKFCurveFilterUnroll);

public:
    double GetQualityTolerance() const { return mFilter.GetQualityTolerance(); }
    void SetQualityTolerance(double tolerance) { mFilter.SetQualityTolerance(tolerance); }
    bool GetTestForPath() const { return mFilter.GetTestForPath(); }
    void SetTestForPath(bool test) { mFilter.SetTestForPath(test); }
};

#if defined(__GNUC__) || defined(__clang__)
#pragma GCC diagnostic pop
#endif

}  // namespace zemsdk_vq_infra
