#include "zemfilesdk/animation/curve_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

KFCurveNode* NewNode(const char* name)
{
    return new KFCurveNode(name, name, nullptr);
}

/// Keeps the types of the events of a node, each with the changes that it stands for.
struct Listener {
    std::vector<std::pair<int, int>> events;

    static void Hear(KFCurveNode*, KFCurveNodeEvent* event, void* object)
    {
        static_cast<Listener*>(object)->events.emplace_back(event->GetType(), event->GetEventCount());
    }
};

}  // namespace

TEST(CurveNode, SortsChannelsByNameWithoutCase)
{
    KFCurveNode node("node", "", nullptr);
    const struct {
        const char* name;
        int index;
    } cases[] = {{"c", 0}, {"a", 0}, {"B", 1}, {"b", 1}, {"d", 4}};
    for (const auto& c : cases) EXPECT_EQ(node.SortedAdd(NewNode(c.name)), c.index) << c.name;
    EXPECT_EQ(node.Find("C"), 3);
    EXPECT_EQ(node.Find("x"), -1);
}

TEST(CurveNode, OwnsItsChannelsUnlessItIsAContainer)
{
    Listener listener;
    KFCurveNode* channel = NewNode("X");
    channel->CallbackRegister(Listener::Hear, &listener);
    {
        KFCurveNode owner("owner", "", nullptr);
        EXPECT_EQ(owner.Add(channel), 0);
        KFCurveNode* below = NewNode("below");
        channel->Add(below);
        {
            KFCurveNode container("container", "", nullptr);
            container.SetContainerType(8);
            container.Add(channel);
        }
        EXPECT_TRUE(listener.events.empty());
        EXPECT_EQ(channel->GetParent(), &owner);
        EXPECT_FALSE(owner.IsChild(below));
        EXPECT_TRUE(owner.IsChild(below, true));
    }
    EXPECT_THAT(listener.events, ElementsAre(std::pair(int(KFCURVENODE_EVENT_DESTROY), 1)));
}

TEST(CurveNode, AChannelThatGoesLeavesItsParent)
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
}

TEST(CurveNode, EventsHeldBackComeAsOne)
{
    Listener listener;
    KFCurveNode node("node", "", nullptr);
    node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    EXPECT_EQ(node.GetNodeUpdateId(), 0);

    node.CallbackRegister(Listener::Hear, &listener);
    node.CallbackEnable(false);
    for (int i = 0; i < 3; ++i) node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    EXPECT_TRUE(listener.events.empty());
    node.CallbackEnable(true);
    EXPECT_THAT(listener.events, ElementsAre(std::pair(4, 3)));
    EXPECT_EQ(node.GetNodeUpdateId(), 3);
}

TEST(CurveNode, ACallbackMayUnregisterItself)
{
    struct Once {
        int calls = 0;
        static void Hear(KFCurveNode* node, KFCurveNodeEvent*, void* object)
        {
            ++static_cast<Once*>(object)->calls;
            node->CallbackUnregister(Hear, object);
            node->CallbackUnregister(Hear, object);
        }
    };
    KFCurveNode node("node", "", nullptr);
    Once first, second;
    node.CallbackRegister(Once::Hear, &first);
    node.CallbackRegister(Once::Hear, &second);
    node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    node.CallbackAddEvent(KFCURVENODE_EVENT_CURVE);
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(second.calls, 1);
}
