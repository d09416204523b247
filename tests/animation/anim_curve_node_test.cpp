#include "zemfilesdk/animation/anim_curve_node.h"

#include "tests/animation/animated_scene.h"

using namespace zemsdk_vq_infra;

namespace {

class AnimCurveNode : public AnimatedScene {
protected:
    KZemAnimCurveNode* Make(const char* propertyName, const KZemDataType& type)
    {
        KZemProperty property = MakeProperty(propertyName, type);
        return KZemAnimCurveNode::CreateTypedCurveNode(property, node->GetScene());
    }

    KZemAnimCurve* MakeCurve(KZemAnimCurveNode* curveNode, const char* channel,
                             std::initializer_list<int> seconds)
    {
        KZemAnimCurve* curve = curveNode->CreateCurve(KZemAnimCurveKFCurve::ClassId, channel);
        AddKeys(curve, seconds);
        return curve;
    }
};

}  // namespace

TEST_F(AnimCurveNode, CreateTypedCurveNodeCreatesChannelForEachComponentOfProperty)
{
    // Curve nodes of the local transform are called "T", "R" and "S". Others get the name of the property.
    const struct {
        const char* property;
        const KZemDataType& type;
        const char* name;
        const char* channels;  // Each character is the name of a channel.
    } cases[] = {
        {"Lcl Translation", DTLocalTranslation, "T", "XYZ"},
        {"Lcl Rotation", DTLocalRotation, "R", "XYZ"},
        {"Lcl Scaling", DTLocalScaling, "S", "XYZ"},
        {"Diffuse", DTColor3, "Diffuse", "XYZ"},
        {"Tint", DTColor4, "Tint", "XYZW"},
        {"Space", DTDouble44, "Space", "0123456789ABCDEF"},
        {"Intensity", DTDouble, "Intensity", ""},  // A single number needs no channels.
    };
    for (const auto& c : cases) {
        KZemAnimCurveNode* curveNode = Make(c.property, c.type);  // Calls CreateTypedCurveNode.
        ASSERT_NE(curveNode, nullptr) << c.property;
        EXPECT_STREQ(curveNode->GetName(), c.name);
        std::string channels;
        for (int i = 0; KZemObject* channel = curveNode->GetSrcObject(i); ++i) channels += channel->GetName();
        EXPECT_EQ(channels, c.channels);
        EXPECT_EQ(curveNode->IsCompound(), !channels.empty());
        EXPECT_EQ(curveNode->GetDstObjectCount(), 0);
    }
    // Without a scene or a valid property, no curve node is created.
    KZemProperty property = MakeProperty("Lcl Translation", DTLocalTranslation);
    EXPECT_EQ(KZemAnimCurveNode::CreateTypedCurveNode(property, nullptr), nullptr);
    KZemProperty none;
    EXPECT_EQ(KZemAnimCurveNode::CreateTypedCurveNode(none, node->GetScene()), nullptr);
}

TEST_F(AnimCurveNode, FindReturnsNodeItselfOrNestedCurveNodeByName)
{
    KZemAnimCurveNode* position = Make("Lcl Translation", DTLocalTranslation);
    // The curve node contains the channels "X", "Y" and "Z". Add another curve node inside "X".
    KZemObject* x = position->GetSrcObject(0);
    KZemObject* inner = KZemAnimCurveNode::Create(x, "Fine");
    // The curve node itself is called "T". `Find` returns it for all names that begin with "T". Nested curve
    // nodes are found only by their exact names.
    const struct {
        const char* name;
        KZemObject* found;
    } cases[] = {
        {"X", x},           {"Y", position->GetSrcObject(1)},
        {"Fine", inner},    {"T", position},
        {"Tx", position},   {"", nullptr},
        {nullptr, nullptr}, {"Fin", nullptr},
        {"x", nullptr},
    };
    for (const auto& c : cases) EXPECT_EQ(position->Find(c.name), c.found) << (c.name ? c.name : "null");
}

TEST_F(AnimCurveNode, GetCurveReturnsCurveThatCreateCurveAddedToChannel)
{
    KZemAnimCurveNode* position = Make("Lcl Translation", DTLocalTranslation);
    KZemAnimCurve* curve = position->CreateCurve(KZemAnimCurveKFCurve::ClassId, "Y");
    ASSERT_NE(curve, nullptr);
    EXPECT_EQ(position->GetCurve("Y"), curve);
    // The second argument is the index of the curve in the channel. "Y" has only one curve.
    EXPECT_EQ(position->GetCurve("Y", 1), nullptr);
    EXPECT_EQ(position->GetCurve("Y", -1), nullptr);
    EXPECT_EQ(position->GetCurve("X"), nullptr);
    EXPECT_TRUE(position->IsCompound());
    // CreateCurve returns null if there is no such channel, or if the class isn't a class of curves.
    EXPECT_EQ(position->CreateCurve(KZemAnimCurveKFCurve::ClassId, "Q"), nullptr);
    EXPECT_EQ(position->CreateCurve(KZemAnimCurveKFCurve::ClassId, nullptr), nullptr);
    EXPECT_EQ(position->CreateCurve(KZemCollection::ClassId, "X"), nullptr);
    // KZemAnimCurve is an abstract class.
    EXPECT_EQ(position->CreateCurve(KZemAnimCurve::ClassId, "X"), nullptr);

    // "T" is the name of the curve node itself, so it gets this curve. A node that contains a curve isn't
    // compound.
    KZemAnimCurve* own = position->CreateCurve(KZemAnimCurveKFCurve::ClassId, "T");
    // There is no channel "Q", so `GetCurve` searches the node itself.
    EXPECT_EQ(position->GetCurve("Q"), own);
    EXPECT_FALSE(position->IsCompound());
}

TEST_F(AnimCurveNode, GetAnimationIntervalReturnsTimeSpanOfKeysInNodeAndChannels)
{
    KZemAnimCurveNode* position = Make("Lcl Translation", DTLocalTranslation);
    KTime start = Seconds(77);
    KTime stop = Seconds(78);
    // This curve has a single key, at 50 s. Such curves are ignored, so the times don't change.
    MakeCurve(position, "Y", {50});
    EXPECT_FALSE(position->GetAnimationInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(77), Seconds(78)));

    // The result extends from the first to the last key of all other curves.
    MakeCurve(position, "X", {0, 10});
    MakeCurve(position, "Z", {2, 3});
    EXPECT_TRUE(position->GetAnimationInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(0), Seconds(10)));
    MakeCurve(position, "T", {-5, 1});  // "T" is the name of the node itself.
    EXPECT_TRUE(position->GetAnimationInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(-5), Seconds(10)));
}

TEST_F(AnimCurveNode, DeepestCurveNodeIsFoundDespiteCycle)
{
    // Nest so many curve nodes that a recursive search could overflow the stack.
    KZemAnimCurveNode* top = Make("Lcl Translation", DTLocalTranslation);
    KZemAnimCurveNode* deepest = top;
    for (int i = 0; i < 50000; ++i) {
        KZemAnimCurveNode* next = KZemAnimCurveNode::Create(manager, "channel");
        deepest->ConnectSrcObject(next);
        deepest = next;
    }
    deepest->SetName("deepest");
    deepest->ConnectSrcObject(top);  // Files can contain such cycles. The search must still end.
    MakeCurve(deepest, "deepest", {1, 2});
    KTime start, stop;
    EXPECT_TRUE(top->GetAnimationInterval(start, stop));
    EXPECT_EQ(stop, Seconds(2));
    EXPECT_EQ(top->Find("deepest"), deepest);
    EXPECT_EQ(top->Find("missing"), nullptr);
}
