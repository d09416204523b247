// Shapes, weighted maps and shadow planes.

#include <random>

#include "tests/geometry/tagged_mesh.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/scene/global_light_settings.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/native/shape_records_p.h"
#include "zemfilesdk/zemioplugins/native/weighted_map_records_p.h"

using namespace tagged_mesh;

namespace {

class ShapeRecords : public RecordFixture {
protected:
    static KZemShape* AddShape(KZemMesh& to, const char* name)
    {
        KZemShape* shape = KZemShape::Create(to.GetZemSdkManager(), "");
        shape->KZemGeometryBase::operator=(to);
        to.AddShape(shape, name);
        return shape;
    }

    KZemMesh* WriteAndRead(KZemMesh& from, bool binary = true, KZemMesh* to = nullptr)
    {
        if (!to) to = KZemMesh::Create(manager, "");
        Load(Store(binary, [&](KZem& file) { native::WriteMesh(file, from, writer); }), [&](KZem& file) {
            native::ReadMesh(file, *to, reader);
            native::ReadShapes(file, *to, reader);
        });
        return to;
    }

    /// Returns the normal of a control point or of a corner, depending on the mapping mode of the normals.
    static KZemVector4 NormalAt(const KZemGeometryBase& geometry, int place)
    {
        const KZemLayerElementNormal& normals = *geometry.GetLayer(0)->GetNormals();
        const bool isDirect = normals.GetReferenceMode() == Element::eDirect;
        return normals.GetDirectArray().GetAt(isDirect ? place : normals.GetIndexArray().GetAt(place));
    }

    int Any(int count) { return int(random() % count); }
    /// Returns a random vector. Its components are multiples of 1/8, so that sums are exact.
    KZemVector4 AnyVector() { return KZemVector4(Any(64) / 8.0, Any(64) / 8.0, Any(64) / 8.0); }

