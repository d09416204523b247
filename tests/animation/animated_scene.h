#pragma once

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_curve_node.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/scene/scene.h"

#include "tests/core/stand_in.h"

/// Creates a scene with a node and an animation stack. The stack has two layers.
class AnimatedScene : public ObjectFixture {
protected:
    int CountObjects() const
    {
        using Private = zemsdk_vq_infra::KZemSdkManagerPrivate;
        return Private::Of(*manager).mLists[Private::eAllObjects].GetCount();
    }

    zemsdk_vq_infra::KZemProperty MakeProperty(const char* name, const zemsdk_vq_infra::KZemDataType& type)
    {
        auto property = zemsdk_vq_infra::KZemProperty::Create(node, name, type);
        property.ModifyFlag(zemsdk_vq_infra::ZemPropertyFlags::eFlagAnimatable, true);
        return property;
    }

    static zemsdk_vq_infra::KTime Seconds(int seconds)
    {
        zemsdk_vq_infra::KTime time;
        time.SetSecondDouble(seconds);
        return time;
    }

    static void AddKeys(zemsdk_vq_infra::KZemAnimCurve* curve, std::initializer_list<int> seconds)
    {
        zemsdk_vq_infra::KZemAnimCurveKFCurveKey key;
        for (int second : seconds) curve->KeyAdd(Seconds(second), key);
    }

    /// The number of objects before the scene is created.
    const int emptyCount = CountObjects();
    zemsdk_vq_infra::KZemScene* scene = zemsdk_vq_infra::KZemScene::Create(manager, "scene");
    zemsdk_vq_infra::KZemAnimStack* stack = zemsdk_vq_infra::KZemAnimStack::Create(scene, "Walk");
    zemsdk_vq_infra::KZemAnimLayer* layer = zemsdk_vq_infra::KZemAnimLayer::Create(stack, "Base");
    zemsdk_vq_infra::KZemAnimLayer* upper = zemsdk_vq_infra::KZemAnimLayer::Create(stack, "Upper");
    Node* node = Node::Create(scene, "node");
};
