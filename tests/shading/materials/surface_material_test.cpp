#include "tests/shading/shading_fixture.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/shading/materials/shading_node.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;

using SurfaceMaterial = ManagerFixture;

TEST_F(SurfaceMaterial, NewLambertAndPhongMaterialsHaveDefaultProperties)
{
    // Each string is "name:data type=value". In the second round, the objects read the defaults that the
    // first object of each class has created.
    for (int round = 0; round < 2; ++round) {
        std::vector<std::string> expected = {"ShadingModel:KString=Unknown", "MultiLayer:Bool=0"};
        EXPECT_EQ(Describe(*KZemSurfaceMaterial::Create(manager, "")), expected);

        expected[0] = "ShadingModel:KString=Lambert";
        expected.insert(expected.end(), {"EmissiveColor:Color=0,0,0", "EmissiveFactor:Number=1",
                                         "AmbientColor:Color=0.2,0.2,0.2", "AmbientFactor:Number=1",
                                         "DiffuseColor:Color=0.8,0.8,0.8", "DiffuseFactor:Number=1",
                                         "Bump:Vector=0,0,0", "NormalMap:Vector=0,0,0", "BumpFactor:Number=1",
                                         "TransparentColor:Color=0,0,0", "TransparencyFactor:Number=0",
                                         "DisplacementColor:Color=0,0,0", "DisplacementFactor:Number=1"});
        EXPECT_EQ(Describe(*KZemSurfaceLambert::Create(manager, "")), expected);

        // Phong materials also have all properties of Lambert materials.
        expected[0] = "ShadingModel:KString=Phong";
        expected.insert(expected.end(), {"SpecularColor:Color=0.2,0.2,0.2", "SpecularFactor:Number=1",
                                         "ShininessExponent:Number=20", "ReflectionColor:Color=0,0,0",
                                         "ReflectionFactor:Number=1"});
        EXPECT_EQ(Describe(*KZemSurfacePhong::Create(manager, "")), expected);
    }
}

TEST_F(SurfaceMaterial, PhongIsSurfaceMaterialButNotLambert)
{
    // The C++ class `KZemSurfacePhong` is derived from `KZemSurfaceLambert`, but its class id isn't.
    KZemSurfacePhong* phong = KZemSurfacePhong::Create(manager, "steel");
    EXPECT_TRUE(phong->Is(KZemSurfaceMaterial::ClassId));
    EXPECT_FALSE(phong->Is(KZemSurfaceLambert::ClassId));
}

TEST_F(SurfaceMaterial, PrefixOfNameIsMaterial)
{
    EXPECT_EQ(Text(KZemSurfacePhong::Create(manager, "steel")->GetNameWithNameSpacePrefix()),
              "Material::steel");
}

TEST_F(SurfaceMaterial, DefaultsChangedByHostAreReadWhenFirstMaterialIsCreated)
{
    // Hosts can change the default color. A new material reads it only if no other material of its class
    // exists.
    const Triple usual = KZemSurfaceLambert::sDiffuseDefault;
    // This material no longer exists when the default color changes, so the next one is the first again.
    KZemSurfaceLambert::Create(manager, "")->Destroy();
    KZemSurfaceLambert::sDiffuseDefault = Triple(1, 0, 0);
    KZemSurfaceLambert::Create(manager, "");
    KZemSurfaceLambert::sDiffuseDefault = usual;
    // While the class has objects, new materials get the same defaults.
    EXPECT_EQ(KZemSurfaceLambert::Create(manager, "")->GetDiffuseColor().Get(), Triple(1, 0, 0));
}

