#include <cmath>
#include <cstdio>
#include <sstream>

#include "tests/system/program.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/zemioplugins/native/object_creation_p.h"
#include "zemfilesdk/zemioplugins/native/shape_records_p.h"
#include "zemfilesdk/zemioplugins/native/surface_records_p.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

class SurfaceRecords : public RecordFixture {
protected:
    /// Creates a surface of the orders 3 and 4, with uneven knots and weights.
    template <class Surface>
    Surface* MakeSurface()
    {
        Surface* surface = Surface::Create(manager, "");
        surface->SetOrder(3, 4);
        surface->SetStep(2, 3);
        surface->InitControlPoints(4, Surface::eOpen, 6, Surface::eOpen);
        for (int i = 0; i < 24; ++i)
            surface->GetControlPoints()[i] = KZemVector4(i % 4, i / 4, std::sin(i), 1.5 + std::cos(3 * i));
        for (int i = 0; i < surface->GetUKnotCount(); ++i) surface->GetUKnotVector()[i] = std::sqrt(i);
        for (int i = 0; i < surface->GetVKnotCount(); ++i) surface->GetVKnotVector()[i] = i * i / 7.0;
        return surface;
    }

    int CountObjects()
    {
        int count = 0;
        for (kZemClassId id : {KZemNurbsSurface::ClassId, KZemShape::ClassId, KZemNode::ClassId,
                               KZemNurbsCurve::ClassId, KZemSkin::ClassId, KZemCluster::ClassId})
            count += id.GetInstanceRef();
        return count;
    }
};

/// Lets scipy sample the surface. Returns six numbers for each sample: its position and its normal.
std::vector<double> AskScipy(const KZemNurb& nurb)
{
    std::ostringstream input;
    input.precision(17);
    input << nurb.GetUOrder() << ' ' << nurb.GetUCount() << " 0 " << nurb.GetUStep();
    for (int i = 0; i < nurb.GetUKnotCount(); ++i) input << ' ' << nurb.GetUKnotVector()[i];
    input << ' ' << nurb.GetVOrder() << ' ' << nurb.GetVCount() << " 0 " << nurb.GetVStep();
    for (int i = 0; i < nurb.GetVKnotCount(); ++i) input << ' ' << nurb.GetVKnotVector()[i];
    for (int i = 0; i < 4 * nurb.GetControlPointsCount(); ++i)
        input << ' ' << nurb.GetControlPoints()[i / 4][i % 4];
    const ProgramResult result = RunPython(SAMPLE_NURBS, {}, input.str());
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    std::istringstream output(result.output);
    return {std::istream_iterator<double>(output), {}};
}

TEST_F(SurfaceRecords, TriangulatedNurbMatchesScipyBeforeAndAfterSaves)
{
    // `AskScipy` calculates points of the same surface with the Python library scipy.
    KZemNurb* nurb = MakeSurface<KZemNurb>();
    const std::vector<double> expected = AskScipy(*nurb);
    for (const bool binary : {true, false, true}) {
        const KZemMesh* mesh = KZemGeometryConverter(manager).TriangulateNurb(nurb);
        ASSERT_TRUE(mesh);
        // For each point, scipy returns its position and its normal. Compare only the positions.
        ASSERT_EQ(size_t(mesh->GetControlPointsCount()) * 6, expected.size());
        for (int i = 0; i < mesh->GetControlPointsCount() * 3; ++i)
            ASSERT_NEAR(mesh->GetControlPoints()[i / 3][i % 3], expected[i / 3 * 6 + i % 3], 1e-9) << i;

        // Write the surface and read it for the next round.
        const std::string bytes = Store(binary, [&](KZem& file) { native::WriteNurb(file, *nurb, writer); });
        nurb = KZemNurb::Create(manager, "");
        Load(bytes, [&](KZem& file) { EXPECT_TRUE(native::ReadNurb(file, *nurb, reader)); });
    }
}

