#include "zemfilesdk/zemioplugins/deformation.h"

#include "tests/zemioplugins/export_fixture.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/zemioplugins/export_mesh.h"

namespace zemsdk_vq_infra {

namespace {

using Element = KZemLayerElement;
using Directions = std::vector<KZemVector4>;

const KZemVector4 kUp(0, 0, 1), kRight(1, 0, 0), kAslant(std::sqrt(0.5), 0, std::sqrt(0.5)), kNone(0, 0, 0);

/// A node with a mesh of two quads. Reads the mesh's normals after the deformation by shapes and skins.
class DeformedDirections : public ExportFixture {
protected:
    static void SetNormals(KZemGeometryBase& geometry, Element::EMappingMode mapping,
                           const Directions& values, const std::vector<int>& indices = {})
    {
        geometry.InitNormals();
        KZemLayerElementNormal& element = *geometry.GetLayer(0)->GetNormals();
        element.SetMappingMode(mapping);
        element.SetReferenceMode(indices.empty() ? Element::eDirect : Element::eIndexToDirect);
        element.GetDirectArray().Clear();
        for (const KZemVector4& value : values) element.GetDirectArray().Add(value);
        for (const int index : indices) element.GetIndexArray().Add(index);
    }

    KZemShape* AddTurningShape(const char* name, double weight, Element::EMappingMode mapping,
                               const Directions& values)
    {
        AddShape(mesh, name, {0, 0, 0}, weight);
        KZemShape* shape = mesh->GetShape(mesh->GetShapeCount() - 1);
        if (mapping != Element::eNone) SetNormals(*shape, mapping, values);
        return shape;
    }

    /// Returns the deformed normals at the corners of both quads, which share the control points 2 and 3.
    Directions ReadDeformed() { return ReadDeformed(*node); }
    static Directions ReadDeformed(KZemNode& node)
    {
        KZemExportMesh::KOptions options;
        options.mDeform = true;
        const KZemExportMesh copy(node, options);
        const auto normals = copy.ReadNormals();
        Directions found;
        for (int i = 0; i < 8; ++i) found.push_back(normals.Get(copy.GetCorner(i / 4, i % 4), kNone));
        return found;
    }

