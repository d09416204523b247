#include "zemfilesdk/shading/materials/swatch_scene.h"

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/shading_fixture.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;

namespace {

class SwatchScene : public ManagerFixture {
protected:
    KZemObject* MakeAsset(const char* name, const char* type)
    {
        KZemObject* asset = KZemSurfacePhong::Create(manager, name);
        const KString text = type;
        if (type) KZemProperty::Create(asset, "InternalType", DTString).Set(&text, eZemString);
        return asset;
    }

    KZemSwatchScene* scene = KZemSwatchScene::Create(manager, "ball");
};

TEST_F(SwatchScene, CanRenderAssetChecksTypeAndName)
{
    // `names` contains the names of supported assets, separated by colons. If it is empty, all names are
    // supported. `result` is the expected result: 0 if the scene can't render the asset, 1 if it can, and 2
    // if only the type matches.
    const struct {
        const char *sceneType, *names, *assetType, *assetName;
        int result;
    } cases[] = {
        {"Material", "", nullptr, "Stone", 0},          // The asset has no type.
        {"", "", "", "Stone", 0},                       // The scene supports no type.
        {"Material", "Stone", "material", "Stone", 0},  // Types are case-sensitive.
        {"Material", "", "Material", "Stone", 1},
        {"Material", "Brick:Stone", "Material", "Stone", 1},
        {"Material", "Brick:Stone", "Material", "Brick", 1},
        {"Material", "Brick:Stone", "Material", "Sto", 2},
        {"Material", "Brick:Stone", "Material", "Brick:Stone", 2},
        {"Material", "Brick::", "Material", "", 2},  // Empty names are ignored.
    };
    for (const auto& c : cases) {
        scene->asset_type.Set(c.sceneType);
        scene->asset_render.Set(c.names);
        EXPECT_EQ(scene->CanRenderAsset(MakeAsset(c.assetName, c.assetType)), c.result)
            << "row " << &c - cases;
    }
    EXPECT_EQ(scene->CanRenderAsset(nullptr), KZemSwatchScene::eCannotRender);
}

TEST_F(SwatchScene, CanRenderAssetChecksOriginalOfReferenceClone)
{
    scene->asset_type.Set("Material");
    scene->asset_render.Set("Stone");
    KZemObject* asset = MakeAsset("Stone", "Material");
    // Creates a clone of a clone. Both are named "Wood", but only the name of the original matters.
    for (int i = 0; i < 2; ++i) {
        asset = asset->Clone(nullptr, KZemObject::eReferenceClone);
        asset->SetName("Wood");
    }
    EXPECT_EQ(scene->CanRenderAsset(asset), KZemSwatchScene::eCanRender);
}

TEST_F(SwatchScene, ClonesCopyValuesButNewSwatchScenesAreEmpty)
{
    const auto empty = Describe(*scene);
    EXPECT_EQ(empty.size(), 5u);
    scene->Scene.Set(zemURI("/swatches/ball.zem"));
    scene->description.Set("A ball");
    KZemSwatchScene* deep = scene->TypedClone(nullptr, KZemObject::eDeepClone);
    KZemSwatchScene* reference = scene->TypedClone(nullptr, KZemObject::eReferenceClone);
    EXPECT_EQ(Describe(*deep), Describe(*scene));
    EXPECT_EQ(Describe(*reference), Describe(*scene));
    // Setting the values of one object hasn't changed the defaults of the class.
    EXPECT_EQ(Describe(*KZemSwatchScene::Create(manager, "other")), empty);

    // Only reference clones follow changes of the original.
    scene->description.Set("A cube");
    EXPECT_EQ(Text(deep->description.Get()), "A ball");
    EXPECT_EQ(Text(reference->description.Get()), "A cube");
}

}  // namespace
