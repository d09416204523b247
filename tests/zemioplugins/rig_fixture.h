#pragma once

#include <Eigen/Geometry>

#include <array>
#include <optional>

#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"

/// Expects that two vectors are equal, apart from rounding errors in text files with six decimals.
#define EXPECT_CLOSE(a, b)                                                                                   \
    EXPECT_LT(((a) - (b)).norm(), 2e-6) << (a).transpose() << " for " << (b).transpose()

namespace zemsdk_vq_infra {

/// Creates a skinned quad to test writers that bake skins. Both bones have a pre-rotation, and one has a
/// rotation pivot. The node of the quad has a geometric transform.
class RigFixture : public ExportFixture {
protected:
    using Affine3d = Eigen::Affine3d;
    using Vector3d = Eigen::Vector3d;

    /// A corner of a polygon that was read from a file, with coordinates in the axis system of the scene.
    struct RigCorner {
        int controlPoint;
        Vector3d position;
        std::optional<Vector3d> normal;
    };

    static Affine3d Move(double x, double y, double z) { return Affine3d(Eigen::Translation3d(x, y, z)); }

    static Affine3d Turn(int axis, double degrees)
    {
        return Affine3d(Eigen::AngleAxisd(degrees * M_PI / 180, Vector3d::Unit(axis)));
    }

    static Vector3d QuadPoint(int index) { return Vector3d(index / 2, index % 2, 0); }

    /// Compares the corners that `exportAndRead` returns with positions and normals that are calculated with
    /// Eigen. Does this for each link mode, in the bind pose and in another pose.
    void ExpectRigAgrees(const std::function<std::vector<RigCorner>()>& exportAndRead)
    {
        for (const auto mode : {KZemCluster::eNormalize, KZemCluster::eAdditive, KZemCluster::eTotal1}) {
            KZemNode *arm = AddNode("arm"), *hand = AddNode("hand");
            KZemNode* body = BuildRig(mode, arm, hand);
            for (const double angle : {0, 35}) {
                arm->SetDefaultR({0, 0, angle});
                hand->SetDefaultR({0, -2 * angle, 0});
                const std::vector<RigCorner> corners = exportAndRead();
                EXPECT_GE(corners.size(), 4u);
                for (const auto& [point, position, normal] : corners) {
                    SCOPED_TRACE(testing::Message()
                                 << "mode " << mode << ", angle " << angle << ", point " << point);
                    const Affine3d all =
                        Blend(mode, angle, point) * Move(0, 1, 0) * Turn(1, 20) * Move(1, 0, 2) * Turn(2, 90);
                    EXPECT_CLOSE(position, all * QuadPoint(point));
                    if (!normal) continue;
                    const Eigen::Matrix3d turn = all.linear().inverse().transpose();
                    EXPECT_CLOSE(*normal, (turn * Vector3d(0.6, 0, 0.8)).normalized());
                }
            }
            body->Destroy();
        }
    }

private:
    KZemNode* BuildRig(KZemCluster::ELinkMode mode, KZemNode* arm, KZemNode* hand)
    {
        KZemMesh* mesh = MakeQuads(1);
        KZemLayerElementNormal* normals = KZemLayerElementNormal::Create(mesh, "");
        normals->SetMappingMode(mode == KZemCluster::eTotal1 ? KZemLayerElement::eByControlPoint
                                                             : KZemLayerElement::eByPolygon);
        normals->SetReferenceMode(KZemLayerElement::eIndexToDirect);
        normals->GetDirectArray().Add(KZemVector4(0.6, 0, 0.8));
        for (int i = 0; i < 4; ++i) normals->GetIndexArray().Add(0);
        mesh->GetLayer(0)->SetNormals(normals);

        KZemNode* body = AddNode("body", mesh);
        body->SetDefaultT({0, 1, 0});
        body->SetDefaultR({0, 20, 0});
        body->SetGeometricTranslation(KZemNode::eSourceSet, {1, 0, 2});
        body->SetGeometricRotation(KZemNode::eSourceSet, {0, 0, 90});
        arm->AddChild(hand);
        arm->SetDefaultT({1, 2, 0});
        arm->SetRotationPivot(KZemNode::eSourceSet, {0, 1, 1});
        arm->SetPreRotation(KZemNode::eSourceSet, {40, 0, 0});
        hand->SetDefaultT({3, 0, 0});
        hand->SetPreRotation(KZemNode::eSourceSet, {0, 0, 90});
        for (KZemNode* bone : {arm, hand}) bone->SetRotationActive(true);
        Bind(body, arm, mWeights[0], mode)->AddControlPointIndex(99, 1);
        Bind(body, hand, mWeights[1], mode);
        return body;
    }

    static std::array<Affine3d, 2> PoseBones(double angle)
    {
        const Affine3d arm = Move(1, 2, 0) * Move(0, 1, 1) * Turn(0, 40) * Turn(2, angle) * Move(0, -1, -1);
        return {arm, arm * Move(3, 0, 0) * Turn(2, 90) * Turn(1, -2 * angle)};
    }

    /// Returns the matrix with which the skin transforms a control point in world space.
    Affine3d Blend(KZemCluster::ELinkMode mode, double angle, int point) const
    {
        const Eigen::Matrix4d identity = Eigen::Matrix4d::Identity();
        Eigen::Matrix4d sum = Eigen::Matrix4d::Zero(), product = identity;
        double total = 0;
        for (int bone = 0; bone < 2; ++bone) {
            const Affine3d motion = PoseBones(angle)[bone] * PoseBones(0)[bone].inverse();
            const double weight = mWeights[bone].at(point);
            sum += weight * motion.matrix();
            product = (weight * motion.matrix() + (1 - weight) * identity) * product;
            total += weight;
        }
        Affine3d skin(product);
        if (mode == KZemCluster::eNormalize && total != 0) skin.matrix() = sum / total;
        if (mode == KZemCluster::eTotal1) skin.matrix() = sum + (1 - total) * identity;
        return skin;
    }

    const std::vector<double> mWeights[2] = {{0.2, 1, 0.25, 0}, {0.2, 0.5, 0, 0}};
};

}  // namespace zemsdk_vq_infra
