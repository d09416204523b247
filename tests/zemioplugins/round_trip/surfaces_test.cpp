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

class SavedSurfaces : public testing::Test {
protected:
    /// Saves the scene of `saved`, and loads the file into the scene of `loaded`.
    void SaveAndLoad()
    {
        EXPECT_EQ(saved.Save(folder / "scene.zem", eBinary), "");
        EXPECT_EQ(loaded.Load(folder / "scene.zem"), "");
    }

    template <class T>
    T* FindLoaded(const char* name)
    {
        return KZemCheckedCast<T>(loaded.mScene->FindSrcObject(T::ClassId, name));
    }

    /// Saves and loads a surface with 3 x 2 control points, and a cluster that contains the point with the
    /// index 1. Expects that the loaded cluster contains the index `expected`.
    template <class Surface>
    void ExpectSkinnedPoint(bool flipUV, bool flipLinks, int expected)
    {
        saved.mScene->Clear();
        Surface* surface = Surface::Create(saved.mScene, "sheet");
        surface->SetOrder(2, 2);
        surface->InitControlPoints(3, Surface::eOpen, 2, Surface::eOpen);
        for (int i = 0; i < 6; ++i) surface->GetControlPoints()[i] = KZemVector4(i, 0, 0, 1);
        surface->SetApplyFlipUV(flipUV);
        surface->SetApplyFlipLinks(flipLinks);
        KZemNode::Create(saved.mScene->GetRootNode(), "sheet")->SetNodeAttribute(surface);
        KZemCluster* cluster = KZemCluster::Create(saved.mScene, "pull");
        cluster->SetLink(KZemNode::Create(saved.mScene->GetRootNode(), "bone"));
        cluster->AddControlPointIndex(1, 0.5);
        KZemSkin* skin = KZemSkin::Create(saved.mScene, "");
        skin->AddCluster(cluster);
        surface->AddDeformer(skin);

        SaveAndLoad();
        EXPECT_EQ(cluster->GetControlPointIndices()[0], 1);
        KZemCluster* read = FindLoaded<KZemCluster>("pull");
        ASSERT_TRUE(read && read->GetControlPointIndicesCount() == 1);
        EXPECT_EQ(read->GetControlPointIndices()[0], expected)
            << "SetApplyFlipUV(" << flipUV << "), SetApplyFlipLinks(" << flipLinks << ")";
        // If U and V are exchanged, the control point with the index 1 gets the index 2.
        EXPECT_EQ(FindLoaded<Surface>("sheet")->GetControlPoints()[flipUV ? 2 : 1].x, 1);
    }

    TemporaryFolder folder;
    TestScene saved, loaded;
};

TEST_F(SavedSurfaces, SetApplyFlipLinksChangesControlPointIndicesInSavedClusters)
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

TEST_F(SavedSurfaces, SetApplyFlipUVSwapsCoordinatesOfSaved2DCurvesOnSurface)
{
    // `SetApplyFlipUV` exchanges U and V of a surface in saved files. The coordinates of a 2D curve on the
    // surface are U and V, so they are exchanged too. A 3D curve doesn't change.
    saved.AddSurfaces();
    auto* sail =
        KZemCheckedCast<KZemNurbsSurface>(saved.mScene->FindSrcObject(KZemNurbsSurface::ClassId, "sail"));
    KZemNurbsCurve* curve = KZemNurbsCurve::Create(saved.mScene, "seam");
    curve->SetOrder(2);
    curve->InitControlPoints(2, KZemNurbsCurve::eOpen);
    for (int i = 0; i < 2; ++i) curve->GetControlPoints()[i] = KZemVector4(1, 2, 0, 3);
    KZemNode* node = KZemNode::Create(saved.mScene, "seam");
    node->SetNodeAttribute(curve);
    sail->AddCurveOnSurface(node);

    for (const auto dimension : {KZemNurbsCurve::e2D, KZemNurbsCurve::e3D}) {
        for (const bool flipUV : {false, true}) {
            curve->SetDimension(dimension);
            sail->SetApplyFlipUV(flipUV);
            SaveAndLoad();
            ASSERT_EQ(FindLoaded<KZemNurbsSurface>("sail")->GetCurveOnSurfaceCount(), 1);
            const bool isSwapped = flipUV && dimension == KZemNurbsCurve::e2D;
            EXPECT_EQ(FindLoaded<KZemNurbsCurve>("seam")->GetControlPoints()[1],
                      isSwapped ? KZemVector4(2, 1, 0, 3) : KZemVector4(1, 2, 0, 3));
        }
    }
}

TEST_F(SavedSurfaces, SaveAndLoadKeepShapeWeightsOfFlippedSurfaceAndItsClones)
{
    saved.AddSurfaces();
    auto* urn = KZemCheckedCast<KZemNurb>(saved.mScene->FindSrcObject(KZemNurb::ClassId, "urn"));
    // The surface "urn" has the shape "dent" with the weight 30. Its clone "twin" gets the weight 70, and its
    // clone "same" inherits the weight 30.
    for (const char* name : {"twin", "same"}) {
        auto* clone = KZemCheckedCast<KZemNurb>(urn->Clone(saved.mScene, KZemObject::eReferenceClone));
        clone->SetName(name);
        KZemNode::Create(saved.mScene->GetRootNode(), name)->SetNodeAttribute(clone);
        if (*name == 't') clone->SetDefaultShape("dent", 70);
    }
    // Exchange U and V of the surface in the file.
    urn->SetApplyFlipUV(true);
    SaveAndLoad();
    for (const auto& [name, weight] : {std::pair("urn", 30), {"twin", 70}, {"same", 30}}) {
        KZemNurb* read = FindLoaded<KZemNurb>(name);
        ASSERT_TRUE(read && read->GetShapeCount() == 1) << name;
        EXPECT_EQ(read->GetDefaultShape("dent"), weight) << name;
    }
}

TEST_F(SavedSurfaces, SaveWritesUnloadedShapeOfSurfaceWithFlippedUV)
{
    saved.AddSurfaces();
    auto* urn = KZemCheckedCast<KZemNurb>(saved.mScene->FindSrcObject(KZemNurb::ClassId, "urn"));
    // Exchange U and V of the surface in the file.
    urn->SetApplyFlipUV(true);
    // Unload the shape. This moves its content from memory to a temporary file.
    saved.mScene->SetPeripheral(TMPFILE_PERIPHERAL);
    urn->GetShape(0)->ContentUnload();
    ASSERT_FALSE(urn->GetShape(0)->ContentIsLoaded());
    SaveAndLoad();
    // The original shape is still unloaded.
    EXPECT_FALSE(urn->GetShape(0)->ContentIsLoaded());
    const KZemNurb* read = FindLoaded<KZemNurb>("urn");
    ASSERT_TRUE(read && read->GetShapeCount() == 1);
    // The shape moves a single control point by 2. The exchange of U and V changes the index of this point
    // from 4 to 3.
    EXPECT_EQ(read->GetShape(0)->GetControlPoints()[3].z, read->GetControlPoints()[3].z + 2);
}

}  // namespace
