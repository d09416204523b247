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
    // Negative indices are ignored.
    geometry->SetControlPointAt(kUp, -1);
    EXPECT_EQ(geometry->GetControlPoints(), nullptr);
    geometry->SetControlPointAt(kUp, 1);
    // The argument is an element of the array that has to be reallocated.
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

TEST_F(GeometryBase, NormalsCanBeSetWithAndWithoutIndexArray)
{
    // Has no effect, because layer 0 has no normals yet.
    geometry->SetControlPointAt(kUp, kUp, 2);
    EXPECT_EQ(geometry->GetControlPointsCount(), 0);

    geometry->InitNormals();
    KZemLayerElementNormal* normals = geometry->GetLayer(0)->GetNormals();
    geometry->SetControlPointAt(kUp, kUp, 2);
    EXPECT_EQ(geometry->GetControlPointsCount(), 3);
    EXPECT_THAT(ItemsOf(normals->GetDirectArray()), ElementsAre(kZero, kZero, kUp));
    KZemLayerElementArrayTemplate<int>* indices = &normals->GetIndexArray();
    EXPECT_FALSE(geometry->GetNormalsIndices(&indices));
    EXPECT_EQ(indices, nullptr);

    normals->SetReferenceMode(Element::eIndexToDirect);
    // Reuses the existing normal with index 2.
    geometry->SetControlPointNormalAt(kUp, 2, true);
    // Adds a normal with index 3.
    geometry->SetControlPointNormalAt(kUp, 0, false);
    // Negative indices are ignored.
    geometry->SetControlPointNormalAt(kUp, -1, false);
    ASSERT_TRUE(geometry->GetNormalsIndices(&indices));
    EXPECT_THAT(ItemsOf(*indices), ElementsAre(3, 0, 2));
    EXPECT_EQ(normals->GetDirectArray().GetCount(), 4);
}

TEST_F(GeometryBase, InitTangentsChoosesMappingModeByCount)
{
    geometry->InitControlPoints(8);
    geometry->InitTangents();
    KZemLayerElementTangent* tangents = geometry->GetLayer(0)->GetTangents();
    const struct {
        int asked;
        size_t count;
        Element::EMappingMode mapping;
    } cases[] = {{24, 24, Element::eByPolygonVertex},
                 {8, 8, Element::eByControlPoint},
                 {-1, 8, Element::eByControlPoint}};
    for (const auto& c : cases) {
        tangents->SetReferenceMode(Element::eIndexToDirect);
        tangents->GetIndexArray().Add(1);
        tangents->GetDirectArray().SetAt(0, kUp);
        geometry->InitTangents(c.asked);
        EXPECT_EQ(ItemsOf(tangents->GetDirectArray()), std::vector(c.count, kZero));
        EXPECT_EQ(tangents->GetIndexArray().GetCount(), 0);
        EXPECT_EQ(tangents->GetMappingMode(), c.mapping);
        EXPECT_EQ(tangents->GetReferenceMode(), Element::eDirect);
    }

    // If the argument is a geometry, its tangents or binormals are copied. This geometry has no binormals.
    auto* other = KZemGeometryBase::Create(manager, "");
    other->InitBinormals(geometry);
    EXPECT_EQ(other->GetLayerCount(), 0);
    other->InitTangents(geometry);
    EXPECT_TRUE(*other->GetLayer(0)->GetTangents() == *tangents);
}

TEST_F(GeometryBase, BoundingBoxEnclosesControlPoints)
{
    const auto corners = [&] {
        geometry->ComputeBBox();
        return std::vector<KZemVector4>{geometry->BBoxMin.Get(), geometry->BBoxMax.Get()};
    };
    geometry->SetControlPointAt({1, -2, 3, 99}, 0);
    geometry->SetControlPointAt({4, -5, 3}, 1);
    EXPECT_THAT(corners(), ElementsAre(KZemVector4(1, -5, 3), KZemVector4(4, -2, 3)));
    geometry->InitControlPoints(0);
    EXPECT_THAT(corners(), ElementsAre(kZero, kZero));
}

TEST_F(GeometryBase, CopiesHaveSameControlPointsAndLayers)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    const std::string tags = Describe(*geometry);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemGeometry* clone = geometry->TypedClone(nullptr, type);
        EXPECT_EQ(Describe(*clone), tags);
        *clone = *geometry;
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
    const std::string tags = Describe(*geometry);
    auto* document = KZemDocument::Create(manager, "");
    document->SetPeripheral(TMPFILE_PERIPHERAL);
    geometry->SetDocument(document);
    ASSERT_EQ(geometry->ContentUnload(), 1);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemGeometry* clone = geometry->TypedClone(nullptr, type);
        EXPECT_TRUE(clone->ContentIsLoaded() && Describe(*clone) == tags) << type;
        EXPECT_FALSE(geometry->ContentIsLoaded());
        clone->Destroy();
    }
    // Reading the control points loads the content again.
    EXPECT_TRUE(Describe(*geometry) == tags);
    EXPECT_TRUE(geometry->ContentIsLoaded());

    // After an assignment, the old content isn't loaded anymore.
    ASSERT_EQ(geometry->ContentUnload(), 1);
    *geometry = *KZemGeometry::Create(manager, "");
    geometry->ContentLoad();
    EXPECT_EQ(Describe(*geometry), "");
}

TEST_F(GeometryBase, CloneIsNotLoadedIfOriginalHasLostItsContent)
{
    auto* document = KZemDocument::Create(manager, "");
    // This peripheral discards all content that is unloaded.
    document->SetPeripheral(NULL_PERIPHERAL);
    geometry->SetDocument(document);
    ASSERT_EQ(geometry->ContentUnload(), 1);
    EXPECT_FALSE(geometry->TypedClone(nullptr, KZemObject::eDeepClone)->ContentIsLoaded());
}

TEST_F(GeometryBase, ContentReadFromAcceptsShortReads)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    ByteStream stream;
    ASSERT_TRUE(geometry->ContentWriteTo(stream));
    // Return at most 5 bytes for each read.
    stream.most = 5;
    auto* target = KZemGeometryBase::Create(manager, "");
    ASSERT_TRUE(target->ContentReadFrom(stream));
    EXPECT_EQ(Describe(*target), Describe(*geometry));
}

TEST_F(GeometryBase, WritingAndReadingContentFailsIfStreamIsTruncated)
{
    // Fills the geometry with control points and all kinds of layer elements.
    Tagger{*geometry};
    ByteStream whole;
    ASSERT_TRUE(geometry->ContentWriteTo(whole));
    auto* target = KZemGeometryBase::Create(manager, "");
    for (size_t size = 0; size < whole.bytes.size(); size += 3) {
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
