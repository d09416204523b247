// Saves scenes with reference clones whose originals are in another scene.

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/scene_facts.h"
#include "tests/zemioplugins/round_trip/test_scene.h"

namespace zemsdk_vq_infra {
namespace {

/// Returns the members, sorted by address. A save can change their order in the scene.
std::vector<KZemObject*> GetMembers(const KZemScene& scene)
{
    std::vector<KZemObject*> members;
    for (int i = 0; KZemObject* member = scene.GetSrcObject(i); ++i) members.push_back(member);
    std::sort(members.begin(), members.end());
    return members;
}

TEST(CloneOfOtherScene, SavingCloneOfObjectFromOtherSceneChangesNeitherScene)
{
    // The saved file also contains the original of the clone. So saving temporarily moves the original out of
    // its own scene. Afterwards, the original must be back.
    const TemporaryFolder folder;
    // Each round clones the next object of the scene `other` into the scene `scene`.
    for (int member = 0;; ++member) {
        TestScene testScene;
        testScene.AddTestContent();
        KZemScene& other = *testScene.mScene;
        const KZemObject* original = other.GetSrcObject(member);
        if (!original) break;
        SCOPED_TRACE(std::string(original->GetClassId().GetName()) + " " + original->GetName());
        KZemScene& scene = *(testScene.mScene = KZemScene::Create(testScene.mManager.get(), "scene"));
        scene.ConnectSrcObject(original->Clone(nullptr, KZemObject::eReferenceClone));
        // Saving creates videos for textures. Create them now, so that they don't count as a change.
        scene.ConnectVideos();
        const Facts before = GatherFacts(other);
        const auto otherMembers = GetMembers(other), members = GetMembers(scene);

        ASSERT_EQ(testScene.Save(folder / "scene.zem", eBinary), "");
        EXPECT_EQ(FindMissing(before, GatherFacts(other)), "");
        EXPECT_EQ(GetMembers(other), otherMembers);
        EXPECT_EQ(GetMembers(scene), members);

        // The file also contains objects of `other`, but the loaded scene gets no additional textures.
        TestScene elsewhere;
        EXPECT_EQ(elsewhere.Load(folder / "scene.zem"), "");
        EXPECT_EQ(elsewhere.mScene->GetTextureCount(), scene.GetTextureCount());
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