    KZemMesh* mesh = MakeQuads(2);
    KZemNode* node = AddNode("plate", mesh);
};

TEST_F(DeformedDirections, NormalsOfMeshAndShapeAreBlendedByWeightOfShape)
{
    // All normals of the mesh are `kUp`, in different mapping modes.
    const struct {
        Element::EMappingMode mapping;
        Directions values;
        std::vector<int> indices;
    } ofMesh[] = {
        {Element::eByControlPoint, Directions(6, kUp), {}},
        {Element::eByPolygonVertex, {kUp}, std::vector<int>(8, 0)},
        {Element::eByPolygon, {kUp, kUp}, {}},
        {Element::eAllSame, {kUp}, {}},
    };
    // `expected` is the normal at all eight corners after the deformation. `kAslant` is halfway between `kUp`
    // and `kRight`. If the shape has no usable normals, the normals of the mesh stay the same.
    const struct {
        double weight;
        Element::EMappingMode mapping;
        Directions values;
        KZemVector4 expected;
    } ofShape[] = {
        {100, Element::eByControlPoint, Directions(6, kRight), kRight},
        {50, Element::eByControlPoint, Directions(6, kRight * 3), kAslant},  // The length doesn't matter.
        {100, Element::eByPolygonVertex, Directions(8, kRight), kRight},
        {100, Element::eByPolygon, Directions(2, kRight), kRight},
        {0, Element::eByControlPoint, Directions(6, kRight), kUp},
        {100, Element::eNone, {}, kUp},                              // The shape has no normals.
        {100, Element::eByControlPoint, Directions(6, kNone), kUp},  // Zero vectors are ignored.
        {100, Element::eByControlPoint, {}, kUp},                    // The layer element is empty.
        {50, Element::eByControlPoint, Directions(6, -kUp), kUp},    // The blended normal would be zero.
    };
    for (const auto& own : ofMesh) {
        SetNormals(*mesh, own.mapping, own.values, own.indices);
        for (const auto& c : ofShape) {
            KZemShape* shape = AddTurningShape("lean", c.weight, c.mapping, c.values);
            // `ReadDeformed` returns the deformed normals at the eight corners of the mesh.
            EXPECT_EQ(ReadDeformed(), Directions(8, c.expected))
                << "mapping modes " << own.mapping << " and " << c.mapping << ", weight " << c.weight;
            shape->Destroy();
        }
    }
}

TEST_F(DeformedDirections, ColladaExportKeepsShapeNormalsWithOtherMappingMode)
{
    // The mesh has a normal for each polygon, but the shape has one for each control point.
    SetNormals(*mesh, Element::eByPolygon, {kUp, kUp});
    AddTurningShape("lean", 100, Element::eByControlPoint, Directions(6, kRight));
    ASSERT_TRUE(Export("plate.dae"));
    KZemScene* read = KZemScene::Create(manager, "");
    ASSERT_TRUE(ImportFile(read, folder / "plate.dae", manager));
    KZemNode* plate = read->GetRootNode()->FindChild("plate");
    ASSERT_TRUE(plate);
    // The shape has its full weight, so the first corner has the normal of the shape.
    EXPECT_EQ(ReadDeformed(*plate)[0], kRight);
}

TEST_F(DeformedDirections, ShapesKeepHardEdgesAndAddTheirChangesToNormals)
{
    // The mesh has two quads with different normals, so the edge between them is hard. `ReadDeformed` returns
    // the deformed normals at the four corners of each quad.
    SetNormals(*mesh, Element::eByPolygon, {kUp, kRight});
    // At the shared edge, each normal of the shape is the average of the two quads' normals. This counts as
    // no change, so the edge stays hard.
    AddTurningShape("smooth", 100, Element::eByControlPoint, {kUp, kUp, kAslant, kAslant, kRight, kRight});
    EXPECT_EQ(ReadDeformed(), (Directions{kUp, kUp, kUp, kUp, kRight, kRight, kRight, kRight}));

    // Now two shapes change the same normals. Their changes must be added.
    SetNormals(*mesh, Element::eByControlPoint, Directions(6, kUp));
    mesh->GetShape(0)->Destroy();
    const KZemVector4 forth(0, 1, 0);
    AddTurningShape("right", 100, Element::eByControlPoint, Directions(6, kRight));
    AddTurningShape("forth", 100, Element::eByControlPoint, Directions(6, forth));
    // The mesh's normal plus the offset of each shape: kUp + (kRight - kUp) + (forth - kUp).
    KZemVector4 sum = kRight + forth - kUp;
    sum.Normalize();
    EXPECT_EQ(ReadDeformed(), Directions(8, sum));
}

TEST_F(DeformedDirections, ScalingOfBoneDividesNormalsAndMultipliesTangents)
{
    KZemNode* bone = AddNode("bone");
    Bind(node, bone, std::vector<double>(6, 0.5));
    // `TurnDirection` transforms a direction like the bone transforms the mesh. It divides normals by the
    // scaling of the bone, so that they stay perpendicular to the surface. It multiplies tangents and
    // binormals by the scaling.
    const struct {
        KZemVector4 scaling;
        Element::ELayerElementType type;
        KZemVector4 direction, expected;
    } cases[] = {
        {{1, 1, 0.5}, Element::eNormal, {3, 0, 3}, {1, 0, 2}},
        {{1, 1, 0.5}, Element::eTangent, {3, 0, -3}, {2, 0, -1}},
        {{1, 1, 0.5}, Element::eBinormal, {3, 0, -3}, {2, 0, -1}},
        {{-1, 1, 1}, Element::eNormal, {3, 0, 3}, {-1, 0, 1}},
        // If the bone scales the mesh to zero, the directions stay the same.
        {{0, 0, 0}, Element::eNormal, {3, 0, 3}, {1, 0, 1}},
        {{0, 0, 0}, Element::eTangent, {3, 0, 3}, {1, 0, 1}},
    };
    for (const auto& c : cases) {
        bone->SetDefaultS(c.scaling);
        const deformation::KSkinPose pose(node->GetGlobalFromDefaultTake(), *mesh);
        // Get the deformed direction at control point 1.
        const KZemVector4 turned = pose.TurnDirection(1, c.direction, c.type);
        // `expected` contains only the direction. The result keeps the length of `c.direction`.
        EXPECT_EQ(turned, c.expected * (c.direction.Length() / c.expected.Length()))
            << "layer element type " << c.type;
    }
}

}  // namespace

}  // namespace zemsdk_vq_infra