TEST_F(SurfaceRecords, WriteNurbsSurfaceFlipsUVInFileButNotInScene)
{
    KZemNurbsSurface* surface = MakeSurface<KZemNurbsSurface>();
    KZemShape* shape = KZemShape::Create(manager, "");
    shape->KZemGeometryBase::operator=(*surface);
    shape->GetControlPoints()[1].z += 5;
    surface->AddShape(shape, "bump");
    KZemNode* curve = KZemNode::Create(manager, "");
    curve->SetNodeAttribute(KZemNurbsCurve::Create(manager, ""));
    surface->AddCurveOnSurface(curve);
    KZemSkin* skin = KZemSkin::Create(manager, "");
    skin->AddCluster(KZemCluster::Create(manager, ""));
    surface->AddDeformer(skin);
    KZemNode::Create(manager, "")->SetNodeAttribute(surface);
    // With this flag, writers exchange U and V.
    surface->SetApplyFlipUV(true);

    const int before = CountObjects();
    const std::string bytes =
        Store(true, [&](KZem& file) { native::WriteNurbsSurface(file, *surface, writer); });
    // Nothing is left of the flipped copy that is written.
    EXPECT_EQ(CountObjects(), before);
    EXPECT_EQ(surface->GetUCount(), 4);

    // Read into a clone, which starts with the flip flag of its original. The flag must be reset, or the next
    // save would flip the surface back.
    auto* read = native::Zem7CreateOrCloneObject<KZemNurbsSurface>("", surface, reader);
    Load(bytes, [&](KZem& file) {
        EXPECT_TRUE(native::ReadNurbsSurface(file, *read, reader));
        native::ReadShapes(file, *read, reader);
    });
    EXPECT_FALSE(read->GetApplyFlip());
    EXPECT_EQ(read->GetCurveOnSurfaceCount(), 0);
    ASSERT_EQ(read->GetUCount(), 6);
    EXPECT_EQ(read->GetUOrder(), 4);
    ASSERT_EQ(read->GetShapeCount(), 1);
    // The shape still raises the same control point by 5.
    for (int i = 0; i < 24; ++i) {
        const double rise = read->GetShape(0)->GetControlPoints()[i].z - read->GetControlPoints()[i].z;
        EXPECT_NEAR(rise, read->GetControlPoints()[i] == surface->GetControlPoints()[1] ? 5 : 0, 1e-12) << i;
    }
}

TEST_F(SurfaceRecords, ClosedNurbIsReadAsPeriodicBeforeNurbVersion101)
{
    // `u` and `v` are the expected forms in both directions.
    const struct {
        const char* records;
        KZemNurb::ENurbType u, v;
    } cases[] = {
        {"NurbVersion: 100\nForm: \"Closed\", \"open\"", KZemNurb::ePeriodic, KZemNurb::eOpen},
        // Unknown and missing forms are read as periodic too.
        {"NurbVersion: 101\nForm: \"CLOSED\", \"Ajar\"", KZemNurb::eClosed, KZemNurb::ePeriodic},
        {"", KZemNurb::ePeriodic, KZemNurb::ePeriodic},
    };
    for (const auto& c : cases) {
        KZemNurb* nurb = KZemNurb::Create(manager, "");
        LoadText(std::string("Dimensions: 2,2\n") + c.records,
                 [&](KZem& file) { native::ReadNurb(file, *nurb, reader); });
        EXPECT_EQ(std::pair(nurb->GetNurbUType(), nurb->GetNurbVType()), std::pair(c.u, c.v)) << c.records;
    }
}

TEST_F(SurfaceRecords, ReadNurbReportsInvalidRecordsAndReadsTheRest)
{
    // `id` is the expected error of the file: 9 for a wrong count, 10 for invalid data, and -1 for none.
    // `text` is the start of the error message, and `points` is the number of control points.
    const struct {
        const char* records;
        int id;
        const char* text;
        int points;
    } cases[] = {
        // The fourth number is the weight. It must be greater than 0.00001.
        {"Points: 1,2,3,0.00002", -1, "", 1},
        {"Points: 1,2,3,0.00001", 10, "Weight of control", 1},
        {"Points: 1,2,3", 9, "Control point", 1},
        {"Form: \"Open\"", 10, "Type of nurb unknown", 1},
        {"MultiplicityU: 1,1", 9, "Multiplicity U", 1},
        {"MultiplicityV: 1,1", 9, "Multiplicity V", 1},
        {"KnotVectorU: 0,1,2,3,4", 9, "U knot", 1},
        {"KnotVectorV: 0", 9, "V knot", 1},
        {"Dimensions: 46000,46000", 9, "Control point", 0},
        {"Dimensions: 0,2000000000", 9, "Control point", 0},
        {"NurbOrder: 2,65", 10, "Order", 0},
        {"NurbOrder: -2,2", 10, "Order", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.records);
        readerError.ClearLastError();
        KZemNurb* nurb = KZemNurb::Create(manager, "");
        // If a record appears twice, the first one counts.
        const std::string rest = "\nNurbOrder: 2,2\nDimensions: 1,1\nStep: 7,8\nShape: \"last\"";
        EXPECT_EQ(LoadText(c.records + rest,
                           [&](KZem& file) {
                               EXPECT_EQ(native::ReadNurb(file, *nurb, reader), c.id < 0);
                               native::ReadShapes(file, *nurb, reader);
                           }),
                  c.id);
        // The reader itself reports the same id for all of these errors.
        EXPECT_EQ(readerError.GetLastErrorID(), c.id < 0 ? -1 : 10);
        EXPECT_EQ(std::string(readerError.GetLastErrorString()).rfind(c.text, 0), 0u);
        EXPECT_EQ(nurb->GetControlPointsCount(), c.points);
        EXPECT_EQ(nurb->GetVStep(), 8);
        EXPECT_EQ(nurb->GetShapeCount(), 1);
    }
}

