#include "zemfilesdk/animation/anim_layer.h"

#include "tests/animation/animated_scene.h"

using namespace zemsdk_vq_infra;

namespace {

using AnimLayer = AnimatedScene;

/// A node that refuses all connections.
class RefusingNode : public Node {
public:
    static RefusingNode* Create(KZemSdkManager& manager)
    {
        RefusingNode* node = new RefusingNode(manager, "refusing");
        node->Construct(nullptr);
        manager.RegisterObject(node);
        return node;
    }

private:
    using Node::Node;
    bool ConnecNotify(const KZemConnectEvent& event) override
    {
        return event.GetType() != eZemConnectRequest && Node::ConnecNotify(event);
    }
};

void ExpectDefaults(const KZemAnimLayer& layer)
{
    EXPECT_EQ(layer.mLabel.Get(), "Layer");
    EXPECT_EQ(layer.mWeight.Get(), 1.0);
    EXPECT_FALSE(layer.mMute.Get() || layer.mSolo.Get() || layer.mLock.Get());
    EXPECT_EQ(layer.mColor.Get()[2], 0.8);
    for (const auto& mode :
         {layer.mBlendMode, layer.mRotationAccumulationMode, layer.mScaleAccumulationMode}) {
        EXPECT_EQ(mode.Get(), 0);
    }
}

}  // namespace

TEST_F(AnimLayer, AssignmentCopiesPropertiesAndResetRestoresDefaults)
{
    // `ExpectDefaults` checks that the properties of a layer have their default values.
    ExpectDefaults(*layer);
    EXPECT_STREQ(layer->mColor.GetPropertyDataType().GetName(), "Color");
    EXPECT_STREQ(layer->mBlendMode.GetPropertyDataType().GetName(), "Enum");

    layer->mLabel.Set("Face");
    layer->mWeight.Set(0.5);
    layer->mSolo.Set(true);
    layer->mColor.Set({1.0, 0.0, 0.0});
    layer->mScaleAccumulationMode.Set(1);
    EXPECT_EQ(layer->mWeight.Get(), 0.5);
    ExpectDefaults(*upper);  // The other layer still has its defaults.

    // Copy the changed properties to the other layer, and then reset the original.
    *upper = *layer;
    layer->Reset();
    ExpectDefaults(*layer);
    EXPECT_EQ(upper->mLabel.Get(), "Face");
    EXPECT_EQ(upper->mColor.Get()[0], 1.0);
}

TEST_F(AnimLayer, CreateCurveNodeConnectsNewCurveNodeToLayerAndProperty)
{
    KZemProperty property = MakeProperty("Turn", DTLocalRotation);
    EXPECT_FALSE(property.GetFlag(ZemPropertyFlags::eFlagAnimated));
    // Each call creates another curve node, even for the same property.
    KZemAnimCurveNode* first = layer->CreateCurveNode(&property);
    KZemAnimCurveNode* second = layer->CreateCurveNode(&property);
    ASSERT_TRUE(first && second);
    EXPECT_NE(first, second);
    for (KZemAnimCurveNode* curveNode : {first, second}) {
        EXPECT_TRUE(layer->IsMember(curveNode));
        EXPECT_FALSE(upper->IsMember(curveNode));
        EXPECT_TRUE(property.IsConnectedSrcObject(curveNode));
        // The curve node and its first channel belong to the scene.
        EXPECT_EQ(curveNode->GetDocument(), scene);
        EXPECT_EQ(curveNode->GetSrcObject()->GetDocument(), scene);
    }
    EXPECT_TRUE(property.GetFlag(ZemPropertyFlags::eFlagAnimated));
}

TEST_F(AnimLayer, CreateCurveNodeReturnsNullIfPropertyCannotBeAnimated)
{
    KZemProperty property = MakeProperty("Color", DTColor3);
    // This property isn't animatable.
    KZemProperty fixed = MakeProperty("Fixed", DTDouble);
    fixed.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, false);
    // `RefusingNode` refuses all connections.
    KZemProperty refused = KZemProperty::Create(RefusingNode::Create(*manager), "Color", DTColor3);
    refused.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
    KZemProperty none;
    // A layer outside a scene can't animate any property.
    KZemAnimStack* elsewhere = KZemAnimStack::Create(manager, "outside any scene");
    KZemAnimLayer* outside = KZemAnimLayer::Create(elsewhere, "layer");

    // All calls must fail, and leave no new objects.
    const int count = CountObjects();
    EXPECT_EQ(layer->CreateCurveNode(nullptr), nullptr);
    EXPECT_EQ(layer->CreateCurveNode(&none), nullptr);
    EXPECT_EQ(layer->CreateCurveNode(&fixed), nullptr);
    EXPECT_EQ(layer->CreateCurveNode(&refused), nullptr);
    EXPECT_EQ(outside->CreateCurveNode(&property), nullptr);
    for (const KZemProperty& untouched : {property, fixed, refused}) {
        EXPECT_FALSE(untouched.GetFlag(ZemPropertyFlags::eFlagAnimated)) << untouched.GetName().Buffer();
    }
    EXPECT_EQ(CountObjects(), count);
}

TEST_F(AnimLayer, AnimationObjectsCannotBeCloned)
{
    KZemProperty property = MakeProperty("Color", DTColor3);
    KZemAnimCurveNode* curveNode = layer->CreateCurveNode(&property);
    KZemAnimCurve* curve = curveNode->CreateCurve(KZemAnimCurveKFCurve::ClassId, "X");
    const int count = CountObjects();
    for (KZemObject::ECloneType type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        EXPECT_EQ(stack->TypedClone(scene, type), nullptr);
        EXPECT_EQ(layer->TypedClone(scene, type), nullptr);
        EXPECT_EQ(curveNode->TypedClone(scene, type), nullptr);
        EXPECT_EQ(curve->TypedClone(scene, type), nullptr);
    }
    EXPECT_EQ(CountObjects(), count);
}

TEST_F(AnimLayer, DestroyingSceneDestroysAllAnimationObjects)
{
    // `GetRecordingMemory` returns how many bytes the keys of all curves use.
    const uint32_t memory = KFCurve::GetRecordingMemory();
    KZemProperty position = MakeProperty("Lcl Translation", DTLocalTranslation);
    KZemProperty weight = MakeProperty("Weight", DTDouble);
    // Animate two properties in both layers.
    for (KZemAnimLayer* each : {layer, upper}) {
        for (const char* channel : {"X", "Y", "Z"}) {
            AddKeys(position.GetCurve<KZemAnimCurveKFCurve>(each, channel, true), {0, 1});
        }
        AddKeys(weight.GetCurve<KZemAnimCurveKFCurve>(each, true), {0, 1});
    }
    EXPECT_GT(KFCurve::GetRecordingMemory(), memory);
    // Destroy some of the objects before the scene.
    upper->Destroy();
    weight.GetCurveNode(layer)->Destroy();
    scene->Destroy();
    EXPECT_EQ(CountObjects(), emptyCount);  // As many as before the scene was created.
    EXPECT_EQ(KFCurve::GetRecordingMemory(), memory);
}
