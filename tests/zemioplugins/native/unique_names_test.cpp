#include "zemfilesdk/zemioplugins/native/unique_names_p.h"

#include <gtest/gtest.h>

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/generic_node.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class UniqueNames : public ManagerFixture {
protected:
    std::vector<std::string> GetNames() const
    {
        std::vector<std::string> names;
        for (int i = 0; const KZemObject* member = scene->GetSrcObject(i); ++i)
            names.emplace_back(member->GetName());
        return names;
    }

    KZemScene* scene = KZemScene::Create(manager, "");
};

TEST_F(UniqueNames, FullNamesAreUniqueUntilKUniqueNamesIsDestroyedOrMarkersAreRemoved)
{
    // Some files refer to objects by their full names, which consist of a prefix and a name. While such a
    // file is written, a `KUniqueNames` adds markers to duplicate names.
    scene->GetRootNode()->SetName("World");
    // "_ncl1_1" is the marker of a duplicate name. It can be left over from an earlier write. "_ncl1_x" isn't
    // a marker, because it has no number.
    for (const char* name : {"Scene", "T", "T_ncl1_1", "T", "T", "", "", "Leg_ncl1_x"})
        KZemNode::Create(scene, name);
    for (const char* name : {"T", "T"}) KZemTexture::Create(scene, name);
    for (const char* name : {"arm::hand", "arm::hand"}) KZemGenericNode::Create(scene, name);
    const std::vector<std::string> before = GetNames();
    // The names that readers get after they have removed the markers. Files always call the root node
    // "Scene". The "::" before "arm::hand" shows that "arm" isn't a prefix.
    std::vector<std::string> decoded = before;
    for (std::string& name : decoded) {
        if (name == "T_ncl1_1") name = "T";
        if (name == "World") name = "Scene";
        if (name == "arm::hand") name = "::arm::hand";
    }

    std::optional<native::KUniqueNames> names(*scene);
    EXPECT_STREQ(scene->GetRootNode()->GetName(), "Scene");
    std::set<std::string> fullNames;
    for (int i = 0; const KZemObject* member = scene->GetSrcObject(i); ++i) {
        const std::string name = member->GetNameWithNameSpacePrefix().Buffer();
        EXPECT_TRUE(fullNames.insert(name).second) << name;
    }
    // The destructor restores the original names.
    names.reset();
    EXPECT_EQ(GetNames(), before);

    // Readers call `RemoveNameMarkers` to get the names without markers.
    names.emplace(*scene);
    native::RemoveNameMarkers(*scene);
    EXPECT_EQ(GetNames(), decoded);
}

TEST_F(UniqueNames, UnnamedNodesGetTemporaryNamesWithEAreMarked)
{
    for (const char* name : {"", ""}) KZemNode::Create(scene, name);
    KZemTexture::Create(scene, "");
    const std::vector<std::string> before = GetNames();
    {
        // With `eAreMarked`, unnamed nodes get names, but the texture doesn't.
        const native::KUniqueNames names(*scene, native::KUniqueNames::eAreMarked);
        EXPECT_STREQ(scene->GetNode(1)->GetName(), "_ncl1_1");
        EXPECT_STREQ(scene->GetNode(2)->GetName(), "_ncl1_2");
        EXPECT_STREQ(scene->GetTexture(0)->GetName(), "");
        native::RemoveNameMarkers(*scene);
        EXPECT_STREQ(scene->GetNode(2)->GetName(), "");
    }
    EXPECT_EQ(GetNames(), before);
}

}  // namespace
