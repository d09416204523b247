// Saving and loading of the clusters, curves and shapes of surfaces, which have records of their own in
// files.

#include <gtest/gtest.h>

#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

namespace {

class TravellingSurfaces : public testing::Test {
protected:
    /// Saves the scene of `home`, and loads the file into the scene of `away`.
    void Send()
    {
        EXPECT_EQ(home.Save(folder / "sent.zem", eBinary), "");
        EXPECT_EQ(away.Load(folder / "sent.zem"), "");
    }

    template <class T>
    T* FindArrived(const char* name)
    {
        return KZemCheckedCast<T>(away.mScene->FindSrcObject(T::ClassId, name));
    }

    /// Saves and loads a surface with 3 x 2 control points, and a cluster that contains the point with the
    /// index 1. Expects that the loaded cluster contains the index `expected`.
    template <class Surface>
    void ExpectSkinnedPoint(bool flipUV, bool flipLinks, int expected)
    {
        home.mScene->Clear();
        Surface* surface = Surface::Create(home.mScene, "sheet");
        surface->SetOrder(2, 2);
        surface->InitControlPoints(3, Surface::eOpen, 2, Surface::eOpen);
        for (int i = 0; i < 6; ++i) surface->GetControlPoints()[i] = KZemVector4(i, 0, 0, 1);
        surface->SetApplyFlipUV(flipUV);
        surface->SetApplyFlipLinks(flipLinks);
        KZemNode::Create(home.mScene->GetRootNode(), "sheet")->SetNodeAttribute(surface);
        KZemCluster* cluster = KZemCluster::Create(home.mScene, "pull");
        cluster->SetLink(KZemNode::Create(home.mScene->GetRootNode(), "bone"));
        cluster->AddControlPointIndex(1, 0.5);
        KZemSkin* skin = KZemSkin::Create(home.mScene, "");
        skin->AddCluster(cluster);
        surface->AddDeformer(skin);

        Send();
        EXPECT_EQ(cluster->GetControlPointIndices()[0], 1);
        KZemCluster* arrived = FindArrived<KZemCluster>("pull");
        ASSERT_TRUE(arrived && arrived->GetControlPointIndicesCount() == 1);
        EXPECT_EQ(arrived->GetControlPointIndices()[0], expected)
            << "SetApplyFlipUV(" << flipUV << "), SetApplyFlipLinks(" << flipLinks << ")";
        // If U and V are exchanged, the control point with the index 1 gets the index 2.
        EXPECT_EQ(FindArrived<Surface>("sheet")->GetControlPoints()[flipUV ? 2 : 1].x, 1);
    }

