#include "zemfilesdk/attributes/subdiv.h"

#include <climits>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

namespace {

class Subdiv : public ManagerFixture {
protected:
    void SetLevelCount(int count) { subdiv->InitSubdivLevel(count, {}, KZemSubdiv::TessPattern(3)); }

    KZemSubdiv* subdiv = KZemSubdiv::Create(manager, "subdiv");
    KZemMesh* base = KZemMesh::Create(manager, "base");
    KZemMesh* middle = KZemMesh::Create(manager, "middle");
    KZemMesh* finest = KZemMesh::Create(manager, "finest");
};

}  // namespace

TEST_F(Subdiv, ChangingLevelCountKeepsMeshesOfRemainingLevels)
{
    // The levels 0, 1 and 2 contain the base mesh, the middle mesh and the finest mesh.
    SetLevelCount(3);
    subdiv->SetBaseMesh(base);
    subdiv->SetSubdivLevelMesh(2, finest);
    subdiv->SetSubdivLevelMesh(1, middle);
    subdiv->SetSubdivLevelMesh(3, base);      // There is no such level.
    EXPECT_EQ(subdiv->GetCurrentLevel(), 1);  // The last level that was set.
    EXPECT_EQ(subdiv->GetMesh(0), nullptr);   // `GetMesh` doesn't return the base mesh.
    EXPECT_EQ(subdiv->GetFinestMesh(), finest);
    // `GetCurrentMesh` ignores the current level. It returns the base mesh, or the finest mesh after a call
    // of `SetFinestMesh`.
    EXPECT_EQ(subdiv->GetCurrentMesh(), base);
    subdiv->SetFinestMesh(finest);
    EXPECT_EQ(subdiv->GetCurrentMesh(), finest);

    // After the number of levels has changed, the current mesh is that of the new last level, or the base
    // mesh if this level is empty.
    SetLevelCount(2);
    EXPECT_EQ(subdiv->GetCurrentMesh(), middle);
    SetLevelCount(INT_MAX);
    EXPECT_EQ(subdiv->GetMesh(1), middle);
    EXPECT_EQ(subdiv->GetMesh(2), nullptr);
    EXPECT_EQ(subdiv->GetCurrentMesh(), base);
    middle->Destroy();
    EXPECT_EQ(subdiv->GetMesh(1), nullptr);
}

TEST_F(Subdiv, SettingMeshesFailsWithoutLevels)
{
    SetLevelCount(-2);
    EXPECT_EQ(subdiv->GetLevelCount(), 0);
    EXPECT_FALSE(subdiv->SetBaseMesh(base));
    EXPECT_FALSE(subdiv->SetFinestMesh(finest));
    EXPECT_EQ(subdiv->GetCurrentMesh(), nullptr);
}

TEST_F(Subdiv, CanBeNodeAttributeButCannotBeCloned)
{
    KZemNode* node = KZemNode::Create(manager, "node");
    node->SetNodeAttribute(base);
    node->AddNodeAttribute(subdiv);
    EXPECT_EQ(node->GetSubdiv(), subdiv);

    const int geometries = CountLiving<KZemGeometry>();
    EXPECT_EQ(subdiv->TypedClone(nullptr, KZemObject::eDeepClone), nullptr);
    EXPECT_EQ(subdiv->TypedClone(nullptr, KZemObject::eReferenceClone), nullptr);
    EXPECT_EQ(CountLiving<KZemGeometry>(), geometries);
}
