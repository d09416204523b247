#pragma once

// What NURBS curves and both kinds of NURBS surface are made of. Hosts reach it through those classes.

#include <climits>
#include <cstdint>
#include <vector>

namespace zemsdk_vq_infra {

/// An array whose length follows from other fields. It takes that length whenever it is handed out, so it is
/// never too short, and a length that a file merely claims costs no memory.
template <class T, int kNewValue>
class KZemFittedArray {
public:
    /// Null for a length below 1. The address stays while the length does.
    T* Get(int length) const
    {
        mValues.resize(length > 0 ? length : 0, T(kNewValue));
        return mValues.empty() ? nullptr : mValues.data();
    }

private:
    mutable std::vector<T> mValues;
};

using KZemKnotVector = KZemFittedArray<double, 0>;

/// How the knots and spans of a direction follow from its control points. `EForm` names the three forms; a
/// value that is none of them counts as open, and a number that no `int` holds is -1.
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

/// U or V of a NURBS surface.
template <class EForm>
struct KZemNurbsDirection {
    /// Drops the knots.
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
