#include "zemfilesdk/animation/curve_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "tests/animation/curve_node_helpers.h"
#include "zemfilesdk/base/memory.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

KFCurveNode* NewNode(const char* name)
{
    return new KFCurveNode(name, name, nullptr);
}

/// Stores the type of each event, and how many changes the event combines.
struct Listener {
    std::vector<std::pair<int, int>> events;

    static void OnEvent(KFCurveNode*, KFCurveNodeEvent* event, void* object)
    {
        static_cast<Listener*>(object)->events.emplace_back(event->GetType(), event->GetEventCount());
    }
};

}  // namespace

TEST(CurveNode, SortedAddSortsChannelsByNameIgnoringCase)
{
    KFCurveNode node("node", "", nullptr);
    const struct {
        const char* name;
        int index;  // Where the channel is inserted.
    } cases[] = {{"c", 0}, {"a", 0}, {"B", 1}, {"b", 1}, {"d", 4}};
    for (const auto& c : cases) EXPECT_EQ(node.SortedAdd(NewNode(c.name)), c.index) << c.name;
    EXPECT_EQ(node.Find("C"), 3);
    EXPECT_EQ(node.Find("x"), -1);
}

TEST(CurveNode, DestructorDeletesChannelsUnlessNodeIsContainer)
{
    // A container doesn't own its channels. They can belong to another node.
    Listener listener;
    KFCurveNode* channel = NewNode("X");
    channel->CallbackRegister(Listener::OnEvent, &listener);
    {
        KFCurveNode owner("owner", "", nullptr);
        EXPECT_EQ(owner.Add(channel), 0);
        KFCurveNode* below = NewNode("below");
        channel->Add(below);
        {
            KFCurveNode container("container", "", nullptr);
            container.SetContainerType(8);  // Makes the node a container.
            container.Add(channel);
        }
        EXPECT_TRUE(listener.events.empty());
        EXPECT_EQ(channel->GetParent(), &owner);
        // The second argument includes the channels of channels.
        EXPECT_FALSE(owner.IsChild(below));
        EXPECT_TRUE(owner.IsChild(below, true));
    }
    // The channel was destroyed together with `owner`.
    EXPECT_THAT(listener.events, ElementsAre(std::pair(int(KFCURVENODE_EVENT_DESTROY), 1)));
}

TEST(CurveNode, ChannelHasNoParentAfterContainerIsDestroyed)
{
    // The channel is added before the node becomes a container, so the node is its parent.
    KFCurveNode channel("X", "", nullptr);
    {
        KFCurveNode parent("parent", "", nullptr);
        parent.Add(&channel);
        parent.SetContainerType(8);  // Makes the node a container, which doesn't own its channels.
    }
    EXPECT_EQ(channel.GetParent(), nullptr);
}

TEST(CurveNode, DestroyedRemovedOrDeletedChannelIsDetachedFromParent)
{
    KFCurveNode node("node", "", nullptr);
    KFCurveNode* x = NewNode("X");
    KFCurveNode* y = NewNode("Y");
    node.Add(x);
    node.Add(y);
    x->Destroy();
    ASSERT_EQ(node.GetCount(), 1);
    EXPECT_EQ(node.Get(0), y);
    node.Remove(0);
    EXPECT_EQ(y->GetParent(), nullptr);
    y->Destroy();

    // `Delete` also accepts a channel of another node, and removes it there.
    KFCurveNode other("other", "", nullptr);
    other.Delete(node.FindOrCreate("Z"));
    EXPECT_EQ(node.GetCount(), 0);
}

TEST(CurveNode, EventsWhileCallbacksAreDisabledAreSentAsSingleEventAfterwards)
{
    // `CallbackAddEvent` sends an event, and `GetNodeUpdateId` counts the events.
    Listener listener;
    KFCurveNode node("node", "", nullptr);
    node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    EXPECT_EQ(node.GetNodeUpdateId(), 0);  // Events aren't counted without a callback.

    node.CallbackRegister(Listener::OnEvent, &listener);
    node.CallbackEnable(false);
    for (int i = 0; i < 3; ++i) node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    EXPECT_TRUE(listener.events.empty());
    node.CallbackEnable(true);
    // A single event of the type KFCURVENODE_EVENT_CURVE, for 3 changes.
    EXPECT_THAT(listener.events, ElementsAre(std::pair(4, 3)));
    EXPECT_EQ(node.GetNodeUpdateId(), 3);
}

