#include "zemfilesdk/geometry/geometry_base.h"

#include <gmock/gmock.h>

#include "tests/geometry/geometry_fixture.h"
#include "zemfilesdk/core/document.h"

using namespace layered_geometry;
using testing::ElementsAre;
using GeometryBase = GeometryFixture;

namespace {

const KZemVector4 kZero(0, 0, 0, 0);
const KZemVector4 kUp(0, 1, 0);

}  // namespace

TEST_F(GeometryBase, NewControlPointsAreZeroAndExistingPointsAreKept)
{
    // The second argument of `SetControlPointAt` is the index of the control point. If there are too few
    // control points, the function adds new ones up to this index. It ignores negative indices.
    geometry->SetControlPointAt(kUp, -1);
    EXPECT_EQ(geometry->GetControlPoints(), nullptr);
    geometry->SetControlPointAt(kUp, 1);
    // The first argument refers to an existing control point, which is moved in memory when the array grows.
    geometry->SetControlPointAt(geometry->GetControlPoints()[1], 5000);
    EXPECT_EQ(geometry->GetControlPoints()[5000], kUp);
    geometry->SetControlPointAt(kUp, 3);
    // Removes all points from index 2, and then adds two new points.
    geometry->SetControlPointCount(2);
    geometry->SetControlPointCount(4);
    const KZemVector4* points = geometry->GetControlPoints();
    EXPECT_THAT(std::vector(points, points + geometry->GetControlPointsCount()),
                ElementsAre(kZero, kUp, kZero, kZero));
    // The comparison of vectors ignores w.
    EXPECT_EQ(points[3].w, 0);
    // A negative count removes all control points.
    geometry->InitControlPoints(-1);
    EXPECT_EQ(geometry->GetControlPoints(), nullptr);
}

TEST_F(GeometryBase, SetsNormalsOfControlPointsWithAndWithoutIndexArray)
{
    // Sets the position and the normal of control point 2. This has no effect, because layer 0 has no normals
    // yet.
    geometry->SetControlPointAt(kUp, kUp, 2);
    EXPECT_EQ(geometry->GetControlPointsCount(), 0);

    geometry->InitNormals();
    KZemLayerElementNormal* normals = geometry->GetLayer(0)->GetNormals();
    geometry->SetControlPointAt(kUp, kUp, 2);
    EXPECT_EQ(geometry->GetControlPointsCount(), 3);
    EXPECT_THAT(ItemsOf(normals->GetDirectArray()), ElementsAre(kZero, kZero, kUp));
    // By default, normals have no indices, so `GetNormalsIndices` fails and sets the pointer to null.
    KZemLayerElementArrayTemplate<int>* indices = &normals->GetIndexArray();
    EXPECT_FALSE(geometry->GetNormalsIndices(&indices));
    EXPECT_EQ(indices, nullptr);

    // In this mode, each control point has an index, which refers to one of the normals.
    normals->SetReferenceMode(Element::eIndexToDirect);
    // With `true`, control point 2 uses an existing normal with this value, which has the index 2.
    geometry->SetControlPointNormalAt(kUp, 2, true);
    // With `false`, control point 0 gets a new normal, which has the index 3.
    geometry->SetControlPointNormalAt(kUp, 0, false);
    // Negative indices are ignored.
    geometry->SetControlPointNormalAt(kUp, -1, false);
    ASSERT_TRUE(geometry->GetNormalsIndices(&indices));
    EXPECT_THAT(ItemsOf(*indices), ElementsAre(3, 0, 2));
    EXPECT_EQ(normals->GetDirectArray().GetCount(), 4);
}

TEST_F(GeometryBase, InitTangentsMapsByCornerIfPositiveCountDiffersFromControlPointCount)
{
    geometry->InitControlPoints(8);
    geometry->InitTangents();
    KZemLayerElementTangent* tangents = geometry->GetLayer(0)->GetTangents();
    // The argument of `InitTangents`, and the number and the mapping mode of the resulting tangents. If the
    // argument is negative, there is a tangent for each of the 8 control points.
    const struct {
        int requested;
        size_t count;
        Element::EMappingMode mapping;
    } cases[] = {{24, 24, Element::eByPolygonVertex},
                 {8, 8, Element::eByControlPoint},
                 {-1, 8, Element::eByControlPoint}};
    for (const auto& c : cases) {
        // Add an index and change a tangent. `InitTangents` has to reset both.
        tangents->SetReferenceMode(Element::eIndexToDirect);
        tangents->GetIndexArray().Add(1);
        tangents->GetDirectArray().SetAt(0, kUp);
        geometry->InitTangents(c.requested);
        EXPECT_EQ(ItemsOf(tangents->GetDirectArray()), std::vector(c.count, kZero));
        EXPECT_EQ(tangents->GetIndexArray().GetCount(), 0);
        EXPECT_EQ(tangents->GetMappingMode(), c.mapping);
        EXPECT_EQ(tangents->GetReferenceMode(), Element::eDirect);
    }
}

