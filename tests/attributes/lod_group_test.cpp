/*
 * Checks how a LOD group stores its levels: access by index, appending after existing properties,
 * and independence of clones. Each level is a child property whose name is "Level" plus its
 * zero-based index, so the index passed to a getter and the name passed to `Find` lead to the same
 * level.
 */
#include "zemfilesdk/attributes/lod_group.h"

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

using LodGroup = ManagerFixture;

static zemDistance Feet(double value)
{
    return {value, "ft"};
}

TEST_F(LodGroup, SetAndGetThresholdFailForMissingLevels)
{
    KZemLodGroup* group = KZemLodGroup::Create(manager, "");
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(group);
    ASSERT_EQ(node->GetLodGroup(), group);

    EXPECT_TRUE(group->AddThreshold(Feet(10)));
    EXPECT_TRUE(group->AddThreshold(Feet(20)));
    // Two levels exist, so -1 lies below the range and 2 is the first index past its end. Index 1
    // is set to 31 ft and read back. Setting index 2 must fail rather than create a level, so the
    // count below is still 2.
    for (int index : {-1, 0, 1, 2, 3}) {
        const bool exists = index == 0 || index == 1;
        zemDistance distance = Feet(-1);  // Stays unchanged if there is no such level.
        EXPECT_EQ(group->SetThreshold(index, Feet(30 + index)), exists);
        EXPECT_EQ(group->GetThreshold(index, distance), exists);
        EXPECT_EQ(distance, Feet(exists ? 30 + index : -1));
    }
    EXPECT_EQ(group->GetNumThresholds(), 2);
    EXPECT_EQ(KZemLodGroup::Create(manager, "")->GetNumThresholds(), 0);
}

TEST_F(LodGroup, NewLevelsAreAppendedToLevelsFromFile)
{
    KZemLodGroup* group = KZemLodGroup::Create(manager, "");
    // Readers create the properties of the levels directly, without `AddThreshold` and `AddDisplayLevel`.
    for (const char* name : {"Level0", "Level1", "Level2"}) {
        KZemProperty::Create(group->Thresholds, name, DTDistance);
        KZemProperty::Create(group->DisplayLevels, name, DTEnum);
    }
    // The new name must follow from the properties that exist: after "Level0" to "Level2" comes
    // "Level3".
    EXPECT_TRUE(group->AddThreshold(Feet(5)));
    EXPECT_TRUE(group->AddDisplayLevel(KZemLodGroup::EDisplayLevel(9)));  // Unknown values are allowed.
    EXPECT_EQ(KZemGet<zemDistance>(group->Thresholds.Find("Level3")), Feet(5));
    KZemLodGroup::EDisplayLevel level = {};
    EXPECT_TRUE(group->GetDisplayLevel(3, level));
    EXPECT_EQ(level, 9);
    EXPECT_EQ(group->GetNumDisplayLevels(), 4);
}

TEST_F(LodGroup, AddingThresholdToCloneDoesNotChangeOriginal)
{
    for (const auto type : {KZemObject::eDeepClone, KZemObject::eReferenceClone}) {
        KZemLodGroup* group = KZemLodGroup::Create(manager, "");
        group->AddThreshold(Feet(10));
        group->AddThreshold(Feet(20));
        KZemLodGroup* clone = group->TypedClone(nullptr, type);
        clone->AddThreshold(Feet(30));
        // The original has only "Level0" and "Level1". The third level must exist in the clone
        // alone.
        EXPECT_FALSE(group->Thresholds.Find("Level2").IsValid());
        ASSERT_EQ(clone->GetNumThresholds(), 3) << type;
        for (int i = 0; i < 3; ++i) {
            zemDistance distance;
            EXPECT_TRUE(clone->GetThreshold(i, distance));
            // 10 and 20 ft come from the original, and 30 ft was added to the clone.
            EXPECT_EQ(distance, Feet(10 + 10 * i));
        }
    }
}
