#include "zemfilesdk/geometry/nurbs_surface.h"

#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/geometry/clone_p.h"
#include "zemfilesdk/geometry/control_points_p.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemNurbsSurface);

namespace {

struct KRaisedFlag {
    explicit KRaisedFlag(bool& flag) : mFlag(flag) { mFlag = true; }
    ~KRaisedFlag() { mFlag = false; }

    bool& mFlag;
};

}  // namespace

KZemNurbsSurface::KZemNurbsSurface(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}

KZemNurbsSurface::~KZemNurbsSurface() = default;

void KZemNurbsSurface::Destruct(bool recursive, bool dependents)
{
    Reset();
    KZemGeometry::Destruct(recursive, dependents);
}

KZemNurbsSurface& KZemNurbsSurface::operator=(const KZemNurbsSurface& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    mU = other.mU;
    mV = other.mV;
    mSurfaceMode = other.mSurfaceMode;
    mApplyFlipUV = other.mApplyFlipUV;
    mApplyFlipLinks = other.mApplyFlipLinks;
    mFlipNormals = other.mFlipNormals;
    CopyCurvesOnSurface(other);
    KZemGeometry::operator=(other);
    return *this;
}

KZemObject* KZemNurbsSurface::Clone(KZemObject* container, ECloneType type) const
{
    return CloneGeometry(*this, container, type);
}

KString KZemNurbsSurface::GetTypeName() const
{
    return "NurbsSurface";
}

KStringList KZemNurbsSurface::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemNurbsSurface::GetAttributeType() const
{
    return eNurbsSurface;
}

void KZemNurbsSurface::Reset()
{
    mU = {};
    mV = {};
    mSurfaceMode = eDefaultSurfaceMode;
    mApplyFlipUV = false;
    mApplyFlipLinks = false;
    mFlipNormals = false;
}

void KZemNurbsSurface::SetOrder(unsigned int uOrder, unsigned int vOrder)
{
    mU.mOrder = int(uOrder);
    mV.mOrder = int(vOrder);
}

void KZemNurbsSurface::SetStep(int uStep, int vStep)
{
    mU.mStep = uStep;
    mV.mStep = vStep;
}

void KZemNurbsSurface::InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType)
{
    if (!ContentEnsure()) return;
    InitGrid(*this, uCount, vCount);
    mU.Init(uCount, uType);
    mV.Init(vCount, vType);
}

bool KZemNurbsSurface::IsRational() const
{
    return HasWeightOtherThanOne(*this);
}

// Curves on the surface.

void KZemNurbsSurface::AddCurveOnSurface(KZemNode* curve)
{
    if (curve && !IsConnectedSrcObject(curve)) ConnectSrcObject(curve);
}

int KZemNurbsSurface::GetCurveOnSurfaceCount() const
{
    return GetSrcObjectCount(KZemNode::ClassId);
}

KZemNode* KZemNurbsSurface::GetCurveOnSurface(int index)
{
    return KZemCheckedCast<KZemNode>(GetSrcObject(KZemNode::ClassId, index));
}

const KZemNode* KZemNurbsSurface::GetCurveOnSurface(int index) const
{
    return KZemCheckedCast<KZemNode>(GetSrcObject(KZemNode::ClassId, index));
}

bool KZemNurbsSurface::RemoveCurveOnSurface(KZemNode* curve)
{
    return curve && DisconnectSrcObject(curve);
}

void KZemNurbsSurface::CopyCurvesOnSurface(const KZemNurbsSurface& other)
{
    for (int i = GetCurveOnSurfaceCount() - 1; i >= 0; --i) {
        DisconnectSrcObject(GetSrcObject(KZemNode::ClassId, i));
    }
    if (other.mAreCurvesBeingCopied) return;

    const KRaisedFlag copying(other.mAreCurvesBeingCopied);
    for (int i = 0, count = other.GetCurveOnSurfaceCount(); i < count; ++i) {
        const KZemNode* curve = other.GetCurveOnSurface(i);
        KZemNode* copy = curve ? curve->TypedClone(nullptr, eDeepClone) : nullptr;
        if (!copy) continue;
        // `TypedClone` copies neither the attributes of a node nor the values of its properties, so copy them
        // here.
        *copy = *curve;
        copy->CopyPropertiesFrom(*curve);
        AddCurveOnSurface(copy);
    }
}

}  // namespace zemsdk_vq_infra