TEST(CurveNode, CallbackCanUnregisterItselfWhileItIsCalled)
{
    struct Once {
        int calls = 0;
        static void OnEvent(KFCurveNode* node, KFCurveNodeEvent*, void* object)
        {
            ++static_cast<Once*>(object)->calls;
            node->CallbackUnregister(OnEvent, object);
            node->CallbackUnregister(OnEvent, object);  // Has no effect.
        }
    };
    KFCurveNode node("node", "", nullptr);
    Once first, second;
    node.CallbackRegister(Once::OnEvent, &first);
    node.CallbackRegister(Once::OnEvent, &second);
    node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(second.calls, 1);
}

TEST(CurveNode, CreateFromDataTypeSetsChannelsAndLayerType)
{
    // A matrix has 16 channels. All after the third are called " ".
    std::vector<std::string> ofMatrix = {"X", "Y", "Z"};
    ofMatrix.resize(16, " ");
    const struct {
        KDataType* dataType;
        int layerType;  // 1 adds values, 2 multiplies rotations, and 3 multiplies scalings.
        std::vector<std::string> channels;
    } cases[] = {
        {KDataTypeNumber::DataType, 1, {}},
        {KDataTypeTime::DataType, 1, {}},
        {KDataTypeLclRotation::DataType, 2, {"X", "Y", "Z"}},
        {KDataTypeScalingUV::DataType, 3, {"X", "Y", "Z"}},
        {KDataTypeColorAndAlpha::DataType, 1, {"X", "Y", "Z", " "}},
        {KDataTypeMatrixRotation::DataType, 2, ofMatrix},
        {nullptr, 1, {}},
    };
    for (const auto& c : cases) {
        const NodePtr node(FCurveNodeCreateFromDataType(c.dataType, "name"));
        EXPECT_EQ(node->GetLayerType(), c.layerType);
        EXPECT_STREQ(node->GetTypeName(), c.dataType ? c.dataType->GetName() : "");
        ASSERT_EQ(node->GetCount(), int(c.channels.size()));
        for (int i = 0; i < node->GetCount(); ++i) EXPECT_EQ(node->Get(i)->GetName(), c.channels[size_t(i)]);
    }
}

TEST(CurveNode, FindRecursiveFindsDescendantsByPath)
{
    KFCurveNode root("root", "", nullptr);
    // The root has the channels "Group" and "t". "Group" contains the translation "moved", with "X", "Y" and
    // "Z".
    KFCurveNode* group = root.FindOrCreate("Group", false);
    KFCurveNode* moved = FCurveNodeCreateFromDataType(KDataTypeLclTranslation::DataType, "moved");
    group->Add(moved);
    KFCurveNode* late = root.FindOrCreate("t");
    // Paths can omit nodes, such as "Group", and ignore case. The exception is the uppercase "T", which also
    // finds the local translation, although this node is called "moved" here.
    const struct {
        const char* path;
        KFCurveNode* node;
    } cases[] = {
        {"group", group},     {"T", moved},         {"T/X", moved->Get(0)}, {"GROUP/moved/z", moved->Get(2)},
        {"y", moved->Get(1)}, {"t", late},          {"T/X/Y", nullptr},     {"Grou", nullptr},
        {"S", nullptr},       {"Group/t", nullptr}, {"", nullptr},
    };
    for (const auto& c : cases) EXPECT_EQ(root.FindRecursive(c.path), c.node) << c.path;
    EXPECT_EQ(root.FindRecursive(KDataTypeLclTranslation::DataType), moved);
    // `FindOrCreate` ignores case, and creates a missing curve.
    EXPECT_EQ(root.FindOrCreate("GROUP"), group);
    EXPECT_NE(group->FCurveGet(), nullptr);
}

TEST(CurveNode, GetTransformCurvesRequiresAllNineCurves)
{
    // These are the X, Y and Z curves of the translation, the rotation and the scaling.
    KFCurveNode root("root", "", nullptr);
    KFCurve *t[3], *r[3], *s[3];
    for (KDataType* type :
         {KDataTypeLclTranslation::DataType, KDataTypeLclRotation::DataType, KDataTypeLclScaling::DataType}) {
        EXPECT_FALSE(root.GetTransformCurves(t, r, s));
        root.Add(MakeNode(type).release());
    }
    ASSERT_TRUE(root.GetTransformCurves(t, r, s));
    EXPECT_EQ(r[1], root.Get(1)->Get(1)->FCurveGet());
    root.Get(2)->Get(2)->FCurveSet(nullptr);
    EXPECT_FALSE(root.GetTransformCurves(t, r, s));
}

