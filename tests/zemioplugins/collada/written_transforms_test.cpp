// Compares the transforms in written Collada files with those in the scene, with and without the library's
// reader.

#include <Eigen/Geometry>

#include <map>
#include <sstream>

#include "tests/zemioplugins/collada/random_nodes.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/zemioplugins/collada/dae_reading_p.h"
#include "zemfilesdk/zemioplugins/collada/reader_collada.h"

namespace zemsdk_vq_infra {

namespace {

using Eigen::Affine3d;
using Eigen::Vector3d;

constexpr double kRadians = 3.14159265358979323846 / 180;

Affine3d FromScene(const KZemXMatrix& matrix)
{
    Affine3d result;
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) result.matrix()(row, column) = matrix[column][row];
    }
    return result;
}

Affine3d ReadStep(xmlNode* element)
{
    std::istringstream text(DaeGetContent(element).Buffer());
    Affine3d step = Affine3d::Identity();
    if (DaeIsNamed(element, "matrix")) {
        for (int i = 0; i < 16; ++i) text >> step.matrix()(i / 4, i % 4);
        return step;
    }
    Vector3d vector;
    double angle = 0;
    text >> vector.x() >> vector.y() >> vector.z() >> angle;
    if (DaeIsNamed(element, "translate")) step.translate(vector);
    if (DaeIsNamed(element, "scale")) step.scale(vector);
    if (DaeIsNamed(element, "rotate") && vector.norm() > 0) {
        step.rotate(Eigen::AngleAxisd(angle * kRadians, vector.normalized()));
    }
    return step;
}

/// Calculates the global transforms of the elements in a Collada document.
///
/// Follows the rules of the format, except for post-rotations: the file contains them as they are in the
/// scene, where their inverse is applied.
struct KWorld {
    void Read(xmlNode* parent, const Affine3d& above)
    {
        for (xmlNode* element : DaeChildren(parent)) {
            if (!DaeIsNamed(element, "node")) continue;
            const std::string id = DaeGetAttribute(element, "id").Buffer();
            Affine3d world = above, post = Affine3d::Identity();
            for (xmlNode* step : DaeChildren(element)) {
                const std::string sid = DaeGetAttribute(step, "sid").Buffer();
                if (sid.rfind("post-rotation", 0) == 0) {
                    post = post * ReadStep(step);
                    continue;
                }
                world = world * post.inverse() * ReadStep(step);
                post.setIdentity();
                const std::string url = DaeGetAttribute(step, "url").Buffer();
                if (!url.empty()) instances.emplace(url, world);
            }
            world = world * post.inverse();
            nodes.emplace(id, world);
            parents.emplace(id, above);
            Read(element, world);
        }
    }

    std::map<std::string, Affine3d> nodes, instances;
    /// The global transform of the parent element, for the id of each node.
    std::map<std::string, Affine3d> parents;
};

class ColladaTransforms : public ColladaRandomNodes {
protected:
    KZemNode* AddRandomNode(int number)
    {
        KZemNode* node = PlaceNode(number);
        node->SetUseRotationSpaceForLimitOnly(kSet, PickIndex(4) == 0);
        PickPivots(node);
        const int kind = PickIndex(4);
        if (kind == 0) {
            node->SetNodeAttribute(KZemCamera::Create(scene, ""));
            if (PickIndex(2)) node->SetPostRotation(kSet, {0, -90, 0});
        } else if (kind == 1) {
            AddLight(node);
        } else if (kind == 2) {
            node->SetNodeAttribute(MakeQuads(1));
            if (!nodes.empty()) Bind(node, nodes[0], {1, 1, 1, 1});
        }
        nodes.push_back(node);
        return node;
    }

    /// The tolerance is large, because the library evaluates nodes less precisely near a gimbal lock.
    static void ExpectNear(const Affine3d& found, const Affine3d& wanted, const std::string& what)
    {
        const double size = 1 + wanted.matrix().cwiseAbs().maxCoeff();
        EXPECT_LT((found.matrix() - wanted.matrix()).cwiseAbs().maxCoeff() / size, 1e-2) << what;
    }
};

}  // namespace

