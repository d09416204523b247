#include "zemfilesdk/geometry/nurb.h"

#include "zemfilesdk/geometry/clone_p.h"
#include "zemfilesdk/geometry/control_points_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemNurb);

KZemNurb::KZemNurb(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}

KZemNurb::~KZemNurb() = default;

void KZemNurb::Destruct(bool recursive, bool dependents)
{
    Reset();
    KZemGeometry::Destruct(recursive, dependents);
}

KZemNurb& KZemNurb::operator=(const KZemNurb& other)
{
    if (this == &other) return *this;
    mU = other.mU;
    mV = other.mV;
    mUMultiplicities = other.mUMultiplicities;
    mVMultiplicities = other.mVMultiplicities;
    mSurfaceMode = other.mSurfaceMode;
    mApplyFlipUV = other.mApplyFlipUV;
    mApplyFlipLinks = other.mApplyFlipLinks;
    KZemGeometry::operator=(other);
    return *this;
}

KZemObject* KZemNurb::Clone(KZemObject* container, ECloneType type) const
{
    return CloneGeometry(*this, container, type);
}

KString KZemNurb::GetTypeName() const
{
    return "Nurb";
}

KStringList KZemNurb::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemNurb::GetAttributeType() const
{
    return eNurb;
}

void KZemNurb::Reset()
{
    mU = {};
    mV = {};
    mUMultiplicities = {};
    mVMultiplicities = {};
    mSurfaceMode = eDefaultSurfaceMode;
    mApplyFlipUV = false;
    mApplyFlipLinks = false;
}

void KZemNurb::SetOrder(unsigned int uOrder, unsigned int vOrder)
{
    mU.mOrder = int(uOrder);
    mV.mOrder = int(vOrder);
}

void KZemNurb::SetStep(int uStep, int vStep)
{
    mU.mStep = uStep;
    mV.mStep = vStep;
}

void KZemNurb::InitControlPoints(int uCount, ENurbType uType, int vCount, ENurbType vType)
{
    if (!ContentEnsure()) return;
    InitGrid(*this, uCount, vCount);
    mU.Init(uCount, uType);
    mV.Init(vCount, vType);
    mUMultiplicities = {};
    mVMultiplicities = {};
}

}  // namespace zemsdk_vq_infra
