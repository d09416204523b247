#include "zemfilesdk/attributes/marker.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemMarker);

const zemVectorTemplate3<double> KZemMarker::sDefaultIKPivot(0.0, 0.0, 0.0);

namespace {

/// A property for markers of one type, such as "Occlusion" for optical markers.
struct KTypeProperty {
    KZemMarker::EType mOwner;
    const char* mName;
    const KZemDataType& mDataType;
};

const KTypeProperty kOcclusion = {KZemMarker::eOptical, "Occlusion", DTOcclusion};
const KTypeProperty kReachTranslation = {KZemMarker::eIKEffector, "IK Reach Translation",
                                         DTIKReachTranslation};
const KTypeProperty kReachRotation = {KZemMarker::eIKEffector, "IK Reach Rotation", DTIKReachRotation};
const KTypeProperty* const kTypeProperties[] = {&kOcclusion, &kReachTranslation, &kReachRotation};

/// Returns an additional property of a marker. Returns an invalid property if the marker has another type,
/// even if the property exists: `Reset` changes the type, but keeps the additional properties.
KZemTypedProperty<double> FindForType(const KZemMarker& marker, const KTypeProperty& property)
{
    return marker.GetType() == property.mOwner ? marker.FindProperty(property.mName) : KZemProperty();
}

const KZemPropertyTable& GetPropertyTable()
{
    using Self = KZemMarker;
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&Self::Look>,
         Self::sLook,
         DTEnum,
         Self::sDefaultLook,
         {},
         {},
         {"Cube", "Hard Cross", "Light Cross", "Sphere"}},
        {KZemMember<&Self::Size>, Self::sSize, DTDouble, Self::sDefaultSize},
        {KZemMember<&Self::ShowLabel>, Self::sShowLabel, DTBool, Self::sDefaultShowLabel},
        {KZemMember<&Self::IKPivot>, Self::sIKPivot, DTVector3D, Self::sDefaultIKPivot},
    };
    return table;
}

}  // namespace

KZemMarker::KZemMarker(KZemSdkManager& manager, const char* name) : KZemNodeAttribute(manager, name) {}

KZemMarker::~KZemMarker() = default;

void KZemMarker::Construct(const KZemObject* from)
{
    KZemNodeAttribute::Construct(from);
    Reset(!from);
}

bool KZemMarker::ConstructProperties(bool forceSet)
{
    KZemNodeAttribute::ConstructProperties(forceSet);
    GetPropertyTable().Construct(*this, forceSet);
    return true;
}

void KZemMarker::Reset()
{
    Reset(true);
}

void KZemMarker::Reset(bool resetProperties)
{
    const KZemNotificationBatch changes;
    mType = eStandard;
    if (!resetProperties) return;
    GetPropertyTable().Reset(*this);
    mColor.Set({1.0, 0.0, 0.0});
}

KZemObject* KZemMarker::Clone(KZemObject* container, ECloneType type) const
{
    KZemMarker* clone = nullptr;
    if (type == eReferenceClone) {
        // The clone reads the additional properties from this marker, so `SetType` doesn't have to create
        // them.
        clone = CreateForClone(GetZemSdkManager(), GetName(), this);
        if (clone) clone->mType = mType;
    } else if (type == eDeepClone) {
        clone = Create(GetZemSdkManager(), "");
        if (clone) *clone = *this;
    }
    if (clone && container) container->ConnectSrcObject(clone);
    return clone;
}

KZemMarker& KZemMarker::operator=(const KZemMarker& other)
{
    const KZemNotificationBatch changes;
    SetType(other.mType);
    Look.Set(other.Look.Get());
    Size.Set(other.Size.Get());
    ShowLabel.Set(other.ShowLabel.Get());
    mColor.Set(other.mColor.Get());
    return *this;
}

KZemNodeAttribute::EAttributeType KZemMarker::GetAttributeType() const
{
    return eMarker;
}

KString KZemMarker::GetTypeName() const
{
    switch (mType) {
        case eOptical:
            return "OpticalMarker";
        case eFKEffector:
            return "FKEffector";
        case eIKEffector:
            return "IKEffector";
        default:
            return "Marker";
    }
}

KStringList KZemMarker::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Marker");
    return flags;
}

void KZemMarker::SetType(EType type)
{
    const KZemNotificationBatch changes;
    if (type == mType) return;
    KZemNode* node = GetNode();
    UnsetNode();

    for (const KTypeProperty* row : kTypeProperties) {
        KZemProperty property = FindForType(*this, *row);
        if (property.IsValid()) property.Destroy(true, false);
    }
    for (const KTypeProperty* row : kTypeProperties) {
        if (row->mOwner != type || FindProperty(row->mName).IsValid()) continue;
        KZemTypedProperty<double> property = KZemProperty::Create(this, row->mName, row->mDataType);
        property.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
        property.Set(0.0);
    }

    mType = type;
    if (node) SetNode(*node);
}

KZemMarker::ELook KZemMarker::GetLook() const
{
    return ELook(Look.Get());
}

void KZemMarker::SetLook(ELook look)
{
    Look.Set(look);
}

double KZemMarker::GetSize() const
{
    return Size.Get();
}

void KZemMarker::SetSize(double size)
{
    Size.Set(size);
}

bool KZemMarker::GetShowLabel() const
{
    return ShowLabel.Get();
}

void KZemMarker::SetShowLabel(bool show)
{
    ShowLabel.Set(show);
}

KZemVector4 KZemMarker::GetIKPivot() const
{
    const zemVectorTemplate3<double> pivot = IKPivot.Get();
    return KZemVector4(pivot[0], pivot[1], pivot[2], 1.0);
}

void KZemMarker::SetIKPivot(const KZemVector4& pivot)
{
    IKPivot.Set({pivot[0], pivot[1], pivot[2]});
}

KZemColor& KZemMarker::GetDefaultColor(KZemColor& color) const
{
    return color = GetColor();
}

void KZemMarker::SetDefaultColor(const KZemColor& color)
{
    SetColor(color);
}

// Additional properties of optical markers and IK effectors.

KZemProperty* KZemMarker::HandOutProperty(const char* name)
{
    mFoundProperty = FindProperty(name);
    return mFoundProperty.IsValid() ? &mFoundProperty : nullptr;
}

KZemProperty* KZemMarker::GetOcclusion()
{
    return HandOutProperty(kOcclusion.mName);
}

double KZemMarker::GetDefaultOcclusion() const
{
    return FindForType(*this, kOcclusion).Get();
}

void KZemMarker::SetDefaultOcclusion(double occlusion)
{
    FindForType(*this, kOcclusion).Set(occlusion);
}

KZemProperty* KZemMarker::GetIKReachTranslation()
{
    return HandOutProperty(kReachTranslation.mName);
}

double KZemMarker::GetDefaultIKReachTranslation() const
{
    return FindForType(*this, kReachTranslation).Get();
}

void KZemMarker::SetDefaultIKReachTranslation(double reach)
{
    FindForType(*this, kReachTranslation).Set(reach);
}

KZemProperty* KZemMarker::GetIKReachRotation()
{
    return HandOutProperty(kReachRotation.mName);
}

double KZemMarker::GetDefaultIKReachRotation() const
{
    return FindForType(*this, kReachRotation).Get();
}

void KZemMarker::SetDefaultIKReachRotation(double reach)
{
    FindForType(*this, kReachRotation).Set(reach);
}

}  // namespace zemsdk_vq_infra
