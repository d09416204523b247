#pragma once

#include <cstddef>

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurve;
class KFCurveNode;

/// Base class of the filters, which change the keys of curves. You can apply a filter to a curve, to several
/// curves, or to a tree of curve nodes, and limit it to a time span.
///
/// ```
/// KFCurveFilterResample filter;
/// filter.SetPeriodTime(period);
/// if (!filter.Apply(curve)) puts(filter.GetLastErrorString());
/// ```
///
/// You can apply a filter any number of times. If it fails, `GetLastErrorID` returns a value of the
/// enumeration `EError` in the class of the filter. A later success doesn't clear the error. Before the first
/// error, the id is -1.
class ZEMSDK_API KFCurveFilter {
public:
    virtual ~KFCurveFilter() = default;

    /// Whether the filter might change the curve. Filters that don't check this return true.
    virtual bool NeedApply(KFCurve& curve);
    virtual bool NeedApply(KFCurve** curves, int count);
    virtual bool NeedApply(KFCurveNode& node, bool recursive = true);

    virtual bool Apply(KFCurve& curve) = 0;
    /// Applies the filter to each curve. The base class returns true even if some curves fail, so check
    /// `GetLastErrorID`.
    virtual bool Apply(KFCurve** curves, int count);
    /// Applies the filter to the curve of `node`. If `recursive` is true, filters the curves of its
    /// descendants first. The base class returns true even if some curves fail, so check `GetLastErrorID`.
    virtual bool Apply(KFCurveNode& node, bool recursive = true);

    /// Resets all settings to their defaults, and the time span to the whole curve.
    virtual void Reset();

    /// Returns the name that an editor shows for the filter.
    const char* GetName() const { return mName; }

    /// The filter is applied from the start time to the stop time, including both. By default, these times
    /// are infinite, and the filter changes the whole curve.
    KTime& GetStartTime() { return mStart; }
    const KTime& GetStartTime() const { return mStart; }
    void SetStartTime(const KTime& time) { mStart = time; }
    KTime& GetStopTime() { return mStop; }
    const KTime& GetStopTime() const { return mStop; }
    void SetStopTime(const KTime& time) { mStop = time; }

    /// `GetStartKey` and `GetStopKey` return the index of the last key at or before the start or stop time,
    /// or 0 if there is no such key. They return -1 if the curve has no keys.
    int GetStartKey(const KFCurve& curve) const;
    int GetStopKey(const KFCurve& curve) const;

    KError& GetError() { return mError; }
    const KError& GetError() const { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    /// `errorTexts` contains a text for each error id. The filter doesn't copy `name` and `errorTexts`, so
    /// both must outlive it.
    KFCurveFilter(const char* name, const char* const* errorTexts, int errorCount);
    template <size_t count>
    KFCurveFilter(const char* name, const char* const (&errorTexts)[count])
        : KFCurveFilter(name, errorTexts, int(count))
    {
    }
    KFCurveFilter(const KFCurveFilter&) = default;
    KFCurveFilter& operator=(const KFCurveFilter&) = default;

    /// Filters can call this function to report that the keys from `start` to `stop` are finished. Override
    /// it to show the progress.
    virtual void UpdateProgressInformation(KTime start, KTime stop);

    /// Stores an error and returns false. If `text` is null, uses the text from `errorTexts`.
    bool Fail(int id, const char* text = nullptr);

private:
    const char* mName;
    KTime mStart = KFCURVE_MINUS_INFINITE_TIME;
    KTime mStop = KFCURVE_INFINITE_TIME;
    KError mError;
};

}  // namespace zemsdk_vq_infra