    std::mt19937 random;
    KZemMesh* mesh = MakeMesh(manager, 3, {{0, 1, 2}});
};

TEST_F(ShapeRecords, RandomShapesKeepPointsAndNormalsAfterThreeSaves)
{
    // The rounds use different mapping modes and reference modes for the normals. `Any(n)` returns a random
    // number below n.
    for (int round = 0; round < 90; ++round) {
        SCOPED_TRACE(round);
        const auto mapping = Element::EMappingMode(Element::eByControlPoint + round % 5);
        const auto reference = Element::EReferenceMode(round % 3);
        const bool byCorner = mapping == Element::eByPolygonVertex;
        constexpr int kPoints = 12, kCorners = 18;
        Polygons polygons(kCorners / 3);
        for (auto& polygon : polygons) polygon = {Any(4), 4 + Any(4), 8 + Any(4)};
        mesh = MakeMesh(manager, kPoints, polygons);
        const int* corners = mesh->GetPolygonVertices();

        const int places = byCorner ? kCorners : kPoints;
        const int entries = reference == Element::eDirect ? places : 7;
        // Add random normals to the mesh.
        KZemLayerElementNormal* normals = KZemLayerElementNormal::Create(mesh, "");
        normals->SetMappingMode(mapping);
        normals->SetReferenceMode(reference);
        for (int i = 0; i < entries; ++i) normals->GetDirectArray().Add(AnyVector());
        for (int i = 0; reference != Element::eDirect && i < places; ++i)
            normals->GetIndexArray().Add(Any(entries));
        mesh->GetOrCreateLayer(0)->SetNormals(normals);

        // Add a shape with other normals.
        KZemShape* shape = AddShape(*mesh, "face::smile");
        for (int i = 0; i < entries; ++i)
            shape->GetLayer(0)->GetNormals()->GetDirectArray().SetAt(i, AnyVector());
        // The shape moves some of the control points.
        std::vector<int> moved;
        for (int i = Any(3); i < kPoints; i += 1 + Any(3))
            shape->GetControlPoints()[moved.emplace_back(i)].y += 1;

        // Write and read the mesh three times. Later saves must not change the result of the first.
        const KZemShape* first = nullptr;
        KZemMesh* read = mesh;
        for (const bool binary : {true, false, true}) {
            read = WriteAndRead(*read, binary);
            ASSERT_EQ(read->GetShapeCount(), 1);
            EXPECT_STREQ(read->GetShapeName(0), "face::smile");
            const KZemShape& found = *read->GetShape(0);
            if (!first) first = &found;
            for (int i = 0; i < 3 * kPoints; ++i)
                ASSERT_EQ(found.GetControlPoints()[i / 3][i % 3], shape->GetControlPoints()[i / 3][i % 3]);
            ASSERT_EQ(found.GetLayer(0)->GetNormals()->GetMappingMode(), mapping);
            ASSERT_EQ(found.GetLayer(0)->GetNormals()->GetReferenceMode(), reference);
            // In this mode, the indices themselves are the values, and the normals aren't used.
            if (reference == Element::eIndex) continue;
            for (int i = 0; i < places; ++i) ASSERT_EQ(NormalAt(found, i), NormalAt(*first, i));
            // For each moved point, files contain the normal offset at the point's first corner. If the mesh
            // has normals by polygon, edge or for the whole mesh, the shape gets these.
            for (const int point : moved) {
                const int place =
                    byCorner ? int(std::find(corners, corners + kCorners, point) - corners) : point;
                // No polygon uses this point.
                if (place == places) continue;
                const bool isKept = byCorner || mapping == Element::eByControlPoint;
                ASSERT_EQ(NormalAt(found, place), isKept ? NormalAt(*shape, place) : NormalAt(*mesh, place));
            }
        }
    }
}

TEST_F(ShapeRecords, ReadShapesAddsNormalOffsetOfPointToAllItsCorners)
{
    // The mesh has a normal for each corner, but the file has only one normal offset for each control point.
    for (const bool areInLaterLayer : {false, true}) {
        mesh = MakeMesh(manager, 4, {{0, 1, 2}, {3, 2, 1}});
        mesh->InitNormals(6);
        // Move the normals of the mesh to layer 1.
        if (areInLaterLayer) {
            mesh->GetOrCreateLayer(1)->Clone(*mesh->GetLayer(0));
            mesh->GetLayer(0)->Clear();
        }
        LoadText("Shape: \"a\" {\nIndexes: 1\nVertices: 0,0,1\nNormals: 0,3,0\n}",
                 [&](KZem& file) { native::ReadShapes(file, *mesh, reader); });
        ASSERT_TRUE(mesh->GetShape(0)->GetLayer(0)->GetNormals());
        // Corners 1 and 5 belong to control point 1.
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(NormalAt(*mesh->GetShape(0), i).y, i == 1 || i == 5 ? 3 : 0) << i;
    }
}

/// Adds normals for flat shading: each corner gets the normal that its face has with these positions.
static void ShadeFlat(KZemLayerContainer& to, const KZemMesh& mesh, const KZemVector4* positions,
                      Element::EReferenceMode reference)
{
    KZemLayerElementNormal* normals = KZemLayerElementNormal::Create(&to, "");
    normals->SetMappingMode(Element::eByPolygonVertex);
    normals->SetReferenceMode(reference);
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        const auto at = [&](int corner) { return positions[mesh.GetPolygonVertex(i, corner)]; };
        KZemVector4 normal = (at(1) - at(0)).CrossProduct(at(2) - at(0));
        normal.Normalize();
        if (reference != Element::eDirect) normals->GetDirectArray().Add(normal);
        for (int corner = 0; corner < mesh.GetPolygonSize(i); ++corner)
            reference == Element::eDirect ? normals->GetDirectArray().Add(normal)
                                          : normals->GetIndexArray().Add(i);
    }
    to.GetOrCreateLayer(0)->SetNormals(normals);
}

TEST_F(ShapeRecords, ShapeKeepsNormalsOnBothSidesOfHardEdgeAfterTwoSaves)
{
    // At a hard edge, each control point has two normals, but files contain only one normal offset for it.
    // Readers calculate the other offset from the rotation of the faces.
    constexpr double kRadians = 3.14159265358979 / 180;
    // A roof and a wall share the edge between points 1 and 2. The shape tilts the roof (1), the wall (2) or
    // both (3).
    for (const auto reference : {Element::eDirect, Element::eIndexToDirect}) {
        for (const double angle : {1.0, 30.0, 90.0}) {
            for (const int tilted : {1, 2, 3}) {
                // Returns the position of point 0 or 3 after a rotation around the shared edge.
                const auto place = [&](int point, double degrees) {
                    const double turn = degrees * kRadians;
                    return point == 0 ? KZemVector4(-std::cos(turn), 0, std::sin(turn))
                                      : KZemVector4(std::cos(turn), 1, std::sin(turn));
                };
                mesh = MakeMesh(manager, 4, {{0, 1, 2}, {3, 2, 1}});
                const KZemVector4 positions[] = {place(0, 0), {0, 0, 0}, {0, 1, 0}, place(3, angle)};
                std::copy_n(positions, 4, mesh->GetControlPoints());
                // Each corner gets the normal of its face.
                ShadeFlat(*mesh, *mesh, positions, reference);
                KZemShape* shape = AddShape(*mesh, "tilt");
                if (tilted & 1) shape->GetControlPoints()[0] = place(0, 25);
                if (tilted & 2) shape->GetControlPoints()[3] = place(3, angle + 40);
                ShadeFlat(*shape, *mesh, shape->GetControlPoints(), reference);
                // Write and read the mesh twice.
                const KZemMesh* read = WriteAndRead(*WriteAndRead(*mesh));
                for (int corner = 0; corner < 6; ++corner) {
                    EXPECT_LT(NormalAt(*read->GetShape(0), corner).Distance(NormalAt(*shape, corner)), 1e-9)
                        << "reference mode " << reference << ", angle " << angle << ", tilted faces "
                        << tilted << ", corner " << corner;
                }
            }
        }
    }
}