TEST_F(SurfaceRecords, InvalidNurbDoesNotReplaceEarlierErrorOfFile)
{
    // The only control point is incomplete. `LoadText` returns the last error of the file.
    const int id = LoadText("Dimensions: 1,1\nPoints: 1", [&](KZem& file) {
        file.GetError().SetLastErrorID(KZem::eFileCorrupted);
        EXPECT_FALSE(native::ReadNurb(file, *KZemNurb::Create(manager, ""), reader));
    });
    EXPECT_EQ(id, KZem::eFileCorrupted);
}

TEST_F(SurfaceRecords, ReadNurbsCurveStopsAtFirstError)
{
    // `id` is the expected error: 9 for an incomplete point, 10 for any other error, and -1 for none. The
    // other values show how much of the curve was read before the error.
    const struct {
        const char* records;
        int id, points;
        double lastKnot;
    } cases[] = {
        {"", -1, 2, 5},
        {"Form: \"Ajar\"", 10, 0, 0},
        {"Order: 65", 10, 0, 0},
        {"Points: 1,2,3", 9, 0, 0},
        // The second point has the weight 0.
        {"Points: 0,0,0,1,1,1,1,0", 10, 2, 0},
        // A closed curve needs another number of knots.
        {"Form: \"closed\"", 10, 2, 0},
    };
    for (const auto& c : cases) {
        KZemNurbsCurve* curve = KZemNurbsCurve::Create(manager, "");
        // If a record appears twice, the first one counts.
        const std::string rest = "\nOrder: 2\nPoints: 0,0,0,1,1,1,1,1\nKnotVector: 0,0,5,5";
        EXPECT_EQ(
            LoadText(c.records + rest, [&](KZem& file) { native::ReadNurbsCurve(file, *curve, reader); }),
            c.id)
            << c.records;
        ASSERT_EQ(curve->GetControlPointsCount(), c.points) << c.records;
        EXPECT_EQ(c.points ? curve->GetKnotVector()[3] : 0, c.lastKnot) << c.records;
    }
}

TEST_F(SurfaceRecords, ReadPatchAcceptsMissingPointsUnlessPatchIsTooLarge)
{
    KZemPatch* patch = KZemPatch::Create(manager, "");
    // The patch has nine points, but the file contains only seven numbers.
    LoadText("PatchType: \"bspline\", \"Bezeir\"\nDimensions: 3,3\nPoints: 1,2,3,4,5,6,7",
             [&](KZem& file) { EXPECT_TRUE(native::ReadPatch(file, *patch, reader)); });
    EXPECT_EQ(patch->GetPatchUType(), KZemPatch::eBSpline);
    // Unknown types are read as linear.
    EXPECT_EQ(patch->GetPatchVType(), KZemPatch::eLinear);
    ASSERT_EQ(patch->GetControlPointsCount(), 9);
    EXPECT_EQ(patch->GetControlPoints()[1], KZemVector4(4, 5, 6, 1));
    // The file contains only x of this point.
    EXPECT_EQ(patch->GetControlPoints()[2], KZemVector4(0, 0, 0, 1));

    // Refused: these are more than a million points, and the file contains none of them.
    LoadText("Dimensions: 1001,1000",
             [&](KZem& file) { EXPECT_FALSE(native::ReadPatch(file, *patch, reader)); });
    EXPECT_EQ(patch->GetControlPointsCount(), 9);
}

TEST_F(SurfaceRecords, SurfacesWithoutPointsOrBoundaryHaveNoGeometryInFile)
{
    KZemTrimNurbsSurface* trimmed = KZemTrimNurbsSurface::Create(manager, "");
    trimmed->SetNurbsSurface(MakeSurface<KZemNurbsSurface>());
    // A boundary without curves.
    KZemBoundary* boundary = KZemBoundary::Create(manager, "");
    trimmed->AddBoundary(boundary);
    const std::string text = Store(false, [&](KZem& file) {
        native::WriteTrimNurbsSurface(file, *trimmed, writer);
        native::WriteBoundary(file, *boundary, writer);
        // These surfaces and the curve have no control points.
        native::WriteNurb(file, *KZemNurb::Create(manager, ""), writer);
        native::WriteNurbsCurve(file, *KZemNurbsCurve::Create(manager, ""), writer);
        native::WritePatch(file, *KZemPatch::Create(manager, ""), writer);
    });
    // The geometry of each surface and curve would contain this record.
    EXPECT_EQ(text.find("GeometryVersion"), text.npos);
}

}  // namespace
