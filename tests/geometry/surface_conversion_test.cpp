// Tests the conversion of patches to NURBS surfaces and between the two classes of NURBS surfaces, the
// swapping of U and V, and the replacement of a node's geometry.

#include <functional>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

using Numbers = std::vector<double>;

/// The x coordinates in a grid of 3 × 2 control points, before and after U and V are swapped.
const Numbers kStraight = {0, 1, 2, 3, 4, 5}, kTransposed = {0, 3, 1, 4, 2, 5};

/// Returns one coordinate of each control point.
Numbers GetCoordinates(const KZemGeometryBase& geometry, int axis = 0)
{
    Numbers numbers;
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        numbers.push_back(geometry.GetControlPoints()[i][axis]);
    return numbers;
}

template <class Surface>
Numbers UKnots(const Surface& surface)
{
    return {surface.GetUKnotVector(), surface.GetUKnotVector() + surface.GetUKnotCount()};
}

/// Returns the index of the only control point in the skin.
int SkinnedPoint(const KZemGeometry& geometry)
{
    const KZemCluster& cluster = *KZemCheckedCast<KZemSkin>(geometry.GetDeformer(0))->GetCluster(0);
    EXPECT_EQ(cluster.GetControlPointIndicesCount(), 1);
    return cluster.GetControlPointIndices()[0];
}

class SurfaceConversion : public ManagerFixture {
protected:
    /// Moves control point i to x = i, and adds a shape and a skin. The shape has the same x coordinates, but
    /// lacks the last control point. The skin contains only control point 4.
    void AddTestContent(KZemGeometry& geometry)
    {
        KZemShape* shape = KZemShape::Create(manager, "");
        geometry.InitNormals();
        for (int i = 0, count = geometry.GetControlPointsCount(); i < count; ++i) {
            geometry.SetControlPointAt(KZemVector4(i, 0, 0, 0.5 * i), KZemVector4(i, 0, 0), i);
            if (i + 1 < count) shape->SetControlPointAt(KZemVector4(i, 1, 0, 0), i);
        }
        geometry.AddShape(shape, "smile");
        KZemCluster* cluster = KZemCluster::Create(manager, "");
        cluster->AddControlPointIndex(4, 1);
        KZemSkin* skin = KZemSkin::Create(manager, "");
        skin->AddCluster(cluster);
        geometry.AddDeformer(skin);
    }

    template <class Surface>
    Surface* Make()
    {
        Surface* surface = Surface::Create(manager, "hull");
        surface->SetOrder(3, 2);
        surface->SetStep(5, 7);
        surface->InitControlPoints(3, Surface::eOpen, 2, Surface::ePeriodic);
        for (int i = 0; i < surface->GetUKnotCount(); ++i) surface->GetUKnotVector()[i] = i / 3;
        for (int i = 0; i < surface->GetVKnotCount(); ++i) surface->GetVKnotVector()[i] = i;
        AddTestContent(*surface);
        return surface;
    }

    KZemPatch* MakePatch(KZemPatch::EPatchType type, int count, bool isClosed = false)
    {
        KZemPatch* patch = KZemPatch::Create(manager, "sail");
        patch->InitControlPoints(count, type, 2, KZemPatch::eLinear);
        patch->SetClosed(isClosed, false);
        AddTestContent(*patch);
        return patch;
    }

    KZemGeometryConverter converter{manager};
};