TEST_F(SurfaceMaterial, ClonesKeepNameAndPropertyValues)
{
    KZemObject* container = KZemObject::Create(manager, "");
    KZemSurfacePhong* original = KZemSurfacePhong::Create(manager, "steel");
    original->GetShadingModel().Set("Blinn");
    original->GetDiffuseColor().Set({1, 2, 3});
    KZemTypedProperty<int>(KZemProperty::Create(original, "Grade", DTInteger)).Set(7);

    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        original->GetShininess().Set(5);
        KZemSurfacePhong* clone = original->TypedClone(container, type);
        ASSERT_TRUE(clone);
        EXPECT_STREQ(clone->GetName(), "steel");
        EXPECT_EQ(Describe(*clone), Describe(*original));
        EXPECT_TRUE(container->IsConnectedSrcObject(clone));

        // Only reference clones follow changes of the original.
        original->GetShininess().Set(6);
        EXPECT_EQ(clone->GetShininess().Get(), type == KZemObject::eReferenceClone ? 6 : 5);
        clone->GetShininess().Set(9);
        EXPECT_EQ(original->GetShininess().Get(), 6);
    }
    EXPECT_FALSE(original->Clone(container, KZemObject::eNoClone));
}

TEST_F(SurfaceMaterial, EqualityIgnoresAdditionalPropertiesOfRightOperand)
{
    // `b` has an additional property. It is ignored only if `b` is on the right side of `==`.
    KZemSurfaceLambert* a = KZemSurfaceLambert::Create(manager, "a");
    KZemSurfaceLambert* b = KZemSurfaceLambert::Create(manager, "b");
    KZemProperty::Create(b, "Grade", DTDouble);
    EXPECT_TRUE(*a == *b);
    EXPECT_FALSE(*b == *a);

    a->GetBumpFactor().Set(2);
    EXPECT_FALSE(*a == *b);
    b->GetBumpFactor().Set(2);
    EXPECT_TRUE(*a == *b);

    // Properties with the same name, but different data types.
    KZemProperty::Create(a, "Tint", DTColor3);
    KZemProperty::Create(b, "Tint", DTDouble3);
    EXPECT_FALSE(*a == *b);
}

TEST_F(SurfaceMaterial, EqualityComparesChildrenOfCompoundProperties)
{
    KZemSurfaceMaterial* a = KZemSurfaceMaterial::Create(manager, "a");
    KZemTypedProperty<int> size =
        KZemProperty::Create(KZemProperty::Create(a, "Grain", DTCompound), "Size", DTInteger);
    size.Set(1);
    const KZemSurfaceMaterial* b = a->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_TRUE(*a == *b);
    size.Set(2);
    EXPECT_FALSE(*a == *b);
}

TEST_F(SurfaceMaterial, NewShadingObjectsHaveTakeNodeOnlyForDefaultTake)
{
    const KZemShadingObject* const objects[] = {KZemShadingObject::Create(manager, ""),
                                                KZemShadingNode::Create(manager, ""),
                                                KZemSurfacePhong::Create(manager, "")};
    for (const KZemShadingObject* object : objects) {
        EXPECT_EQ(object->GetTakeNodeCount(), 1);
        EXPECT_STREQ(object->GetCurrentTakeNodeName(), "Default");
    }
}

TEST_F(SurfaceMaterial, DeepClonesCopyAnimationAndResetRemovesItFromOriginal)
{
    KZemSurfaceLambert* material = KZemSurfaceLambert::Create(manager, "");
    material->CreateTakeNode("Walk");
    material->GetBumpFactor().Set(3);
    material->SetCurrentTakeNode("Walk");
    // Animates the diffuse factor in the take "Walk".
    material->GetDiffuseFactor().ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
    material->GetDiffuseFactor().CreateKFCurveNode("Walk");
    material->GetDiffuseFactor().GetKFCurve(nullptr, "Walk")->SetValue(0.25);
    const KZemSurfaceLambert* clone = material->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_EQ(clone->GetDiffuseFactor().GetKFCurve(nullptr, "Walk")->GetValue(), 0.25);
    material->Reset();
    EXPECT_EQ(material->GetTakeNodeCount(), 1);
    // `Reset` keeps the values of properties.
    EXPECT_EQ(material->GetBumpFactor().Get(), 3);
    // The clone still has its animation.
    EXPECT_STREQ(clone->GetTakeNodeName(1), "Walk");
}