TEST_F(ShapeRecords, EdgeWithSlightlyDifferentNormalsIsNotReadAsHardEdge)
{
    // Two triangles share an edge. The normals of their corners differ only slightly.
    mesh = MakeMesh(manager, 4, {{0, 1, 2}, {3, 2, 1}});
    const KZemVector4 positions[] = {{-1, 0, 0.3}, {0, 0, 0}, {0, 1, 0}, {1, 1, 0.3}};
    std::copy_n(positions, 4, mesh->GetControlPoints());
    KZemLayerElementNormal* normals = KZemLayerElementNormal::Create(mesh, "");
    normals->SetMappingMode(Element::eByPolygonVertex);
    normals->SetReferenceMode(Element::eDirect);
    for (int i = 0; i < 6; ++i) normals->GetDirectArray().Add({0.01 * i, 0, 1});
    mesh->GetOrCreateLayer(0)->SetNormals(normals);
    KZemShape* shape = AddShape(*mesh, "tilt");
    shape->GetControlPoints()[0].z += 0.2;
    for (int i = 0; i < 6; ++i)
        shape->GetLayer(0)->GetNormals()->GetDirectArray().SetAt(i, {0.01 * i + 0.1, 0, 1});
    // If the edge counted as hard, the second triangle would keep its normals at this edge, because its face
    // doesn't move.
    const KZemMesh* read = WriteAndRead(*mesh);
    for (int i = 0; i < 6; ++i)
        EXPECT_LT(NormalAt(*read->GetShape(0), i).Distance(NormalAt(*shape, i)), 1e-9) << i;
}

TEST_F(ShapeRecords, ReadShapesDuplicatesSharedNormalIfOffsetsOfItsPointsDiffer)
{
    // The mesh consists of the triangles (0, 1, 2) and (3, 2, 1), and has two normals. `indices` assigns one
    // of them to each corner. `expected` is the x coordinate of the shape's normal at each corner.
    const struct {
        std::vector<int> indices;
        const char* record;
        std::vector<int> expected;
    } cases[] = {
        // All offsets are equal, so the normal changes for all corners, even those of point 0.
        {{0, 0, 0, 0, 0, 0}, "Indexes: 1,2,3\nNormals: 5,0,0,5,0,0,5,0,0\n", {5, 5, 5, 5, 5, 5}},
        // The offsets differ, so each point gets its own normal.
        {{0, 0, 0, 0, 0, 0}, "Indexes: 1,2,3\nNormals: 5,0,0,6,0,0,0,0,0\n", {0, 5, 6, 0, 6, 5}},
        // Each triangle has its own normal, so the edge between them stays hard.
        {{0, 0, 0, 1, 1, 1}, "Indexes: 0,1,2,3\nNormals: 5,0,0,5,0,0,5,0,0,7,0,0\n", {5, 5, 5, 7, 7, 7}},
    };
    for (const auto& c : cases) {
        mesh = MakeMesh(manager, 4, {{0, 1, 2}, {3, 2, 1}});
        mesh->InitNormals(2);
        KZemLayerElementNormal& normals = *mesh->GetLayer(0)->GetNormals();
        normals.SetMappingMode(Element::eByPolygonVertex);
        normals.SetReferenceMode(Element::eIndexToDirect);
        for (const int index : c.indices) normals.GetIndexArray().Add(index);
        LoadText((std::string("Shape: \"a\" {\n") + c.record + "}").c_str(),
                 [&](KZem& file) { native::ReadShapes(file, *mesh, reader); });
        for (int corner = 0; corner < 6; ++corner)
            EXPECT_EQ(NormalAt(*mesh->GetShape(0), corner).x, c.expected[corner]) << c.record << corner;
    }
}

