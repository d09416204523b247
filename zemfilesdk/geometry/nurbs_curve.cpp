#include "zemfilesdk/geometry/nurbs_curve.h"

#include <algorithm>

#include "zemfilesdk/geometry/clone_p.h"
#include "zemfilesdk/geometry/control_points_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemNurbsCurve);

namespace {

/// Whether all knots are equal. Returns false if one is NaN, which isn't even equal to itself.
bool AreEqual(const double* knots, int count)
{
    return std::all_of(knots, knots + count, [knots](double knot) { return knot == knots[0]; });
}

}  // namespace

KZemNurbsCurve::KZemNurbsCurve(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}

KZemNurbsCurve::~KZemNurbsCurve() = default;

void KZemNurbsCurve::Destruct(bool recursive, bool dependents)
{
    Reset();
    KZemGeometry::Destruct(recursive, dependents);
}

KZemNurbsCurve& KZemNurbsCurve::operator=(const KZemNurbsCurve& other)
{
    if (this == &other) return *this;
    mKnots = other.mKnots;
    mType = other.mType;
    mOrder = other.mOrder;
    mDimension = other.mDimension;
    KZemGeometry::operator=(other);
    return *this;
}

KZemObject* KZemNurbsCurve::Clone(KZemObject* container, ECloneType type) const
{
    return CloneGeometry(*this, container, type);
}

KString KZemNurbsCurve::GetTypeName() const
{
    return "NurbsCurve";
}

KStringList KZemNurbsCurve::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemNurbsCurve::GetAttributeType() const
{
    return eNurbsCurve;
}

void KZemNurbsCurve::Reset()
{
    mKnots = {};
    mOrder = kNoOrder;
}

void KZemNurbsCurve::InitControlPoints(int count, EType type)
{
    if (!ContentEnsure()) return;
    mType = type;
    InitControlPoints(std::max(count, 0));
    mKnots = {};
}

int KZemNurbsCurve::GetSpanCount() const
{
    const int count = GetControlPointsCount();
    return count > 0 ? KZemKnotRule<EType>::CountSpans(mType, count, mOrder) : -1;
}

int KZemNurbsCurve::GetKnotCount() const
{
    return KZemKnotRule<EType>::CountKnots(mType, GetControlPointsCount(), mOrder);
}

bool KZemNurbsCurve::IsBezier() const
{
    const int count = GetKnotCount();
    const double* knots = GetKnotVector();
    if (!knots || mOrder < 2 || count < mOrder) return false;
    const int degree = mOrder - 1;
    if ((count - 2) % degree != 0) return false;
    for (int i = 1; i < count - 1; i += degree) {
        if (!AreEqual(knots + i, degree)) return false;
    }
    return true;
}

bool KZemNurbsCurve::FullMultiplicity() const
{
    const int count = GetKnotCount();
    const double* knots = GetKnotVector();
    if (!knots || mOrder < 1 || count < mOrder) return false;
    return AreEqual(knots, mOrder) && AreEqual(knots + count - (mOrder - 1), mOrder - 1);
}

bool KZemNurbsCurve::IsRational() const
{
    return HasWeightOtherThanOne(*this);
}

}  // namespace zemsdk_vq_infra
