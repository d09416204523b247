// The surfaces, shapes and shadow planes of the test scene.

#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/zemsdk.h"

namespace zemsdk_vq_infra {

namespace {

void FillPoints(KZemGeometryBase& geometry, bool hasWeights)
{
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        geometry.GetControlPoints()[i] = KZemVector4(i % 3, i / 3, i * 0.25, hasWeights ? 1 + i / 8.0 : 1);
}

void FillKnots(double* knots, int count)
{
    for (int i = 0; i < count; ++i) knots[i] = i * i / 4.0;
}

void AddShape(KZemGeometry& geometry, const char* name, int point)
{
    KZemShape* shape = KZemShape::Create(geometry.GetZemSdkManager(), "");
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        shape->SetControlPointAt(geometry.GetControlPoints()[i], i);
    shape->GetControlPoints()[point].z += 2;
    geometry.AddShape(shape, name);
}

template <class Surface>
Surface* MakeNurbs(KZemScene* scene, const char* name, typename Surface::ENurbType vForm)
{
    Surface* surface = Surface::Create(scene, name);
    surface->SetOrder(3, 2);
    surface->SetStep(2, 5);
    surface->InitControlPoints(3, Surface::eOpen, 2, vForm);
    FillPoints(*surface, true);
    FillKnots(surface->GetUKnotVector(), surface->GetUKnotCount());
    FillKnots(surface->GetVKnotVector(), surface->GetVKnotCount());
    return surface;
}

KZemNurbsCurve* MakeCurve(KZemScene* scene, const char* name)
{
    KZemNurbsCurve* curve = KZemNurbsCurve::Create(scene, name);
    curve->SetOrder(2);
    curve->SetDimension(KZemNurbsCurve::e2D);
    curve->InitControlPoints(4, KZemNurbsCurve::ePeriodic);
    FillPoints(*curve, true);
    FillKnots(curve->GetKnotVector(), curve->GetKnotCount());
    return curve;
}

KZemMesh* MakeTriangle(KZemScene* scene, const char* name)
{
    KZemMesh* mesh = KZemMesh::Create(scene, name);
    mesh->InitControlPoints(3);
    FillPoints(*mesh, false);
    mesh->BeginPolygon();
    for (const int point : {0, 1, 2}) mesh->AddPolygon(point);
    mesh->EndPolygon();
    mesh->BuildMeshEdgeArray();
    return mesh;
}

}  // namespace

void TestScene::AddSurfaces()
{
    const auto show = [this](KZemNodeAttribute* attribute) {
        KZemNode* node = KZemNode::Create(mScene->GetRootNode(), attribute->GetName());
        node->SetNodeAttribute(attribute);
        return node;
    };

    KZemNurb* vase = MakeNurbs<KZemNurb>(mScene, "urn", KZemNurb::eClosed);
    vase->GetUMultiplicityVector()[1] = 2;
    show(vase);
    AddShape(*vase, "dent", 4);
    vase->SetDefaultShape("dent", 30);

    KZemPatch* quilt = KZemPatch::Create(mScene, "quilt");
    quilt->InitControlPoints(3, KZemPatch::eBezierQuadric, 4, KZemPatch::eCardinal);
    quilt->SetClosed(false, true);
    quilt->SetUCapped(true, false);
    quilt->SetVCapped(false, true);
    FillPoints(*quilt, false);
    show(quilt);

    KZemNurbsSurface* sail = MakeNurbs<KZemNurbsSurface>(mScene, "sail", KZemNurbsSurface::ePeriodic);
    sail->SetFlipNormals(true);
    KZemTrimNurbsSurface* rag = KZemTrimNurbsSurface::Create(mScene, "rag");
    rag->SetNurbsSurface(sail);
    rag->SetFlipNormals(true);
    for (const auto& region : {std::vector{"hem", "hole"}, {"scrap"}}) {
        rag->BeginTrimRegion();
        for (const char* name : region) {
            KZemBoundary* boundary = KZemBoundary::Create(mScene, name);
            boundary->AddCurve(MakeCurve(mScene, name));
            rag->AddBoundary(boundary);
        }
        rag->EndTrimRegion();
    }
    show(rag);
    AddShape(*sail, "billow", 1);

    KZemSubdiv* pebble = KZemSubdiv::Create(mScene, "pebble");
    KZemMesh* coarse = MakeTriangle(mScene, "coarse");
    KZemMesh* fine = MakeTriangle(mScene, "fine");
    KZemNode* node = show(pebble);
    node->AddNodeAttribute(coarse);
    node->AddNodeAttribute(fine);
    AddShape(*coarse, "chip", 2);
    pebble->InitSubdivLevel(3, {}, {});
    pebble->SetBaseMesh(coarse);
    pebble->SetFinestMesh(fine);
    pebble->SetCurrentLevel(1);
    pebble->SetDisplaySmoothness(KZemSubdiv::SubdivDisplaySmoothness(2));

    KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(mScene, "refinement");
    map->SetValues(new KZemWeightedMapping(3, 3));
    map->GetValues()->Add(0, 2, 0.25);
    map->GetValues()->Add(0, 1, 0.75);
    map->GetValues()->Add(2, 0, 1);
    map->ConnectSrcObject(coarse);
    fine->ConnectSrcObject(map);

    KZemGlobalLightSettings& light = mScene->GetGlobalLightSettings();
    light.AddShadowPlane({true, {1, 2, 3}, {0, 0, 1}});
    light.AddShadowPlane({false, {0, -1, 0}, {0, 1, 0}});
    light.SetShadowEnable(true);
    light.SetShadowIntensity(42);
}

}  // namespace zemsdk_vq_infra
