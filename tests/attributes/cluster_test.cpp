/*
 * Tests a cluster's control points, four matrices, user data, connected nodes and cloning. Each
 * test starts with a new `cluster` made through the fixture's `manager`. The helpers turn the
 * cluster's state into plain vectors, so that one comparison covers all points or all matrices.
 * The clone test fills the original, clones it, resets it and only then reads the clones, so
 * leftover dependence on the original would show up.
 */
#include "zemfilesdk/attributes/cluster.h"

#include <cstring>
#include <random>
#include <utility>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

namespace {

using Points = std::vector<std::pair<int, double>>;

// Pairs entry i of the index array with entry i of the weight array. With a count of 0 the loop
// never touches the arrays, which may then be null.
Points GetPoints(const KZemCluster& cluster)
{
    Points points;
    for (int i = 0; i < cluster.GetControlPointIndicesCount(); ++i) {
        points.emplace_back(cluster.GetControlPointIndices()[i], cluster.GetControlPointWeights()[i]);
    }
    return points;
}

// The order matters: `Fill` numbers the matrices by position, and the shear test expects the
// parent matrix at index 3.
const struct {
    void (KZemCluster::*set)(const KZemXMatrix&);
    KZemXMatrix& (KZemCluster::*get)(KZemXMatrix&) const;
} kMatrices[] = {
    {&KZemCluster::SetTransformMatrix, &KZemCluster::GetTransformMatrix},
    {&KZemCluster::SetTransformLinkMatrix, &KZemCluster::GetTransformLinkMatrix},
    {&KZemCluster::SetTransformAssociateModelMatrix, &KZemCluster::GetTransformAssociateModelMatrix},
    {&KZemCluster::SetTransformParentMatrix, &KZemCluster::GetTransformParentMatrix},
};

class Cluster : public ManagerFixture {
protected:
    // Uses values that differ from the defaults, so that a lost value can be told from a copied
    // one.
    void Fill(KZemNode* link, KZemNode* model)
    {
        cluster->SetLink(link);
        cluster->SetAssociateModel(model);
        cluster->SetLinkMode(KZemCluster::eTotal1);
        cluster->SetUserData("id", "data");
        cluster->AddControlPointIndex(5, 0.5);
        double x = 0;
        // `x` is incremented before use, so the X translations are 1, 2, 3 and 4 in the order of
        // `kMatrices`. A mixed-up pair of matrices would change this sequence.
        for (const auto& matrix : kMatrices) (cluster->*matrix.set)({{++x, 0, 0}, {0, 0, 0}, {1, 1, 1}});
    }

    static std::vector<double> GetShifts(const KZemCluster& of)
    {
        std::vector<double> shifts;
        KZemXMatrix result;
        // `result` is reused for each getter, so the translation is read before the next call
        // overwrites it.
        for (const auto& matrix : kMatrices) shifts.push_back((of.*matrix.get)(result).GetT()[0]);
        return shifts;
    }

    // This initializer runs right after the base class is constructed, so `manager` must exist by
    // then, not just from `SetUp` on.
    KZemCluster* cluster = KZemCluster::Create(manager, "cluster");
};

}  // namespace

TEST_F(Cluster, SetControlPointIWCountResizesIndicesAndWeights)
{
    // `Points` contains the index and the weight of each control point.
    cluster->SetControlPointIWCount(0);
    EXPECT_EQ(cluster->GetControlPointIndices(), nullptr);
    cluster->AddControlPointIndex(5, 0.5);
    cluster->AddControlPointIndex(-1, 1.0);  // Ignored.
    cluster->AddControlPointIndex(7, 0.25);
    EXPECT_EQ(GetPoints(*cluster), (Points{{5, 0.5}, {7, 0.25}}));
    // Shrinking to 1 drops {7, 0.25}. Growing to 3 must then add zeros and not bring the old pair
    // back.
    cluster->SetControlPointIWCount(1);
    cluster->SetControlPointIWCount(3);
    EXPECT_EQ(GetPoints(*cluster), (Points{{5, 0.5}, {0, 0.0}, {0, 0.0}}));
    cluster->SetControlPointIWCount(-4);  // Removes all control points.
    cluster->AddControlPointIndex(2, 1.0);
    EXPECT_EQ(GetPoints(*cluster), (Points{{2, 1.0}}));
}

