#pragma once

// Surfaces whose skin weights and shape depend only on the positions of the control points. So tests can
// calculate the expected values for any mesh that was made from these surfaces.

#include <algorithm>
#include <cmath>

#include "tests/geometry/edited_mesh.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace tagged_mesh {

class DeformedSurfaces : public ManagerFixture {
protected:
    /// Sets x and y of each control point to its column and row.
    template <class Surface>
    static void Spread(Surface& surface)
    {
        for (int i = 0; i < surface.GetControlPointsCount(); ++i)
            surface.GetControlPoints()[i].Set(i % surface.GetUCount(), i / surface.GetUCount(), i % 3, 1);
    }

    /// Creates a surface that is cubic in U, and quadratic and open in V. The knots are clamped, except in U
    /// if U is periodic.
    template <class Surface = KZemNurb>
    Surface* MakeNurbs(int uCount = 5, typename Surface::ENurbType uForm = Surface::eOpen)
    {
        Surface* surface = Surface::Create(manager, "Hull");
        surface->SetOrder(4, 3);
        surface->SetStep(2, 3);
        surface->InitControlPoints(uCount, uForm, 4, Surface::eOpen);
        for (int i = 0; i < surface->GetUKnotCount(); ++i) {
            surface->GetUKnotVector()[i] =
                uForm == Surface::ePeriodic ? i : std::clamp(i - 3, 0, surface->GetUSpanCount());
        }
        for (int i = 0; i < surface->GetVKnotCount(); ++i)
            surface->GetVKnotVector()[i] = std::clamp(i - 2, 0, 2);
        Spread(*surface);
        return surface;
    }

    KZemPatch* MakePatch(KZemPatch::EPatchType type, int uCount = 4, bool isUClosed = false)
    {
        KZemPatch* patch = KZemPatch::Create(manager, "Sail");
        patch->InitControlPoints(uCount, type, 4, type);
        patch->SetStep(2, 3);
        patch->SetClosed(isUClosed, false);
        Spread(*patch);
        return patch;
    }

    static double ShareAt(const KZemVector4& point) { return 0.1 + 0.05 * point.x + 0.02 * point.y; }
    static KZemVector4 Moved(const KZemVector4& p) { return {2 * p.x + 1, p.y - p.x, p.z + 5}; }

    /// Adds a shape with the positions `Moved`, and a skin with two clusters, which have the weights
    /// `ShareAt` and `1 - ShareAt`. These functions are affine, so they also return the right values for
    /// points that were interpolated between control points.
    template <class Geometry>
    Geometry* Deform(Geometry* geometry)
    {
        KZemSkin* skin = KZemSkin::Create(manager, "");
        KZemShape* shape = KZemShape::Create(manager, "");
        for (const bool isFirst : {true, false}) {
            KZemCluster* cluster = KZemCluster::Create(manager, "");
            cluster->SetLinkMode(KZemCluster::eNormalize);
            cluster->SetLink(bone);
            for (int i = 0; i < geometry->GetControlPointsCount(); ++i) {
                const KZemVector4& point = geometry->GetControlPoints()[i];
                cluster->AddControlPointIndex(i, isFirst ? ShareAt(point) : 1 - ShareAt(point));
                shape->SetControlPointAt(Moved(point), i);
            }
            skin->AddCluster(cluster);
        }
        geometry->AddDeformer(skin);
        geometry->AddShape(shape, "Smile");
        return geometry;
    }

    static KZemCluster& ClusterOf(const KZemGeometry& geometry, int index)
    {
        return *KZemCheckedCast<KZemSkin>(geometry.GetDeformer(0))->GetCluster(index);
    }

    void ExpectSkinFollows(const KZemGeometry& mesh) const
    {
        ASSERT_EQ(mesh.GetDeformerCount(), 1);
        for (const int index : {0, 1}) {
            EXPECT_EQ(ClusterOf(mesh, index).GetLink(), bone);
            const Weights weights = WeightsOf(ClusterOf(mesh, index));
            ASSERT_EQ(int(weights.size()), mesh.GetControlPointsCount());
            for (const auto& [point, weight] : weights) {
                const double share = ShareAt(mesh.GetControlPoints()[point]);
                ASSERT_NEAR(weight, index == 0 ? share : 1 - share, 1e-6) << point;
            }
        }
    }

    static void ExpectShapeFollows(const KZemGeometry& mesh)
    {
        ASSERT_EQ(mesh.GetShapeCount(), 1);
        EXPECT_STREQ(mesh.GetShapeName(0), "Smile");
        ASSERT_EQ(mesh.GetShape(0)->GetControlPointsCount(), mesh.GetControlPointsCount());
        for (int i = 0; i < mesh.GetControlPointsCount(); ++i) {
            const KZemVector4& point = mesh.GetShape(0)->GetControlPoints()[i];
            ASSERT_NEAR(point.Distance(Moved(mesh.GetControlPoints()[i])), 0, 1e-6) << i;
            ASSERT_EQ(point.w, 1);
        }
    }

    KZemNode* NodeWith(KZemNodeAttribute* attribute)
    {
        KZemNode* node = KZemNode::Create(scene, "Node");
        scene->GetRootNode()->AddChild(node);
        node->CreateTakeNode("Walk");
        node->SetNodeAttribute(attribute);
        return node;
    }

    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* bone = KZemNode::Create(scene, "Bone");
    KZemGeometryConverter converter{manager};
};

}  // namespace tagged_mesh
