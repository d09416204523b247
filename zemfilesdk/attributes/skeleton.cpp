#include "zemfilesdk/attributes/skeleton.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSkeleton);

static bool HasColor(KZemSkeleton::ESkeletonType type)
{
    return type == KZemSkeleton::eLimb || type == KZemSkeleton::eLimbNode;
}

KZemSkeleton::KZemSkeleton(KZemSdkManager& manager, const char* name) : KZemNodeAttribute(manager, name) {}

KZemSkeleton::~KZemSkeleton() = default;

void KZemSkeleton::Construct(const KZemObject* from)
{
    KZemNodeAttribute::Construct(from);
    Reset(!from);
}

bool KZemSkeleton::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemSkeleton::Size>, sSize, DTDouble, sDefaultSize},
        {KZemMember<&KZemSkeleton::LimbLength>, sLimbLength, DTDouble, sDefaultLimbLength},
    };
    KZemNodeAttribute::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    // Set this flag here instead of in the table, which sets flags only when it creates a property. A
    // reference clone inherits the property from its original instead. If a host has removed the flag from
    // the original, the clone would lack it too.
    LimbLength.ModifyFlag(ZemPropertyFlags::eFlagUIH, true);
    return true;
}

void KZemSkeleton::Reset()
{
    Reset(true);
}

void KZemSkeleton::Reset(bool resetProperties)
{
    mSkeletonType = eRoot;
    mIsSet = {};
    if (!resetProperties) return;
    mColor.ModifyFlag(ZemPropertyFlags::eFlagNotSaved, true);
    const KZemNotificationBatch changes;
    SetColor(GetLimbNodeColorDefaultValue());
    Size.Set(sDefaultSize);
    LimbLength.Set(sDefaultLimbLength);
}

KZemObject* KZemSkeleton::Clone(KZemObject* container, ECloneType type) const
{
    KZemSkeleton* clone = nullptr;
    if (type == eReferenceClone) {
        clone = CreateForClone(GetZemSdkManager(), "", this);
        if (clone) {
            clone->mSkeletonType = mSkeletonType;
            clone->mIsSet = mIsSet;
        }
    } else if (type == eDeepClone) {
        clone = Create(GetZemSdkManager(), "");
        if (clone) *clone = *this;
    }
    if (clone && container) container->ConnectSrcObject(clone);
    return clone;
}

KZemSkeleton& KZemSkeleton::operator=(const KZemSkeleton& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    // Read the values before `Reset`. If `other` is a reference clone of this skeleton, `Reset` changes its
    // values too.
    const double size = other.GetLimbNodeSize();
    const double length = other.GetLimbLength();
    const KZemColor color = other.GetLimbNodeColor();
    Reset(true);
    SetSkeletonType(other.mSkeletonType);
    // The setters ignore values that the type doesn't support.
    SetLimbNodeSize(size);
    SetLimbLength(length);
    SetLimbNodeColor(color);
    mIsSet = other.mIsSet;
    return *this;
}

KZemNodeAttribute::EAttributeType KZemSkeleton::GetAttributeType() const
{
    return eSkeleton;
}

KString KZemSkeleton::GetTypeName() const
{
    switch (mSkeletonType) {
        case eRoot:
        case eEffector:
            return "Root";
        case eLimb:
            return "Limb";
        case eLimbNode:
            return "LimbNode";
    }
    return "";
}

KStringList KZemSkeleton::GetTypeFlags() const
{
    KStringList flags;
    if (mSkeletonType == eRoot || mSkeletonType == eEffector) {
        for (const char* flag : {"Null", "Skeleton", "Root"}) flags.Add(flag);
    } else if (mSkeletonType == eLimb || mSkeletonType == eLimbNode) {
        flags.Add("Skeleton");
    }
    return flags;
}

void KZemSkeleton::SetSkeletonType(ESkeletonType type)
{
    mSkeletonType = type;
    mIsSet.mSkeletonType = true;
    mColor.ModifyFlag(ZemPropertyFlags::eFlagNotSaved, !HasColor(type));
}

bool KZemSkeleton::SetLimbLength(double length)
{
    if (mSkeletonType != eLimb) return false;
    mIsSet.mLimbLength = true;
    LimbLength.Set(length);
    return true;
}

double KZemSkeleton::GetLimbLength() const
{
    return LimbLength.Get();
}

bool KZemSkeleton::SetLimbNodeSize(double size)
{
    mIsSet.mLimbNodeSize = true;
    Size.Set(size);
    return true;
}

double KZemSkeleton::GetLimbNodeSize() const
{
    return Size.Get();
}

bool KZemSkeleton::SetLimbNodeColor(const KZemColor& color)
{
    if (!HasColor(mSkeletonType)) return false;
    mIsSet.mLimbNodeColor = true;
    SetColor(color);
    return true;
}

KZemColor KZemSkeleton::GetLimbNodeColor() const
{
    return GetColor();
}

KZemColor KZemSkeleton::GetLimbNodeColorDefaultValue() const
{
    return KZemColor(0.8, 0.8, 0.8, 1.0);
}

}  // namespace zemsdk_vq_infra
