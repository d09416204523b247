#pragma once

// The knots of NURBS curves and surfaces. Hosts access them through `KZemNurbsCurve`, `KZemNurb` and
// `KZemNurbsSurface`.

#include <climits>
#include <cstdint>
#include <vector>

namespace zemsdk_vq_infra {

/// An array whose length depends on other values, such as the order of a surface. `Get` expects the current
/// length and resizes the array. So if a file contains a wrong, very large order, no memory is allocated
/// until the array is used.
template <class T, int kNewValue>
class KZemFittedArray {
public:
    /// Resizes the array to `length` and returns its first element, or null if `length` is below 1. The
    /// pointer is valid until you call this function with another length.
    T* Get(int length) const
    {
        mValues.resize(length > 0 ? length : 0, T(kNewValue));
        return mValues.empty() ? nullptr : mValues.data();
    }

private:
    mutable std::vector<T> mValues;
};

using KZemKnotVector = KZemFittedArray<double, 0>;

/// Calculates the number of knots and spans from the number of control points and the order. `EForm` is an
/// enumeration with `eOpen`, `eClosed` and `ePeriodic`. Other values count as open. If a result doesn't fit
/// into an `int`, the functions return -1.
template <class EForm>
struct KZemKnotRule {
    static int CountKnots(EForm form, int64_t count, int64_t order)
    {
        if (form == EForm::ePeriodic) return Narrow(count + 2 * order - 1);
        return Narrow(count + order + (form == EForm::eClosed));
    }

    static int CountSpans(EForm form, int64_t count, int64_t order)
    {
        if (form == EForm::ePeriodic) return Narrow(count);
        return Narrow(count - order + 1 + (form == EForm::eClosed));
    }

private:
    static int Narrow(int64_t number) { return number < INT_MIN || number > INT_MAX ? -1 : int(number); }
};

/// The order, knots and other data of one direction of a NURBS surface, U or V.
template <class EForm>
struct KZemNurbsDirection {
    /// Sets the number of control points, and whether the direction is open, closed or periodic. Resets all
    /// knots to 0.
    void Init(int count, EForm form)
    {
        mCount = count;
        mForm = form;
        mKnots = {};
    }

    int GetKnotCount() const { return KZemKnotRule<EForm>::CountKnots(mForm, mCount, mOrder); }
    int GetSpanCount() const { return KZemKnotRule<EForm>::CountSpans(mForm, mCount, mOrder); }
    double* GetKnots() const { return mKnots.Get(GetKnotCount()); }

    int mOrder = 0;
    int mCount = 0;
    int mStep = 0;
    EForm mForm = EForm::eOpen;
    KZemKnotVector mKnots;
};

}  // namespace zemsdk_vq_infra
