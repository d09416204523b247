/*
 * Checks that the type of a marker decides which optional properties it has, and how `Reset` and
 * cloning treat them. Occlusion and IK reach come and go with `SetType`, and the getters of their
 * default values return 0 when the type doesn't support them. The tests therefore look at both the
 * property pointers and the values. The last test covers the names and the container of cloned
 * optical references.
 */
#include "zemfilesdk/attributes/marker.h"

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/optical_reference.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

namespace {

class Marker : public ManagerFixture {
protected:
    // Members of the base class are initialized first, so `manager` already exists here.
    KZemMarker* marker = KZemMarker::Create(manager, "marker");
};

using OpticalReference = ManagerFixture;

}  // namespace

TEST_F(Marker, OnlyOpticalMarkersHaveOcclusionAndOnlyIKEffectorsHaveReach)
{
    KZemNode* node = KZemNode::Create(manager, "node");
    node->SetNodeAttribute(marker);
    // `type` is a `KZemMarker::EType`, except for 9, which is unknown. `occlusion` and `reach` say whether
    // markers of this type have these properties.
    const struct {
        int type;
        const char* name;
        bool occlusion, reach;
    } cases[] = {
        {1, "OpticalMarker", true, false}, {3, "IKEffector", false, true}, {2, "FKEffector", false, false},
        {1, "OpticalMarker", true, false}, {9, "Marker", false, false},    {0, "Marker", false, false},
    };
    // One marker passes through all cases in this order, so each change of type must also remove
    // what the previous type added. The optical type occurs twice: the 0.5 set in the first case
    // must be gone in the fourth, where occlusion starts at 0 again.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        marker->SetType(KZemMarker::EType(c.type));
        EXPECT_STREQ(marker->GetTypeName().Buffer(), c.name);
        // Changing the type must not detach the marker from its node.
        EXPECT_EQ(marker->GetNode(), node);
        EXPECT_EQ(marker->GetOcclusion() != nullptr, c.occlusion);
        EXPECT_EQ(marker->GetIKReachTranslation() != nullptr, c.reach);
        EXPECT_EQ(marker->GetIKReachRotation() != nullptr, c.reach);
        EXPECT_EQ(marker->GetDefaultOcclusion(), 0);

        // The setters are called for every type. Without the matching property they must have no
        // effect, so the getters below still return 0.
        marker->SetDefaultOcclusion(0.5);
        marker->SetDefaultIKReachTranslation(20);
        marker->SetDefaultIKReachRotation(30);
        EXPECT_EQ(marker->GetDefaultOcclusion(), c.occlusion ? 0.5 : 0);
        EXPECT_EQ(marker->GetDefaultIKReachTranslation(), c.reach ? 20 : 0);
        EXPECT_EQ(marker->GetDefaultIKReachRotation(), c.reach ? 30 : 0);
    }
}

TEST_F(Marker, ResetRestoresDefaultsButKeepsIKReachProperties)
{
    marker->SetType(KZemMarker::eIKEffector);
    marker->SetDefaultIKReachRotation(30);
    marker->SetIKPivot(KZemVector4(1, 2, 3, 4));
    marker->SetDefaultColor(KZemColor(0, 1, 0, 1));
    marker->Reset();
    EXPECT_EQ(marker->GetIKPivot(), KZemVector4(0, 0, 0, 1));
    EXPECT_EQ(marker->GetColor(), KZemColor(1, 0, 0, 1));
    // The marker is now a standard marker. So `GetDefaultIKReachRotation` returns 0, although the property
    // still exists and has its value.
    EXPECT_EQ(marker->GetDefaultIKReachRotation(), 0);
    EXPECT_NE(marker->GetIKReachRotation(), nullptr);
    // `Reset` left the property in place, so the effector type finds the old 30 again instead of
    // starting with a new property.
    marker->SetType(KZemMarker::eIKEffector);
    EXPECT_EQ(marker->GetDefaultIKReachRotation(), 30);
}

TEST_F(Marker, ClonesOfOpticalMarkersHaveOcclusionProperty)
{
    marker->SetType(KZemMarker::eOptical);
    marker->SetDefaultOcclusion(0.5);
    marker->SetLook(KZemMarker::eSphere);
    marker->SetSize(7);
    marker->SetDefaultColor(KZemColor(0, 1, 0, 1));
    // Deep clones have neither the name nor the occlusion value.
    const struct {
        KZemObject::ECloneType type;
        const char* name;
        double occlusion;
    } cases[] = {
        {KZemObject::eReferenceClone, "marker", 0.5},
        {KZemObject::eDeepClone, "", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        KZemMarker* clone = marker->TypedClone(nullptr, c.type);
        EXPECT_STREQ(clone->GetName(), c.name);
        EXPECT_EQ(clone->GetType(), KZemMarker::eOptical);
        // The lines below dereference this pointer, so a missing property has to end the test
        // here.
        ASSERT_NE(clone->GetOcclusion(), nullptr);
        // The clone's occlusion property must have the right flags too, not just exist.
        EXPECT_TRUE(clone->GetOcclusion()->GetFlag(ZemPropertyFlags::eFlagAnimatable));
        EXPECT_EQ(clone->GetDefaultOcclusion(), c.occlusion);
        EXPECT_EQ(clone->GetLook(), KZemMarker::eSphere);
        EXPECT_EQ(clone->GetSize(), 7);
        EXPECT_EQ(clone->GetColor(), KZemColor(0, 1, 0, 1));
        // Changing the clone doesn't affect the original.
        clone->SetSize(8);
        // A standard marker has no occlusion, so this removes the property from the clone. The
        // original must keep its own property with 0.5.
        clone->SetType(KZemMarker::eStandard);
        EXPECT_EQ(marker->GetSize(), 7);
        EXPECT_EQ(marker->GetDefaultOcclusion(), 0.5);
    }
}

TEST_F(OpticalReference, ReferenceCloneKeepsNameButDeepCloneHasNone)
{
    KZemObject* container = KZemObject::Create(manager, "container");
    const KZemOpticalReference* reference = KZemOpticalReference::Create(manager, "origin");
    EXPECT_STREQ(reference->TypedClone(container, KZemObject::eReferenceClone)->GetName(), "origin");
    EXPECT_STREQ(reference->TypedClone(container, KZemObject::eDeepClone)->GetName(), "");
    EXPECT_EQ(reference->TypedClone(container, KZemObject::eNoClone), nullptr);
    // The reference clone and the deep clone are connected to the container. `eNoClone` created
    // nothing, so the count is 2 and not 3.
    EXPECT_EQ(container->GetSrcObjectCount(KZemOpticalReference::ClassId), 2);
}