TEST(CurveNode, FCurveSetDeletesOrReturnsOldCurve)
{
    // If the second argument is false, `FCurveSet` returns the old curve. Otherwise it deletes this curve and
    // returns null.
    Listener listener;
    KFCurveNode node("node", "", nullptr);
    node.CallbackRegister(Listener::OnEvent, &listener);
    KFCurve* first = KFCurveCreate();
    EXPECT_EQ(node.FCurveSet(first), nullptr);
    EXPECT_EQ(node.FCurveSet(first, false), nullptr);  // The node already has this curve, so nothing changes.
    EXPECT_EQ(listener.events.size(), 1u);
    EXPECT_EQ(node.FCurveSet(nullptr, false), first);
    // Without a curve, there is no color.
    EXPECT_EQ(node.GetColor(), nullptr);
    node.FCurveReplace(first);
    EXPECT_EQ(node.FCurveSet(KFCurveCreate()), nullptr);
}

TEST(CurveNode, AttachedClonesShareNamesWithOriginal)
{
    // `Clone(true)` returns an attached clone. The original is its template, and both share their names.
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType, {1, 2, 3});
    const NodePtr attached(node->Clone(true)), free(node->Clone());
    node->Get(1)->SetTimeWarpName("warp");
    EXPECT_STREQ(attached->Get(1)->GetTimeWarpName(), "warp");
    EXPECT_STREQ(free->Get(1)->GetTimeWarpName(), "Y");
    EXPECT_EQ(attached->TemplateGet(), node.get());
    EXPECT_EQ(attached->Get(2)->FCurveGet()->GetValue(), 3);

    // TemplateSet attaches an existing node in the same way. Without a template, the node keeps its names.
    free->TemplateSet(node.get());
    EXPECT_STREQ(free->Get(1)->GetTimeWarpName(), "warp");
    free->TemplateSet(nullptr);
    EXPECT_STREQ(free->GetName(), node->GetName());
}

TEST(CurveNode, DataNodeGetReturnsLastNodeInChainOfDataNodes)
{
    // A node can refer to another node as its data node, which can have a data node too.
    const NodePtr a = MakeNode(KDataTypeVector::DataType), b = MakeNode(KDataTypeVector::DataType);
    const NodePtr c = MakeNode(KDataTypeVector::DataType);
    EXPECT_EQ(a->DataNodeGet(), a.get());
    a->DataNodeSet(b.get());
    b->DataNodeSet(c.get(), false);  // `false` excludes the channels, so those of `b` have no data nodes.
    EXPECT_EQ(a->DataNodeGet(), c.get());
    EXPECT_EQ(a->Get(1)->DataNodeGet(), b->Get(1));
    // If a node is its own data node, the chain ends there.
    a->DataNodeSet(a.get());
    EXPECT_EQ(a->DataNodeGet(), a.get());
    EXPECT_EQ(a->Get(1)->DataNodeGet(), a->Get(1));
}

TEST(CurveNode, SetVisibilityChangesSingleChannelOrAllChannelsAndLayers)
{
    const NodePtr node = MakeNode(KDataTypeVector::DataType);
    node->CreateLayerAt(1);
    // Arguments: visible, recursive, recurseLayers, childIndex.
    node->SetVisibility(true, false, false, 1);
    EXPECT_FALSE(node->GetVisibility());
    // Channels with a curve are editable if they are visible.
    EXPECT_TRUE(node->Get(1)->IsEditable());
    EXPECT_FALSE(node->Get(0)->IsEditable());
    node->SetVisibility(true, true, true);
    EXPECT_TRUE(node->LayerGet()->Get(2)->GetVisibility());
}

TEST(CurveNode, AddAndSortedAddThrowIfMemoryRunsOut)
{
    const NodePtr node(NewNode("parent"));
    const NodePtr child(NewNode("child"));
    const KZemDefaultMemoryAllocator runtime;
    // Let each call of `ZemSdkRealloc` fail.
    SetReallocHandler([](void*, size_t) -> void* { return nullptr; });
    EXPECT_THROW(node->Add(child.get()), std::bad_alloc);
    EXPECT_THROW(node->SortedAdd(child.get()), std::bad_alloc);
    SetReallocHandler(runtime.mReallocHandler);
    EXPECT_EQ(node->GetCount(), 0);
    EXPECT_EQ(child->GetParent(), nullptr);
}