    TemporaryFolder folder;
    TestScene home, away;
};

TEST_F(TravellingSurfaces, SetApplyFlipLinksChangesControlPointIndicesInSavedClusters)
{
    // `ExpectSkinnedPoint` saves and loads a surface with 3 x 2 control points, and a cluster that contains
    // the point with the index 1. If U and V are exchanged, this point has the index 2.
    //
    // `SetApplyFlipUV` exchanges U and V of the surface in the file, but only `SetApplyFlipLinks` changes the
    // index in the cluster. The last argument is the index that the loaded cluster should contain.
    for (const bool flipUV : {false, true}) {
        for (const bool flipLinks : {false, true}) {
            ExpectSkinnedPoint<KZemNurb>(flipUV, flipLinks, flipLinks ? 2 : 1);
            ExpectSkinnedPoint<KZemNurbsSurface>(flipUV, flipLinks, flipLinks ? 2 : 1);
        }
    }
}

TEST_F(TravellingSurfaces, SetApplyFlipUVSwapsCoordinatesOfSaved2DCurvesOnSurface)
{
    // `SetApplyFlipUV` exchanges U and V of a surface in saved files. The coordinates of a 2D curve on the
    // surface are U and V, so they are exchanged too. A 3D curve doesn't change.
    home.AddSurfaces();
    auto* sail =
        KZemCheckedCast<KZemNurbsSurface>(home.mScene->FindSrcObject(KZemNurbsSurface::ClassId, "sail"));
    KZemNurbsCurve* curve = KZemNurbsCurve::Create(home.mScene, "seam");
    curve->SetOrder(2);
    curve->InitControlPoints(2, KZemNurbsCurve::eOpen);
    for (int i = 0; i < 2; ++i) curve->GetControlPoints()[i] = KZemVector4(1, 2, 0, 3);
    KZemNode* node = KZemNode::Create(home.mScene, "seam");
    node->SetNodeAttribute(curve);
    sail->AddCurveOnSurface(node);

    for (const auto dimension : {KZemNurbsCurve::e2D, KZemNurbsCurve::e3D}) {
        for (const bool flipUV : {false, true}) {
            curve->SetDimension(dimension);
            sail->SetApplyFlipUV(flipUV);
            // Saves the scene, and loads the file into another one.
            Send();
            ASSERT_EQ(FindArrived<KZemNurbsSurface>("sail")->GetCurveOnSurfaceCount(), 1);
            const bool isSwapped = flipUV && dimension == KZemNurbsCurve::e2D;
            EXPECT_EQ(FindArrived<KZemNurbsCurve>("seam")->GetControlPoints()[1],
                      isSwapped ? KZemVector4(2, 1, 0, 3) : KZemVector4(1, 2, 0, 3));
        }
    }
}

TEST_F(TravellingSurfaces, SaveAndLoadKeepShapeWeightsOfFlippedSurfaceAndItsClones)
{
    home.AddSurfaces();
    auto* urn = KZemCheckedCast<KZemNurb>(home.mScene->FindSrcObject(KZemNurb::ClassId, "urn"));
    // The surface "urn" has the shape "dent" with the weight 30. Its clone "twin" gets the weight 70, and its
    // clone "same" inherits the weight 30.
    for (const char* name : {"twin", "same"}) {
        auto* clone = KZemCheckedCast<KZemNurb>(urn->Clone(home.mScene, KZemObject::eReferenceClone));
        clone->SetName(name);
        KZemNode::Create(home.mScene->GetRootNode(), name)->SetNodeAttribute(clone);
        if (*name == 't') clone->SetDefaultShape("dent", 70);
    }
    // Exchange U and V of the surface in the file.
    urn->SetApplyFlipUV(true);
    // Saves the scene, and loads the file into another one.
    Send();
    for (const auto& [name, weight] : {std::pair("urn", 30), {"twin", 70}, {"same", 30}}) {
        KZemNurb* arrived = FindArrived<KZemNurb>(name);
        ASSERT_TRUE(arrived && arrived->GetShapeCount() == 1) << name;
        EXPECT_EQ(arrived->GetDefaultShape("dent"), weight) << name;
    }
}

TEST_F(TravellingSurfaces, SaveWritesUnloadedShapeOfSurfaceWithFlippedUV)
{
    home.AddSurfaces();
    auto* urn = KZemCheckedCast<KZemNurb>(home.mScene->FindSrcObject(KZemNurb::ClassId, "urn"));
    // Exchange U and V of the surface in the file.
    urn->SetApplyFlipUV(true);
    // Unload the shape. This moves its content from memory to a temporary file.
    home.mScene->SetPeripheral(TMPFILE_PERIPHERAL);
    urn->GetShape(0)->ContentUnload();
    ASSERT_FALSE(urn->GetShape(0)->ContentIsLoaded());
    // Saves the scene, and loads the file into another one. Afterwards, the original shape is still unloaded.
    Send();
    EXPECT_FALSE(urn->GetShape(0)->ContentIsLoaded());
    const KZemNurb* arrived = FindArrived<KZemNurb>("urn");
    ASSERT_TRUE(arrived && arrived->GetShapeCount() == 1);
    // The shape moves a single control point by 2. The exchange of U and V changes the index of this point
    // from 4 to 3.
    EXPECT_EQ(arrived->GetShape(0)->GetControlPoints()[3].z, arrived->GetControlPoints()[3].z + 2);
}

}  // namespace