TEST_F(SurfaceConversion, FlipNurbSwapsUVAndAdaptsClustersOnlyIfRequested)
{
    // `FlipNurb` returns a copy of the surface. `swapUV` swaps U and V, which changes the order of the
    // control points. `swapClusters` adapts the clusters, which refer to control points by index.
    KZemNurb* nurb = Make<KZemNurb>();
    nurb->GetVMultiplicityVector()[1] = 2;
    for (const bool swapUV : {false, true}) {
        for (const bool swapClusters : {false, true}) {
            const KZemNurb& copy = *converter.FlipNurb(nurb, swapUV, swapClusters);
            EXPECT_STREQ(copy.GetName(), "");
            // `GetCoordinates` returns the x coordinates of the control points: 0 to 5 in the original, and
            // 0, 3, 1, 4, 2, 5 after the swap.
            EXPECT_EQ(GetCoordinates(copy), swapUV ? kTransposed : kStraight);
            // The normals, knots, steps and multiplicities are swapped too.
            EXPECT_EQ(copy.GetLayer(0)->GetNormals()->GetDirectArray().GetAt(1).x, swapUV ? 3 : 1);
            EXPECT_EQ(UKnots(copy), (swapUV ? Numbers{0, 1, 2, 3, 4} : Numbers{0, 0, 0, 1, 1, 1}));
            EXPECT_EQ(copy.GetUStep(), swapUV ? 7 : 5);
            EXPECT_EQ(copy.GetUMultiplicityVector()[1], swapUV ? 2 : 1);
            // The only cluster contains control point 4. `swapClusters` replaces this index with 3, the index
            // after a swap, even if `swapUV` is false.
            EXPECT_EQ(SkinnedPoint(copy), swapClusters ? 3 : 4);
            // The shape of the original lacks control point 5. If either flag is set, `FlipNurb` adds this
            // point to the copied shape, and also changes the order of the shape's control points.
            const Numbers shape = swapUV         ? kTransposed
                                  : swapClusters ? Numbers{0, 2, 4, 1, 3, 5}
                                                 : Numbers{0, 1, 2, 3, 4};
            EXPECT_EQ(GetCoordinates(*copy.GetShape(0)), shape);
        }
    }
    // The original is unchanged.
    EXPECT_EQ(GetCoordinates(*nurb), kStraight);
    EXPECT_EQ(SkinnedPoint(*nurb), 4);
    // Null and surfaces without control points are accepted.
    EXPECT_EQ(converter.FlipNurb(nullptr, true, true), nullptr);
    EXPECT_EQ(converter.FlipNurb(KZemNurb::Create(manager, ""), true, true)->GetControlPointsCount(), 0);
}

TEST_F(SurfaceConversion, FlipNurbsSurfaceSwapsXAndYOf2DCurvesButNotOf3DCurves)
{
    // Curves on a surface can be 2D or 3D. In a 2D curve, x and y are U and V of the surface, so they are
    // swapped too. A 3D curve has positions in space, which stay the same.
    KZemNurbsSurface* surface = Make<KZemNurbsSurface>();
    KZemNode::Create(manager, "")->SetNodeAttribute(surface);
    for (const auto dimension : {KZemNurbsCurve::e2D, KZemNurbsCurve::e3D}) {
        KZemNurbsCurve* curve = KZemNurbsCurve::Create(manager, "");
        curve->SetDimension(dimension);
        curve->SetControlPointAt(KZemVector4(1, 2, 0), 0);
        KZemNode* node = KZemNode::Create(manager, "");
        node->SetNodeAttribute(curve);
        surface->AddCurveOnSurface(node);
    }
    KZemNurbsSurface* copy = converter.FlipNurbsSurface(surface, true, false);
    // The copy refers to the same node as the original.
    EXPECT_EQ(copy->GetNode(), surface->GetNode());
    // Both curves have a single control point, which was at (1, 2). `GetCoordinates` returns x by default.
    EXPECT_EQ(GetCoordinates(*copy->GetCurveOnSurface(0)->GetNurbsCurve()), Numbers{2});
    EXPECT_EQ(GetCoordinates(*copy->GetCurveOnSurface(1)->GetNurbsCurve()), Numbers{1});
    // The 2D curve of the original is unchanged.
    EXPECT_EQ(GetCoordinates(*surface->GetCurveOnSurface(0)->GetNurbsCurve()), Numbers{1});
}