TEST_F(Cluster, MatricesWithShearAreStoredExactly)
{
    // Rotations together with non-uniform scaling result in shear. `kMatrices` contains the setters and
    // getters of the four matrices of a cluster.
    std::mt19937 random(1);
    const auto vector = [&](double low, double high) {
        std::uniform_real_distribution<double> value(low, high);
        return KZemVector4{value(random), value(random), value(random)};
    };
    KZemXMatrix global;
    for (int bone = 0; bone < 20; ++bone) {
        // The compiler chooses the order of the three `vector` calls, so the values can differ
        // between builds. The checks therefore compare only with `global`.
        global *= KZemXMatrix(vector(-9, 9), vector(-180, 180), vector(0.5, 2));
        const auto& matrix = kMatrices[bone % 4];
        // The getter always returns (0, 0, 0, 1) as the fourth column, whatever `given` and `result` contain.
        KZemXMatrix given = global;
        KZemXMatrix result;
        // Element 3 ends the first row and element 15 the last one. `given` is a copy, so `global`
        // keeps the expected fourth column.
        static_cast<double*>(given)[3] = static_cast<double*>(result)[15] = 7;
        (cluster->*matrix.set)(given);
        (cluster->*matrix.get)(result);
        // Compares bits, without tolerance. A cluster that split the matrix into translation,
        // rotation and scaling and rebuilt it would lose the shear and fail.
        EXPECT_EQ(std::memcmp(&result, &global, sizeof global), 0) << bone;
        EXPECT_EQ(cluster->IsTransformParentSet(), bone >= 3);  // The parent matrix is first set for bone 3.
    }
}

TEST_F(Cluster, GetUserDataIgnoresCaseOfId)
{
    cluster->SetUserData("ABC", "x");
    EXPECT_STREQ(cluster->GetUserData("abc"), "x");
    // The whole ID must match, not just its beginning. An unknown ID gives an empty string, not
    // null.
    EXPECT_STREQ(cluster->GetUserData("ab"), "");
}

TEST_F(Cluster, GetLinkReturnsFirstNodeAndGetAssociateModelReturnsLast)
{
    KZemNode* a = KZemNode::Create(manager, "a");
    KZemNode* b = KZemNode::Create(manager, "b");
    // `SetLink` keeps the previous link connected. `SetAssociateModel` replaces the previous model. Both
    // functions ignore null.
    for (KZemNode* node : {a, b, static_cast<KZemNode*>(nullptr)}) {
        cluster->SetLink(node);
        cluster->SetAssociateModel(node);
    }
    EXPECT_EQ(cluster->GetLink(), a);
    EXPECT_EQ(cluster->GetAssociateModel(), b);
    EXPECT_STREQ(cluster->GetAssociateModelName(), "b");
    a->Destroy();
    // Once `a` is gone, `b` is the first remaining link. It is also the model, so destroying it
    // clears both getters.
    EXPECT_EQ(cluster->GetLink(), b);
    b->Destroy();
    EXPECT_EQ(cluster->GetLink(), nullptr);
    EXPECT_EQ(cluster->GetAssociateModel(), nullptr);
}

TEST_F(Cluster, ClonesKeepTheirDataWhenOriginalIsReset)
{
    KZemNode* link = KZemNode::Create(manager, "link");
    KZemNode* model = KZemNode::Create(manager, "model");
    Fill(link, model);                   // Sets all data.
    *cluster = std::as_const(*cluster);  // Self-assignment changes nothing.
    EXPECT_EQ(cluster->TypedClone(nullptr, KZemObject::eNoClone), nullptr);
    const KZemCluster* reference = cluster->TypedClone(nullptr, KZemObject::eReferenceClone);
    const KZemCluster* deep = cluster->TypedClone(nullptr, KZemObject::eDeepClone);
    // Only deep clones have the associate model.
    EXPECT_EQ(reference->GetAssociateModel(), nullptr);
    EXPECT_EQ(deep->GetAssociateModel(), model);

    // The original has the default values again.
    cluster->Reset();
    EXPECT_EQ(cluster->GetLink(), nullptr);
    EXPECT_EQ(cluster->GetAssociateModel(), nullptr);
    EXPECT_STREQ(cluster->GetLinkName(), "");
    EXPECT_EQ(cluster->GetLinkMode(), KZemCluster::eAdditive);
    EXPECT_STREQ(cluster->GetUserData(), "");
    EXPECT_EQ(cluster->GetControlPointWeights(), nullptr);
    // Four zeros: the default matrices have no X translation.
    EXPECT_EQ(GetShifts(*cluster), std::vector<double>(4));
    EXPECT_FALSE(cluster->IsTransformParentSet());

    for (const KZemCluster* clone : {reference, deep}) {
        EXPECT_EQ(clone->GetLink(), link);
        EXPECT_STREQ(clone->GetLinkName(), "link");
        EXPECT_EQ(clone->GetLinkMode(), KZemCluster::eTotal1);
        EXPECT_STREQ(clone->GetUserData("id"), "data");
        EXPECT_EQ(GetPoints(*clone), (Points{{5, 0.5}}));
        // The X translations of the four matrices.
        EXPECT_EQ(GetShifts(*clone), (std::vector<double>{1, 2, 3, 4}));
        EXPECT_TRUE(clone->IsTransformParentSet());
    }
}