TEST_F(ShapeRecords, WriteMeshDuplicatesSharedNormalIfShapeHasDifferentNormals)
{
    // All corners of the mesh share the normal `up`. In the shape, the points have different normals.
    const KZemVector4 up(0, 0, 1), right(1, 0, 0), aslant(0.6, 0, 0.8);
    mesh = MakeMesh(manager, 4, {{0, 1, 2}, {3, 2, 1}});
    mesh->InitNormals(1);
    KZemLayerElementNormal& normals = *mesh->GetLayer(0)->GetNormals();
    normals.SetReferenceMode(Element::eIndexToDirect);
    normals.GetDirectArray().SetAt(0, up);
    for (int i = 0; i < 6; ++i) normals.GetIndexArray().Add(0);
    // The shape changes the normals of points 1 and 3, and moves point 1.
    KZemShape* shape = AddShape(*mesh, "lean");
    shape->GetControlPoints()[1].x += 1;
    shape->InitNormals();
    const KZemVector4 ofPoints[] = {up, right, up, aslant};
    for (int i = 0; i < 4; ++i) shape->SetControlPointNormalAt(ofPoints[i], i);

    KZemMesh* read = mesh;
    for (int save = 0; save < 2; ++save) {
        read = WriteAndRead(*read);
        for (int corner = 0; corner < 6; ++corner) {
            EXPECT_EQ(NormalAt(*read->GetShape(0), corner), ofPoints[read->GetPolygonVertices()[corner]]);
            EXPECT_EQ(NormalAt(*read, corner), up);
        }
        // Other programs add the offsets of a shape to the mesh's own normals. So points with different
        // offsets need separate normals in the mesh too.
        const auto& indices = read->GetLayer(0)->GetNormals()->GetIndexArray();
        EXPECT_NE(indices.GetAt(0), indices.GetAt(1));
        EXPECT_EQ(indices.GetAt(1), indices.GetAt(5));
    }
}

TEST_F(ShapeRecords, PivotIsAppliedToShapesWithMoreOrFewerPointsThanMesh)
{
    // The mesh has three points, at x = 0, 1 and 2. The pivot scales it by 2, and moves it by 10 along x.
    KZemXMatrix pivot;
    pivot.SetTRS(KZemVector4(10, 0, 0), KZemVector4(), KZemVector4(2, 2, 2));
    mesh->SetPivot(pivot);
    AddShape(*mesh, "moved")->GetControlPoints()[1].x += 1;
    AddShape(*mesh, "longer")->SetControlPointAt(KZemVector4(9, 9, 9), 3);
    KZemShape* shorter = AddShape(*mesh, "shorter");
    shorter->SetControlPointCount(2);
    shorter->GetControlPoints()[1].x += 1;
    const KZemMesh* read = WriteAndRead(*mesh);
    // The shapes move point 1 to x = 2: 10 + 2 * 2 = 14.
    EXPECT_EQ(read->GetShape(0)->GetControlPoints()[1].x, 14);
    EXPECT_EQ(read->GetShape(2)->GetControlPoints()[1].x, 14);
    // Point 2 is missing in this shape, and is read as equal to that of the mesh.
    EXPECT_EQ(read->GetShape(2)->GetControlPoints()[2], read->GetControlPoints()[2]);
    // The mesh has no normals, so its shapes get none.
    EXPECT_FALSE(read->GetShape(0)->GetLayer(0)->GetNormals());
    // The additional point isn't written, so the shape is equal to the mesh.
    ASSERT_EQ(read->GetShape(1)->GetControlPointsCount(), 3);
    EXPECT_TRUE(std::equal(read->GetControlPoints(), read->GetControlPoints() + 3,
                           read->GetShape(1)->GetControlPoints()));
}

TEST_F(ShapeRecords, ReadShapesSkipsInvalidShapesAndOffsets)
{
    // "Indexes" lists control points, and "Vertices" contains three numbers for each of them: its offset.
    LoadText(R"(Shape: "Shape::wild" {
Indexes: -1,2,3
Vertices: 1,1,1,5,0,0,1,1,1
}
Shape: "wild"
Shape: ""
Shape: "too many" {
Vertices: 0,0,0,0,0,0,0,0,0,0,0,0
}
Shape: "unplaced" {
Vertices: 1,1,1
})",
             [&](KZem& file) { native::ReadShapes(file, *mesh, reader); });
    // The shape "too many" has more offsets than the mesh has points.
    EXPECT_EQ(readerError.GetLastErrorID(), 11);
    EXPECT_STREQ(readerError.GetLastErrorString(), "Invalid parameter while reading shape vertices");
    // Shapes need a unique name, so the second "wild" and the shape without a name are skipped too.
    ASSERT_EQ(mesh->GetShapeCount(), 2);
    EXPECT_STREQ(mesh->GetShapeName(0), "wild");
    // Only point 2 exists. Its x changes from 2 to 7.
    EXPECT_EQ(mesh->GetShape(0)->GetControlPoints()[2].x, 7);
    // "unplaced" doesn't specify to which point its offset belongs.
    EXPECT_EQ(mesh->GetShape(1)->GetControlPoints()[0], mesh->GetControlPoints()[0]);
}