TEST_F(SurfaceConversion, NurbKeepsContentWhenConvertedToNurbsSurfaceAndBack)
{
    KZemNurb* nurb = Make<KZemNurb>();
    KZemNurbsSurface* surface = converter.ConvertNurbToNurbsSurface(nurb);
    // `KZemNurb` and `KZemNurbsSurface` are two classes for NURBS surfaces. Their normals point in opposite
    // directions, so the conversion swaps U and V. This changes the order of the control points.
    EXPECT_EQ(GetCoordinates(*surface), kTransposed);
    // The skin contains only control point 4, whose index is 3 after the swap.
    EXPECT_EQ(SkinnedPoint(*surface), 3);

    // Converting the surface back restores the original order.
    const KZemNurb& back = *converter.ConvertNurbsSurfaceToNurb(surface);
    EXPECT_STREQ(back.GetName(), "hull");
    EXPECT_EQ(GetCoordinates(back), kStraight);
    // Check the weights of the control points. The first weight was 0, which is invalid, so it has been
    // replaced by 1.
    EXPECT_EQ(GetCoordinates(back, 3), (Numbers{1, 0.5, 1, 1.5, 2, 2.5}));
    EXPECT_EQ(GetCoordinates(*back.GetShape(0)), kStraight);
    EXPECT_EQ(UKnots(back), UKnots(*nurb));
    EXPECT_EQ(back.GetNurbVType(), KZemNurb::ePeriodic);
    EXPECT_EQ(SkinnedPoint(back), 4);
    // Each of the three surfaces has its own shape.
    EXPECT_EQ(CountLiving<KZemShape>(), 3);

    // If the normals of the surface are flipped, U and V aren't swapped back.
    surface->SetFlipNormals(true);
    EXPECT_EQ(GetCoordinates(*converter.ConvertNurbsSurfaceToNurb(surface)), kTransposed);
}

TEST_F(SurfaceConversion, BezierBSplineAndLinearPatchesAreConvertedToNurbsWithMatchingKnots)
{
    // For the U direction: the type of the patch, its number of control points and whether it is closed. Then
    // the form and the knots of the converted surface.
    const struct {
        KZemPatch::EPatchType type;
        int count;
        bool isClosed;
        KZemNurb::ENurbType form;
        Numbers knots;
    } cases[] = {
        {KZemPatch::eBezier, 4, false, KZemNurb::eOpen, {0, 0, 0, 0, 1, 1, 1, 1}},
        // A closed Bezier patch needs a multiple of 3 control points. With 7, it is converted as an open one.
        {KZemPatch::eBezier, 7, true, KZemNurb::eOpen, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2}},
        {KZemPatch::eBezier, 6, true, KZemNurb::ePeriodic, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}},
        {KZemPatch::eBSpline, 5, true, KZemNurb::ePeriodic, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
        {KZemPatch::eBSpline, 4, false, KZemNurb::eOpen, {0, 1, 2, 3, 4, 5, 6, 7}},
        {KZemPatch::eLinear, 3, false, KZemNurb::eOpen, {0, 0, 1, 2, 2}},
        {KZemPatch::eLinear, 3, true, KZemNurb::eClosed, {0, 0, 1, 2, 3, 3}},
    };
    for (const auto& c : cases) {
        KZemPatch* patch = MakePatch(c.type, c.count, c.isClosed);
        const KZemNurb& nurb = *converter.ConvertPatchToNurb(patch);
        EXPECT_EQ(nurb.GetNurbUType(), c.form) << &c - cases;
        EXPECT_EQ(UKnots(nurb), c.knots);
        EXPECT_EQ(UKnots(*converter.ConvertPatchToNurbsSurface(patch)), c.knots);
        EXPECT_EQ(GetCoordinates(nurb), GetCoordinates(*patch));
        // All weights are 1. The patch has 2 × `count` control points, and its shape lacks the last one.
        EXPECT_EQ(GetCoordinates(nurb, 3), Numbers(2 * c.count, 1));
        EXPECT_EQ(GetCoordinates(*nurb.GetShape(0), 3), Numbers(2 * c.count - 1, 1));
    }
    // Cardinal patches can't be converted to NURBS surfaces. `ConvertNurbToNurbsSurfaceInPlace` accepts no
    // patches at all, only a `KZemNurb`. So the node keeps its patch.
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(MakePatch(KZemPatch::eCardinal, 4));
    EXPECT_FALSE(converter.ConvertPatchToNurbInPlace(node));
    EXPECT_FALSE(converter.ConvertNurbToNurbsSurfaceInPlace(node));
    EXPECT_NE(node->GetPatch(), nullptr);
}