TEST_F(ColladaTransforms, ExportedNodesHaveTheSameGlobalTransformsAsInTheScene)
{
    for (int i = 0; i < 60; ++i) AddRandomNode(i);
    for (const auto& [singleMatrix, isRootMoved] :
         {std::pair(true, false), std::pair(false, false), std::pair(true, true), std::pair(false, true)}) {
        SetOption("SingleMatrix", singleMatrix);
        if (isRootMoved) {
            scene->GetRootNode()->SetDefaultT({1, 2, 3});
            scene->GetRootNode()->SetDefaultR({40, 50, 60});
            scene->GetRootNode()->SetDefaultS({2, 2, 2});
        }
        const ColladaDocument document = Write();
        // `KWorld` calculates the global transforms of the nodes in the file, and of the objects that they
        // instantiate, without the library.
        KWorld world;
        world.Read(DaeFindChild(DaeFindChild(document.GetRoot(), "library_visual_scenes"), "visual_scene"),
                   Affine3d::Identity());
        for (KZemNode* node : nodes) {
            const std::string id = node->GetName();
            const std::string what = id + (singleMatrix ? ", single matrix" : ", separate transforms") +
                                     (isRootMoved ? ", transformed root node" : "");
            const Affine3d global = FromScene(node->GetGlobalFromCurrentTake(KTime(0)));
            if (KZemNode* parent = node->GetParent(); parent->GetParent()) {
                ExpectNear(world.parents.at(id), FromScene(parent->GetGlobalFromCurrentTake(KTime(0))), what);
            }
            // In the file, cameras and lights look along -Z. In the scene, cameras look along X, and lights
            // along -Y. Point lights have no direction. The nodes of skinned meshes are written without a
            // transform.
            const auto turn = [&](double angle, const Vector3d& axis) {
                return global * Eigen::AngleAxisd(angle * kRadians, axis);
            };
            const KZemLight* light = node->GetLight();
            if (node->GetCamera()) {
                const Affine3d& camera = world.instances.at("#" + id + "-lib");
                ExpectNear(camera, Affine3d(turn(-90, Vector3d::UnitY())), what);
            } else if (light) {
                const double angle = light->GetLightType() == KZemLight::ePointLight ? 0 : -90;
                ExpectNear(world.instances.at("#" + id + "-lib"), Affine3d(turn(angle, Vector3d::UnitX())),
                           what);
            } else if (!KZemWriterColladaPrivate::IsSkinned(*node)) {
                ExpectNear(world.nodes.at(id), global, what);
            }
        }
    }
}

TEST_F(ColladaTransforms, ExportAndImportKeepTransformsIfNodeNamesAlreadyExist)
{
    for (int i = 0; i < 40; ++i) AddRandomNode(i);
    for (const bool singleMatrix : {true, false}) {
        SetOption("SingleMatrix", singleMatrix);
        ASSERT_TRUE(Export("scene.dae")) << message;
        KZemScene* target = KZemScene::Create(manager, "");
        // The nodes of the file are called "node0" to "node39" too.
        for (int i = 0; i < 40; ++i) {
            target->GetRootNode()->AddChild(KZemNode::Create(target, ("node" + std::to_string(i)).c_str()));
        }
        KZemReaderCollada reader(*manager, 0);
        ASSERT_TRUE(reader.FileOpen((folder / "scene.dae").data()) && reader.Read(target, nullptr));

        // Returns an imported node. Its name has a suffix, because the original name already existed. If the
        // attribute of the node is in an additional child, returns this child, which is the last match.
        const auto find = [&](const std::string& start) {
            KZemNode* found = nullptr;
            for (int i = 0; i < target->GetNodeCount(); ++i) {
                if (std::string(target->GetNode(i)->GetName()).rfind(start, 0) == 0)
                    found = target->GetNode(i);
            }
            return found;
        };
        for (KZemNode* node : nodes) {
            if (KZemWriterColladaPrivate::IsSkinned(*node)) continue;
            const std::string name = node->GetName();
            KZemNode* read = find(name + "_");
            const std::string what = name + (singleMatrix ? ", single matrix" : ", separate transforms");
            ASSERT_TRUE(read) << what;
            ExpectNear(FromScene(read->GetGlobalFromCurrentTake(KTime(0))),
                       FromScene(node->GetGlobalFromCurrentTake(KTime(0))), what);
        }
        target->Destroy();
    }
}

}  // namespace zemsdk_vq_infra
