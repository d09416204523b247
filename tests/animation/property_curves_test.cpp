#include "tests/animation/animated_scene.h"

using namespace zemsdk_vq_infra;

using PropertyCurves = AnimatedScene;

TEST_F(PropertyCurves, GetCurveNodeFindsCurveNodeByLayerAndIndex)
{
    // `layer` and `upper` are animation layers. A property can have several curve nodes in a layer. The
    // second argument of `GetCurveNode` creates a missing node, and the third is the index of the node in its
    // layer.
    KZemProperty property = MakeProperty("Color", DTColor3);
    EXPECT_EQ(property.GetCurveNode(layer), nullptr);
    KZemAnimCurveNode* above = property.CreateCurveNode(upper);
    KZemAnimCurveNode* first = property.GetCurveNode(layer, true);
    ASSERT_TRUE(above && first);
    EXPECT_EQ(property.GetCurveNode(layer, true), first);
    EXPECT_EQ(property.GetCurveNode(upper), above);
    EXPECT_EQ(property.GetCurveNode(layer, false, 1), nullptr);
    KZemAnimCurveNode* second = property.GetCurveNode(layer, true, 1);
    EXPECT_NE(second, first);
    EXPECT_EQ(property.GetCurveNode(layer, false, 1), second);
    EXPECT_EQ(property.GetSrcObjectCount(), 3);
}

TEST_F(PropertyCurves, GetCurveCreatesOneCurvePerChannelAndLayer)
{
    KZemProperty position = MakeProperty("Lcl Translation", DTLocalTranslation);
    KZemProperty weight = MakeProperty("Weight", DTDouble);
    const struct {
        KZemProperty& property;
        const char* channel;
    } cases[] = {{position, "X"}, {position, "Z"}, {weight, nullptr}, {weight, "Weight"}};
    std::map<KZemAnimCurve*, int> curves;
    for (KZemAnimLayer* each : {layer, upper}) {
        for (const auto& c : cases) {
            auto* curve = c.property.GetCurve<KZemAnimCurveKFCurve>(each, c.channel, true);
            ASSERT_NE(curve, nullptr);
            EXPECT_EQ(c.property.GetCurve<KZemAnimCurve>(each, c.channel), curve);
            ++curves[curve];
        }
    }
    // Three in each layer: for "Weight", a null channel means the same as the name of the property.
    EXPECT_EQ(curves.size(), 6u);
    EXPECT_EQ(position.GetSrcObjectCount(), 2);
    EXPECT_EQ(weight.GetSrcObjectCount(), 2);
    EXPECT_EQ(position.GetCurve<KZemAnimCurveKFCurve>(layer, "Y"), nullptr);
    // A translation has only the channels "X", "Y" and "Z", and none for the property itself.
    EXPECT_EQ(position.GetCurve<KZemAnimCurveKFCurve>(layer, true), nullptr);
    EXPECT_TRUE(position.GetCurveNode(layer)->IsCompound());
}

TEST_F(PropertyCurves, CurvesNeedAnimationLayerAndAnimatableProperty)
{
    KZemProperty property = MakeProperty("Weight", DTDouble);
    KZemProperty fixed = MakeProperty("Fixed", DTDouble);
    fixed.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, false);
    // An invalid property.
    KZemProperty none;
    const struct {
        KZemProperty& property;
        KZemAnimLayer* layer;
    } cases[] = {{property, nullptr}, {fixed, layer}, {none, layer}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.property.CreateCurveNode(c.layer), nullptr);
        EXPECT_EQ(c.property.GetCurveNode(c.layer, true), nullptr);
        EXPECT_EQ(c.property.GetCurve<KZemAnimCurveKFCurve>(c.layer, true), nullptr);
    }
}

TEST_F(PropertyCurves, PropertiesOfScenesAndInvalidPropertiesHaveNoCurvesInTakes)
{
    // An invalid property.
    KZemProperty none;
    for (KZemProperty property : {KZemProperty::Create(scene, "Weight", DTDouble), none}) {
        EXPECT_EQ(property.GetKFCurveNode(true), nullptr);
        EXPECT_EQ(property.CreateKFCurveNode("Take 001"), nullptr);
        EXPECT_EQ(property.GetKFCurve(), nullptr);
        EXPECT_EQ(property.GetKFCurve("X", "Take 001"), nullptr);
    }
}