TEST_F(GeometryBase, InitTangentsAndInitBinormalsCopyExistingElementOfOtherGeometry)
{
    // This geometry has tangents, but no binormals.
    geometry->InitControlPoints(8);
    geometry->InitTangents();
    KZemLayerElementTangent* tangents = geometry->GetLayer(0)->GetTangents();
    tangents->GetDirectArray().SetAt(0, kUp);
    auto* other = KZemGeometryBase::Create(manager, "");
    other->InitBinormals(geometry);
    EXPECT_EQ(other->GetLayerCount(), 0);
    other->InitTangents(geometry);
    EXPECT_TRUE(*other->GetLayer(0)->GetTangents() == *tangents);
}

TEST_F(GeometryBase, ComputeBBoxFindsSmallestAndLargestCoordinates)
{
    const auto corners = [&] {
        geometry->ComputeBBox();
        return std::vector<KZemVector4>{geometry->BBoxMin.Get(), geometry->BBoxMax.Get()};
    };
    // The fourth component of a control point, 99, has no effect.
    geometry->SetControlPointAt({1, -2, 3, 99}, 0);
    geometry->SetControlPointAt({4, -5, 3}, 1);
    EXPECT_THAT(corners(), ElementsAre(KZemVector4(1, -5, 3), KZemVector4(4, -2, 3)));
    // Without control points, the bounding box is at the origin.
    geometry->InitControlPoints(0);
    EXPECT_THAT(corners(), ElementsAre(kZero, kZero));
}

TEST_F(GeometryBase, ClonesAndAssignedGeometriesHaveSameControlPointsAndLayers)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    // `Describe` returns a text with all of these values.
    const std::string tags = Describe(*geometry);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemGeometry* clone = geometry->TypedClone(nullptr, type);
        EXPECT_EQ(Describe(*clone), tags);
        *clone = *geometry;
        // Copying the layers of a geometry to itself changes nothing.
        clone->CopyLayers(clone);
        EXPECT_EQ(Describe(*clone), tags);
        clone->Destroy();
    }
    EXPECT_EQ(Describe(*geometry), tags);
}

TEST_F(GeometryBase, UnloadedContentCanBeClonedAndReloaded)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    // These are too many control points to be read in one piece.
    geometry->SetControlPointAt(kUp, 70'000);
    // `Describe` returns a text with all of these values.
    const std::string tags = Describe(*geometry);
    // This peripheral stores the unloaded content in a temporary file.
    auto* document = KZemDocument::Create(manager, "");
    document->SetPeripheral(TMPFILE_PERIPHERAL);
    geometry->SetDocument(document);
    ASSERT_EQ(geometry->ContentUnload(), 1);
    // The clones have the content in memory, but the original is still unloaded.
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemGeometry* clone = geometry->TypedClone(nullptr, type);
        EXPECT_TRUE(clone->ContentIsLoaded() && Describe(*clone) == tags) << type;
        EXPECT_FALSE(geometry->ContentIsLoaded());
        clone->Destroy();
    }
    // Reading the control points loads the content again.
    EXPECT_TRUE(Describe(*geometry) == tags);
    EXPECT_TRUE(geometry->ContentIsLoaded());

    // Assign an empty geometry while the content is unloaded. Loading must not bring back the old content.
    ASSERT_EQ(geometry->ContentUnload(), 1);
    *geometry = *KZemGeometry::Create(manager, "");
    geometry->ContentLoad();
    EXPECT_EQ(Describe(*geometry), "");
}

TEST_F(GeometryBase, CloneHasNoContentIfUnloadedContentOfOriginalIsLost)
{
    auto* document = KZemDocument::Create(manager, "");
    // This peripheral discards all content that is unloaded.
    document->SetPeripheral(NULL_PERIPHERAL);
    geometry->SetDocument(document);
    ASSERT_EQ(geometry->ContentUnload(), 1);
    EXPECT_FALSE(geometry->TypedClone(nullptr, KZemObject::eDeepClone)->ContentIsLoaded());
}

TEST_F(GeometryBase, ContentReadFromContinuesAfterShortReads)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    ByteStream stream;
    ASSERT_TRUE(geometry->ContentWriteTo(stream));
    // Now the stream returns at most 5 bytes for each read.
    stream.most = 5;
    auto* target = KZemGeometryBase::Create(manager, "");
    ASSERT_TRUE(target->ContentReadFrom(stream));
    EXPECT_EQ(Describe(*target), Describe(*geometry));
}

TEST_F(GeometryBase, ContentWriteToAndContentReadFromFailIfStreamIsTooShort)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    ByteStream whole;
    ASSERT_TRUE(geometry->ContentWriteTo(whole));
    auto* target = KZemGeometryBase::Create(manager, "");
    for (size_t size = 0; size < whole.bytes.size(); size += 3) {
        // This stream can store only the first `size` bytes.
        ByteStream cut;
        cut.room = size;
        ASSERT_FALSE(geometry->ContentWriteTo(cut)) << size;
        ASSERT_FALSE(target->ContentReadFrom(cut)) << size;
        target->ContentClear();
    }
    // Reading also fails if the number of control points, with which the stream starts, is invalid.
    for (const int32_t count : {-1, INT32_MAX}) {
        std::memcpy(whole.bytes.data(), &count, sizeof(count));
        whole.position = 0;
        EXPECT_FALSE(target->ContentReadFrom(whole));
    }
}