TEST_F(SurfaceConversion, InPlaceConversionsKeepPropertiesAndAnimationOfGeometry)
{
    // The `...InPlace` functions replace the geometry of a node with the converted one.
    using Converter = KZemGeometryConverter;
    const struct {
        KZemGeometry* geometry;
        bool (Converter::*convert)(KZemNode*);
        KZemNodeAttribute::EAttributeType result;
        // Whether the weight of the shape gets a constant curve in the take "rest", where it isn't animated.
        bool fillsTakes;
    } cases[] = {
        {Make<KZemNurb>(), &Converter::ConvertNurbToNurbsSurfaceInPlace, KZemNurb::eNurbsSurface, true},
        {Make<KZemNurbsSurface>(), &Converter::ConvertNurbsSurfaceToNurbInPlace, KZemNurb::eNurb, true},
        {MakePatch(KZemPatch::eBezier, 4), &Converter::ConvertPatchToNurbsSurfaceInPlace,
         KZemNurb::eNurbsSurface, true},
        {MakePatch(KZemPatch::eBezier, 4), &Converter::ConvertPatchToNurbInPlace, KZemNurb::eNurb, false},
        {MakePatch(KZemPatch::eBezier, 4), &Converter::TriangulateInPlace, KZemNurb::eMesh, false},
        {Make<KZemNurbsSurface>(), &Converter::TriangulateInPlace, KZemNurb::eMesh, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Two nodes share the geometry. They also share a second attribute, `other`.
        KZemNode* nodes[] = {KZemNode::Create(manager, ""), KZemNode::Create(manager, "")};
        KZemNull* other = KZemNull::Create(manager, "");
        for (KZemNode* node : nodes) {
            node->SetNodeAttribute(c.geometry);
            node->AddNodeAttribute(other);
            node->CreateTakeNode("rest");
        }
        // The weight of the shape is animated in the take "talk", but not in "rest".
        c.geometry->SetDefaultShape(0, 40);
        KFCurve* curve = c.geometry->GetShapeChannel(0, true, "talk");
        curve->KeySetValue(curve->KeyAdd(KTime(5)), 70);
        c.geometry->SetCurrentTakeNode("talk");
        c.geometry->SetColor(KZemColor(1, 0, 0, 1));
        // Add two custom properties: "price" is animated, and "owner" has a connection.
        KZemTypedProperty<double> price = KZemProperty::Create(c.geometry, "price", DTDouble);
        price.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
        price.Set(3.5);
        price.GetKFCurveNode(true, "talk");
        KFCurve* rise = price.GetKFCurve(nullptr, "talk");
        rise->KeySetValue(rise->KeyAdd(KTime(5)), 9);
        KZemProperty::Create(c.geometry, "owner", DTReferenceObject).ConnectSrcObject(nodes[0]);

        const int count = CountLiving<KZemGeometry>();
        for (KZemNode* node : nodes) {
            ASSERT_TRUE((converter.*c.convert)(node));
            // Each conversion adds a geometry. The second conversion also destroys the old geometry, because
            // no node uses it anymore.
            EXPECT_EQ(CountLiving<KZemGeometry>(), count + 1);
            KZemGeometry& made = *node->GetGeometry();
            EXPECT_EQ(made.GetAttributeType(), c.result);
            EXPECT_EQ(node->GetNodeAttributeCount(), 2);
            EXPECT_EQ(node->GetNodeAttributeByIndex(1), other);
            // The color and the two custom properties are kept.
            EXPECT_EQ(made.GetColor().green, 0);
            KZemProperty kept = made.FindProperty("price");
            ASSERT_TRUE(kept.IsValid());
            EXPECT_EQ(KZemGet<double>(kept), 3.5);
            const KFCurve* keptRise = kept.GetKFCurve(nullptr, "talk");
            EXPECT_EQ(keptRise && keptRise->KeyGetCount() == 1 ? keptRise->KeyGetValue(0) : 0, 9);
            EXPECT_EQ(made.FindProperty("owner").GetSrcObject(), nodes[0]);
            // The weight of the shape is still 40, and still animated in the take "talk".
            EXPECT_EQ(made.GetDefaultShape(0), 40);
            EXPECT_STREQ(made.GetCurrentTakeNodeName(), "talk");
            KFCurve* talk = made.GetShapeChannel(0, false, "talk");
            ASSERT_NE(talk, nullptr);
            EXPECT_EQ(talk->Evaluate(KTime(5)), 70);
            const KFCurve* rest = made.GetShapeChannel(0, false, "rest");
            EXPECT_EQ(rest ? rest->GetValue() : -1, c.fillsTakes ? 40 : -1);
        }
    }
}

TEST_F(SurfaceConversion, TriangulateInPlaceKeepsShapeAnimationInDefaultTake)
{
    KZemNode* node = KZemNode::Create(manager, "");
    KZemPatch* patch = MakePatch(KZemPatch::eBezier, 4);
    node->SetNodeAttribute(patch);
    patch->CreateTakeNode("rest");
    // Animate the weight of the shape, but only in the default take.
    KFCurve* curve = patch->GetShapeChannel(0, true, "Default");
    curve->KeySetValue(curve->KeyAdd(KTime(5)), 70);

    ASSERT_TRUE(converter.TriangulateInPlace(node));
    KFCurve* made = node->GetGeometry()->GetShapeChannel(0, false, "Default");
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(made->Evaluate(KTime(5)), 70);
    // The take "rest" still exists, and still has no curve.
    EXPECT_EQ(node->GetGeometry()->GetTakeNodeCount(), 2);
    EXPECT_EQ(node->GetGeometry()->GetShapeChannel(0, false, "rest"), nullptr);
}

TEST_F(SurfaceConversion, ConversionsLoadUnloadedSurfacesTemporarily)
{
    KZemNurb* nurb = Make<KZemNurb>();
    KZemPatch* patch = MakePatch(KZemPatch::eBezier, 4);
    const std::function<KZemGeometry*()> conversions[] = {
        [&] { return converter.ConvertNurbToNurbsSurface(nurb); },
        [&] { return converter.ConvertPatchToNurb(patch); },
        [&] { return converter.TriangulateNurb(nurb); },
        [&] { return converter.TriangulatePatch(patch); },
    };
    // Returns the coordinates of the control points, including those of the shape.
    const auto list = [](KZemGeometry& geometry) {
        Numbers values;
        for (const KZemGeometryBase* part : {static_cast<KZemGeometryBase*>(&geometry),
                                             static_cast<KZemGeometryBase*>(geometry.GetShape(0))}) {
            for (int i = 0; i < part->GetControlPointsCount(); ++i) {
                const KZemVector4& point = part->GetControlPoints()[i];
                values.insert(values.end(), {point.x, point.y, point.z});
            }
        }
        return values;
    };
    // Convert the surfaces while they are loaded.
    std::vector<Numbers> expected;
    for (const auto& convert : conversions) expected.push_back(list(*convert()));

    // Unload the surfaces and their shapes from memory.
    KZemDocument* document = KZemDocument::Create(manager, "");
    document->SetPeripheral(TMPFILE_PERIPHERAL);
    for (KZemGeometry* geometry : {static_cast<KZemGeometry*>(nurb), static_cast<KZemGeometry*>(patch)}) {
        geometry->SetDocument(document);
        ASSERT_EQ(geometry->ContentUnload(), 1);
        ASSERT_EQ(geometry->GetShape(0)->ContentUnload(), 1);
    }
    // The conversions load the surfaces, so the results are the same.
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(list(*conversions[i]()), expected[i]) << i;
    // Afterwards, the surfaces are unloaded again.
    EXPECT_FALSE(nurb->ContentIsLoaded() || patch->GetShape(0)->ContentIsLoaded());
}

TEST_F(SurfaceConversion, ConvertingSceneReplacesNurbsSurfaceInAllNodesThatShareIt)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNurbsSurface* surface = Make<KZemNurbsSurface>();
    KZemNode* nodes[] = {KZemNode::Create(scene, ""), KZemNode::Create(scene, "")};
    for (KZemNode* node : nodes) node->SetNodeAttribute(surface);
    scene->ConvertNurbsSurfaceToNurb();
    EXPECT_EQ(CountLiving<KZemNurbsSurface>(), 0);
    // Each node has a `KZemNurb` instead, which belongs to the scene.
    for (KZemNode* node : nodes) {
        ASSERT_NE(node->GetNurb(), nullptr);
        EXPECT_EQ(node->GetNurb()->GetDocument(), scene);
    }
}

}  // namespace