TEST_F(ShapeRecords, ReadShapesReplacesExistingShapesUnlessOptionShapeIsOff)
{
    // `WriteAndRead` writes the first mesh, and reads the file into a new mesh or into the last argument.
    //
    // `bare` is a copy without shapes.
    KZemMesh* bare = WriteAndRead(*mesh);
    AddShape(*mesh, "smile");
    KZemMesh* clone = mesh->TypedClone(nullptr, KZemObject::eReferenceClone);
    mesh->GetShape(0)->GetControlPoints()[0].x = 4;
    // Read the mesh into its own clone, which already has the shape.
    ASSERT_EQ(WriteAndRead(*mesh, true, clone)->GetShapeCount(), 1);
    EXPECT_EQ(clone->GetShape(0)->GetControlPoints()[0].x, 4);
    // The file of `bare` contains no shapes, so the clone loses its shape.
    EXPECT_EQ(WriteAndRead(*bare, true, clone)->GetShapeCount(), 0);

    // Without this option, readers ignore all shapes.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|FileFormat|Zem|Shape", false);
    EXPECT_EQ(WriteAndRead(*mesh)->GetShapeCount(), 0);
    KZemIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|FileFormat|Zem|Shape", true);
}

TEST_F(ShapeRecords, ReadGeometryWeightedMapIgnoresOrReportsWrongCounts)
{
    // "IndexMapping" contains a source, the number of its relations, and the destination and weight of each
    // relation.
    //
    // `relations`: expected number of relations of source 1, or -1 if the map stays empty. `error`: id of the
    // expected error, or -1.
    const struct {
        const char* records;
        int relations, error;
    } cases[] = {
        // Only the relation from source 1 to destination 0 is complete and in range.
        {"SourceCount: 2\nDestinationCount: 2\nIndexMapping: 1,2000000000,0,0.5,7,1,1\nIndexMapping: 9,1,0,1",
         1, -1},
        {"SourceCount: 0\nDestinationCount: 0", -1, -1},
        {"SourceCount: 2\nDestinationCount: 10000001", -1, 10},
        {"SourceCount: -2\nDestinationCount: 1", -1, 10},
    };
    for (const auto& c : cases) {
        readerError.ClearLastError();
        KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(manager, "");
        LoadText(c.records, [&](KZem& file) { native::ReadGeometryWeightedMap(file, *map, reader); });
        const KZemWeightedMapping* values = map->GetValues();
        EXPECT_EQ(values ? values->GetRelationCount(KZemWeightedMapping::eSource, 1) : -1, c.relations)
            << c.records;
        EXPECT_EQ(readerError.GetLastErrorID(), c.error) << c.records;
    }
}

TEST_F(ShapeRecords, ReadShadowPlanesStopsAfterCountOrAfterLastPlane)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemGlobalLightSettings& light = scene->GetGlobalLightSettings();
    // Without shadow planes, nothing is written.
    EXPECT_EQ(
        Store(false, [&](KZem& file) { native::WriteShadowPlanes(file, scene->GetGlobalLightSettings()); })
            .find("Shadow"),
        std::string::npos);
    // The file contains two planes. Each pair: the value of "Count", and how many planes are read.
    for (const auto& [count, planes] : {std::pair{"2147483647", 2}, {"1", 1}, {"0", 0}}) {
        light.SetShadowIntensity(9);
        LoadText(std::string("ShadowPlanes: {\nCount: ") + count +
                     "\nPlane: 1,2,3,0,1,0,1\nPlane: 0,0,0,0,1,0,0\n}",
                 [&](KZem& file) { native::ReadShadowPlanes(file, scene->GetGlobalLightSettings()); });
        EXPECT_EQ(light.GetShadowPlaneCount(), planes);
        // If "Count" is 0, the other shadow settings aren't read. Otherwise, the missing intensity becomes 0.
        EXPECT_EQ(light.GetShadowIntensity(), planes ? 0 : 9);
    }
}

}  // namespace
