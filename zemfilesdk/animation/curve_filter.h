#pragma once

#include <cstddef>

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurve;
class KFCurveNode;

/// Rewrites the keys of a curve, of several curves or of a tree of curve nodes, within a span of time.
///
/// ```
/// KFCurveFilterResample filter;
/// filter.SetPeriodTime(period);
/// if (!filter.Apply(curve)) puts(filter.GetLastErrorString());
/// ```
///
/// A filter may be applied any number of times. Its error record keeps the last failure until the next one;
/// the ids are those of the `EError` of each filter.
class ZEMSDK_API KFCurveFilter {
public:
    virtual ~KFCurveFilter() = default;

    /// Whether applying the filter may change something. True unless a filter knows better.
    virtual bool NeedApply(KFCurve& curve);
    virtual bool NeedApply(KFCurve** curves, int count);
    virtual bool NeedApply(KFCurveNode& node, bool recursive = true);

    virtual bool Apply(KFCurve& curve) = 0;
    /// Filters curve after curve, the children of a node before its own. True whatever the single curves
    /// answer: their failures show in the error record only.
    virtual bool Apply(KFCurve** curves, int count);
    virtual bool Apply(KFCurveNode& node, bool recursive = true);

    /// Gives the filter its defaults back, and the whole curve as its span.
    virtual void Reset();

    /// What an editor calls the filter.
    const char* GetName() const { return mName; }

    /// The span, with both ends. Either may be infinite.
    KTime& GetStartTime() { return mStart; }
    const KTime& GetStartTime() const { return mStart; }
    void SetStartTime(const KTime& time) { mStart = time; }
    KTime& GetStopTime() { return mStop; }
    const KTime& GetStopTime() const { return mStop; }
    void SetStopTime(const KTime& time) { mStop = time; }

    /// The last key at or before that end of the span, or else the first key; -1 without keys.
    int GetStartKey(const KFCurve& curve) const;
    int GetStopKey(const KFCurve& curve) const;

    KError& GetError() { return mError; }
    const KError& GetError() const { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    /// Neither the name nor the texts are copied. The span is the whole curve.
    KFCurveFilter(const char* name, const char* const* errorTexts, int errorCount);
    template <size_t count>
    KFCurveFilter(const char* name, const char* const (&errorTexts)[count])
        : KFCurveFilter(name, errorTexts, int(count))
    {
    }
    KFCurveFilter(const KFCurveFilter&) = default;
    KFCurveFilter& operator=(const KFCurveFilter&) = default;

    /// Tells a derived filter which stretch of time is done.
    virtual void UpdateProgressInformation(KTime start, KTime stop);

    /// Records a failure, with the table's text unless another is given. Always false.
    bool Fail(int id, const char* text = nullptr);

private:
    const char* mName;
    KTime mStart = KFCURVE_MINUS_INFINITE_TIME;
    KTime mStop = KFCURVE_INFINITE_TIME;
    KError mError;
};

}  // namespace zemsdk_vq_infra
