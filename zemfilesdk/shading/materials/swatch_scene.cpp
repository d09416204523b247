#include "zemfilesdk/shading/materials/swatch_scene.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSwatchScene);

KZemSwatchScene::KZemSwatchScene(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemSwatchScene::~KZemSwatchScene() = default;

bool KZemSwatchScene::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemSwatchScene::Scene>, "Scene", DTXRefUri, zemURI("")},
        {KZemMember<&KZemSwatchScene::Settings>, "Settings", DTXRefUri, zemURI("")},
        {KZemMember<&KZemSwatchScene::description>, "description", DTString, ""},
        {KZemMember<&KZemSwatchScene::asset_type>, "asset_type", DTString, ""},
        {KZemMember<&KZemSwatchScene::asset_render>, "asset_render", DTString, ""},
    };
    table.Construct(*this, forceSet);
    // Return the result of the base class, which is false. The values of this object then don't become the
    // defaults of the class, and each object stores its own values.
    return KZemObject::ConstructProperties(forceSet);
}

KZemObject* KZemSwatchScene::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemSwatchScene>::Clone(*this, container, type);
}

KZemSwatchScene& KZemSwatchScene::operator=(const KZemSwatchScene& other)
{
    if (this != &other) {
        KZemObject::operator=(other);
        CopyPropertiesFrom(other);
    }
    return *this;
}

KZemSwatchScene::ESwatchSceneComptability KZemSwatchScene::CanRenderAsset(const KZemObject* asset) const
{
    if (!asset) return eCannotRender;
    while (const KZemObject* original = asset->GetReferenceTo()) asset = original;

    const KString type = asset_type.Get();
    if (type.IsEmpty() || KZemGet<KString>(asset->FindProperty("InternalType")) != type) return eCannotRender;

    const KString names = asset_render.Get();
    if (names.IsEmpty()) return eCanRender;
    constexpr const char* kSeparator = ":";
    for (int i = 0, count = names.GetTokenCount(kSeparator); i < count; ++i) {
        if (names.GetToken(i, kSeparator) == asset->GetName()) return eCanRender;
    }
    return eTypeMatchesOnly;
}

}  // namespace zemsdk_vq_infra
