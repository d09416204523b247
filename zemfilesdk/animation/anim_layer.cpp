#include "zemfilesdk/animation/anim_layer.h"

#include <iterator>

#include "zemfilesdk/animation/anim_curve_node.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemAnimLayer);

namespace {

const auto& kLabel = *new KString("Layer");
constexpr double kWeight = 1.0;
constexpr bool kOff = false;
constexpr double kGray[] = {0.8, 0.8, 0.8};
constexpr int kFirstMode = 0;

const struct KSetting {
    const char* mName;
    const KZemDataType& mType;
    EZemType mDefaultType;
    const void* mDefault;
} kSettings[] = {
    {"Label", DTString, eZemString, &kLabel},
    {"Weight", DTDouble, eZemDouble, &kWeight},
    {"Mute", DTBool, eZemBool, &kOff},
    {"Solo", DTBool, eZemBool, &kOff},
    {"Lock", DTBool, eZemBool, &kOff},
    {"Color", DTColor3, eZemVector3, kGray},
    {"BlendMode", DTEnum, eZemInteger, &kFirstMode},
    {"RotationAccumulationMode", DTEnum, eZemInteger, &kFirstMode},
    {"ScaleAccumulationMode", DTEnum, eZemInteger, &kFirstMode},
};

}  // namespace

KZemAnimLayer::KZemAnimLayer(KZemSdkManager& manager, const char* name) : KZemCollection(manager, name) {}

KZemAnimLayer::~KZemAnimLayer() = default;

bool KZemAnimLayer::ConstructProperties(bool forceSet)
{
    KZemCollection::ConstructProperties(forceSet);
    KZemProperty* const members[] = {&mLabel,
                                     &mWeight,
                                     &mMute,
                                     &mSolo,
                                     &mLock,
                                     &mColor,
                                     &mBlendMode,
                                     &mRotationAccumulationMode,
                                     &mScaleAccumulationMode};
    static_assert(std::size(members) == std::size(kSettings));
    for (size_t i = 0; i < std::size(kSettings); ++i) {
        const KSetting& setting = kSettings[i];
        bool wasFound = false;
        *members[i] = KZemProperty::Create(this, setting.mName, setting.mType, "", true, &wasFound);
        if (!wasFound || forceSet) members[i]->Set(setting.mDefault, setting.mDefaultType, false);
    }
    return true;
}

KZemAnimLayer& KZemAnimLayer::operator=(const KZemAnimLayer& other)
{
    if (this != &other) {
        KZemCollection::operator=(other);
        CopyPropertiesFrom(other);
    }
    return *this;
}

KZemAnimLayer* KZemAnimLayer::GetAnimLayer()
{
    return this;
}

KZemAnimCurveNode* KZemAnimLayer::CreateCurveNode(KZemProperty* property)
{
    if (!property || !property->IsValid() || !property->GetFlag(ZemPropertyFlags::eFlagAnimatable)) {
        return nullptr;
    }
    KZemAnimCurveNode* node = KZemAnimCurveNode::CreateTypedCurveNode(*property, GetScene());
    if (!node) return nullptr;
    if (ConnectSrcObject(node) && property->ConnectSrcObject(node)) {
        property->ModifyFlag(ZemPropertyFlags::eFlagAnimated, true);
        return node;
    }
    while (KZemObject* channel = node->GetSrcObject()) channel->Destroy();
    node->Destroy();
    return nullptr;
}

void KZemAnimLayer::Reset()
{
    const KZemNotificationBatch changes;
    for (const KSetting& setting : kSettings) {
        FindProperty(setting.mName).Set(setting.mDefault, setting.mDefaultType);
    }
}

}  // namespace zemsdk_vq_infra
