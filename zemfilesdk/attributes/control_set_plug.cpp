#include "zemfilesdk/attributes/control_set_plug.h"

#include <algorithm>
#include <iterator>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemControlSetPlug);

namespace {

constexpr const char* kErrorTexts[] = {"Error"};

KZemProperty CreateNodeProperty(KZemObject& plug, const char* name, int id)
{
    KZemProperty property = KZemProperty::Create(&plug, name, DTReferenceObject);
    property.SetUserTag(kCharacterFirstUserTag + id);
    return property;
}

void CopySources(KZemProperty& to, const KZemProperty& from)
{
    to.DisconnectAllSrcObject();
    for (KZemObject* source : KZemSources(from)) to.ConnectSrcObject(source);
}

}  // namespace

KZemControlSetPlug::KZemControlSetPlug(KZemSdkManager& manager, const char* name)
    : KZemTakeNodeContainer(manager, name, &mError), mError(kErrorTexts, eErrorCount)
{
}

KZemControlSetPlug::~KZemControlSetPlug() = default;

void KZemControlSetPlug::Construct(const KZemObject* from)
{
    Construct(KZemCheckedCast<KZemControlSetPlug>(from));
}

void KZemControlSetPlug::Construct(const KZemControlSetPlug* from)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemControlSetPlug::mUseAxis>, "UseAxis", DTBool, true},
        {KZemMember<&KZemControlSetPlug::mControlSetType>,
         "ControlSetType",
         DTEnum,
         {},
         {},
         {},
         {"Node", "FK IK", "IK Only"}},
        {KZemMember<&KZemControlSetPlug::mCharacter>, "Character", DTReferenceObject},
    };
    if (!GetRootProperty().IsValid()) KZemTakeNodeContainer::Construct(from);

    GetRootProperty().BeginCreateOrFindProperty();
    table.Construct(*this, true);
    for (int id = 0; id < eCharacterNodeIdCount; ++id) {
        char* name = nullptr;
        KZemCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(id), name);
        mLinks[id] = CreateNodeProperty(*this, name, id);
    }
    for (int id = 0; id < eEffectorNodeIdCount; ++id) {
        mEffectors[id] =
            CreateNodeProperty(*this, KZemControlSet::GetEffectorNodeName(EEffectorNodeId(id)), id);
    }
    GetRootProperty().EndCreateOrFindProperty();
}

void KZemControlSetPlug::PropertyRemoved(KZemProperty* property)
{
    KZemTakeNodeContainer::PropertyRemoved(property);
    if (!property) return;
    const KZemProperty removed = *property;
    std::replace(std::begin(mLinks), std::end(mLinks), removed, KZemProperty());
    std::replace(std::begin(mEffectors), std::end(mEffectors), removed, KZemProperty());
}

KZemObject* KZemControlSetPlug::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemControlSetPlug>::Clone(*this, container, type)
                              : nullptr;
}

KZemControlSetPlug& KZemControlSetPlug::operator=(const KZemControlSetPlug& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    const KZemMembershipHold hold;
    KZemTakeNodeContainer::operator=(other);
    mControlSetType.CopyValue(other.mControlSetType);
    mUseAxis.CopyValue(other.mUseAxis);
    CopySources(mCharacter, other.mCharacter);
    for (int id = 0; id < eCharacterNodeIdCount; ++id) CopySources(mLinks[id], other.mLinks[id]);
    for (int id = 0; id < eEffectorNodeIdCount; ++id) CopySources(mEffectors[id], other.mEffectors[id]);
    mError = other.mError;
    return *this;
}

KString KZemControlSetPlug::GetTypeName() const
{
    return "ControlSetPlug";
}

KStringList KZemControlSetPlug::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("ControlSetPlug");
    return flags;
}

}  // namespace zemsdk_vq_infra
