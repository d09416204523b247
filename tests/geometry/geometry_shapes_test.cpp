#include <gmock/gmock.h>

#include "tests/geometry/geometry_fixture.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/scene/node.h"

using namespace layered_geometry;
using testing::ElementsAre;

/// A geometry with the attribute type of a mesh. The functions for the names of shapes check only this type.
class MeshTypeGeometry : public KZemGeometry {
    KZEM_DECLARE_OBJECT(MeshTypeGeometry);

public:
    EAttributeType GetAttributeType() const override { return eMesh; }
};

KZEM_DEFINE_OBJECT(MeshTypeGeometry);
MeshTypeGeometry::MeshTypeGeometry(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}
MeshTypeGeometry::~MeshTypeGeometry() = default;

namespace {

class GeometryShapes : public GeometryFixture {
protected:
    int Add(const char* name) { return geometry->AddShape(KZemShape::Create(manager, ""), name); }

    void Attach()
    {
        auto* node = KZemNode::Create(manager, "");
        for (const char* take : {"Walk", "Run"}) node->CreateTakeNode(take);
        node->SetNodeAttribute(geometry);
    }

    void UseMeshType()
    {
        MeshTypeGeometry::ClassId = manager->Internal_RegisterZemClass(
            "MeshTypeGeometry", KZemGeometry::ClassId, &KZemObjectBinding<MeshTypeGeometry>::CreateFunction);
        geometry = MeshTypeGeometry::Create(manager, "");
    }

    KFCurveNode* Channel(const char* shape, const char* take)
    {
        return geometry->FindProperty(shape).GetKFCurveNode(false, take);
    }

    /// Adds a child with one key to the shape's channel.
    void AddChild(const char* shape, const char* take, const char* name, float value)
    {
        KFCurve* curve = Channel(shape, take)->FindOrCreate(name)->FCurveGet();
        curve->KeySetValue(curve->KeyAdd(KTime(0)), value);
    }

    std::vector<std::string> Children(const char* shape, const char* take)
    {
        std::vector<std::string> children;
        const KFCurveNode* channel = Channel(shape, take);
        for (int i = 0; i < channel->GetCount(); ++i) {
            const KFCurveNode* child = channel->Get(i);
            children.push_back(child->GetName() +
                               ("=" + std::to_string(int(child->FCurveGet()->KeyGetValue(0)))));
        }
        return children;
    }
};

}  // namespace

TEST_F(GeometryShapes, AddShapeRejectsInvalidOrDuplicateShapesAndNames)
{
    auto* smile = KZemShape::Create(manager, "");
    auto* other = KZemShape::Create(manager, "");
    ASSERT_EQ(geometry->AddShape(smile, "Smile"), 0);
    const char* firstName = geometry->GetShapeName(0);
    // The shape is null or already added, or the name is empty, null or already used.
    const struct {
        KZemShape* shape;
        const char* name;
        KZemGeometry::EError error;
    } cases[] = {
        {nullptr, "", KZemGeometry::eParameterIsNull},
        {smile, "", KZemGeometry::eShapeAlreadyAdded},
        {other, "", KZemGeometry::eShapeNameInvalid},
        {other, nullptr, KZemGeometry::eShapeNameInvalid},
        {other, "Smile", KZemGeometry::eShapeNameAlreadyUsed},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(geometry->AddShape(c.shape, c.name), -1);
        EXPECT_EQ(geometry->GetLastErrorID(), c.error);
    }
    // Names that differ only in case or in spaces are accepted.
    EXPECT_EQ(Add("smile"), 1);
    EXPECT_EQ(Add(" Smile "), 2);
    EXPECT_STREQ(geometry->GetShapeName(2), " Smile ");
    // The pointer to the first name is still valid.
    EXPECT_EQ(geometry->GetShapeName(0), firstName);
}

TEST_F(GeometryShapes, GetDefaultShapeRecordsErrorForMissingShape)
{
    ASSERT_EQ(Add("Smile"), 0);
    EXPECT_EQ(geometry->GetDefaultShape(7), 0);
    EXPECT_EQ(geometry->GetLastErrorID(), KZemGeometry::eParameterOutOfRange);
}

TEST_F(GeometryShapes, DestroyAndClearShapeRemoveShapesWithTheirNames)
{
    auto* smile = KZemShape::Create(manager, "");
    ASSERT_EQ(geometry->AddShape(smile, "Smile"), 0);
    ASSERT_EQ(Add("Frown"), 1);
    ASSERT_EQ(Add("Blink"), 2);
    geometry->GetShape(1)->Destroy();
    EXPECT_STREQ(geometry->GetShapeName(1), "Blink");
    // After `ClearShape`, the shape and its name can be added again.
    geometry->ClearShape();
    EXPECT_EQ(geometry->AddShape(smile, "Smile"), 0);
}

TEST_F(GeometryShapes, ShapeHasAnimatableWeightAsSoonAsGeometryHasNode)
{
    // The weight of a shape is a property of the geometry. This property is created as soon as the geometry
    // has a node.
    Add("Smile");
    // The geometry has no node yet, so no curve is created.
    EXPECT_EQ(geometry->GetShapeChannel("Smile", true, "Walk"), nullptr);
    EXPECT_STREQ(geometry->GetLastErrorString(), "No shape curve found.");
    // Attach the geometry to a node with the take "Walk".
    Attach();
    EXPECT_TRUE(geometry->FindProperty("Smile").GetFlag(ZemPropertyFlags::eFlagAnimatable));
    // The second argument determines whether a missing curve is created.
    EXPECT_EQ(geometry->GetShapeChannel(0, false, "Walk"), nullptr);
    KFCurve* curve = geometry->GetShapeChannel(0, true, "Walk");
    ASSERT_NE(curve, nullptr);
    curve->KeyAdd(KTime(-5));
    curve->KeyAdd(KTime(5));
    // `RemoveShapeChannel` deletes the keys of a take. There is no take "Nothing".
    EXPECT_FALSE(geometry->RemoveShapeChannel("Nothing", 0));
    EXPECT_TRUE(geometry->RemoveShapeChannel("Walk", 0));
    EXPECT_EQ(curve->KeyGetCount(), 0);

    // Removing the shapes keeps the properties with their weights.
    geometry->SetDefaultShape(0, 25);
    geometry->ClearShape();
    EXPECT_EQ(geometry->GetDefaultShape("Smile"), 25);
}

TEST_F(GeometryShapes, AddShapeCreatesColoredCurveInEachTake)
{
    Attach();
    // There are 20 colors, so shape 21 has the color of shape 1.
    for (int i = 0; i < 22; ++i) Add(std::to_string(i).c_str());
    const struct {
        int shape;
        std::vector<float> color;
    } cases[] = {{2, {0, 0, 1}}, {19, {0.65f, 0.65f, 0}}, {21, {0, 1, 0}}};
    for (const auto& c : cases) {
        for (const char* take : {"Default", "Walk", "Run"}) {
            const KFCurve* curve = geometry->GetShapeChannel(c.shape, false, take);
            ASSERT_NE(curve, nullptr) << take;
            EXPECT_EQ(std::vector(curve->GetColor(), curve->GetColor() + 3), c.color);
        }
    }
}

TEST_F(GeometryShapes, CreateShapeChannelNameAppendsSuffixOnce)
{
    EXPECT_STREQ(geometry->CreateShapeChannelName(-1), "");
    EXPECT_STREQ(geometry->CreateShapeChannelName(0), "Shape 01 (Shape)");
    EXPECT_STREQ(geometry->CreateShapeChannelName(111), "Shape 112 (Shape)");
    for (const char* name : {"Smile", "Smile  ", "Smile (Shape)", "Smile (Shape) "}) {
        EXPECT_STREQ(geometry->CreateShapeChannelName(name), "Smile (Shape)");
    }
}

TEST_F(GeometryShapes, RevertShapeNamesToV6FormatRestoresOriginalNames)
{
    // In files of version 5, shapes and the channels of their weights have other names.
    // `ConvertShapeNamesToV5Format` sets these names before a scene is written.
    //
    // This shape has no channels, since it is added before the geometry has a node. So its name isn't
    // changed.
    Add("Still");
    Attach();
    Add("Smile");
    // In the takes "Walk" and "Run", add a channel "Smile" to the weight of the shape "Smile". Its key has
    // the value 1 or 2.
    AddChild("Smile", "Walk", "Smile", 1);
    AddChild("Smile", "Run", "Smile", 2);

    for (const char* take : {"Walk", "Run"}) geometry->ConvertShapeNamesToV5Format(take);
    EXPECT_STREQ(geometry->GetShapeName(0), "Still");
    EXPECT_STREQ(geometry->GetShapeName(1), "Shape 02");
    // `Children` lists the channels of a shape's weight, each with the value of its key.
    EXPECT_THAT(Children("Smile", "Walk"), ElementsAre("Shape 02 (Shape)=1"));
    EXPECT_THAT(Children("Smile", "Run"), ElementsAre("Shape 02 (Shape)=2"));

    for (const char* take : {"Walk", "Run"}) geometry->RevertShapeNamesToV6Format(take);
    geometry->ClearTemporaryShapeNames();
    EXPECT_STREQ(geometry->GetShapeName(0), "Still");
    EXPECT_STREQ(geometry->GetShapeName(1), "Smile");
    EXPECT_THAT(Children("Smile", "Walk"), ElementsAre("Smile=1"));
    EXPECT_THAT(Children("Smile", "Run"), ElementsAre("Smile=2"));
}

TEST_F(GeometryShapes, ShapesOfMeshesKeepTheirNamesInV5Format)
{
    // In files of version 5, the shapes of meshes keep their names, and those of other geometries are
    // renamed.
    UseMeshType();
    Attach();
    Add("Smile");
    // Add a channel "Smile" to the weight of the shape, with a key of the value 1. `Children` lists such
    // channels.
    AddChild("Smile", "Walk", "Smile", 1);
    geometry->ConvertShapeNamesToV5Format("Walk");
    EXPECT_STREQ(geometry->GetShapeName(0), "Smile");
    // Only the channel of the shape is renamed.
    EXPECT_THAT(Children("Smile", "Walk"), ElementsAre("Smile (Shape)=1"));
    geometry->RevertShapeNamesToV6Format("Walk");
    EXPECT_THAT(Children("Smile", "Walk"), ElementsAre("Smile=1"));

    // Add channels with both kinds of names from old files, and keys with the values 2 and 3.
    AddChild("Smile", "Walk", "Smile (Shape)", 2);
    AddChild("Smile", "Walk", "Shape 01 (Shape)", 3);
    // `CleanShapeChannels` ignores meshes, but `CleanShapeChannel` doesn't.
    geometry->CleanShapeChannels("Walk");
    EXPECT_EQ(Children("Smile", "Walk").size(), 3u);
    geometry->CleanShapeChannel("Walk", 0);
    // In a mesh, only "Shape 01 (Shape)" counts as an old name. Its animation has moved to "Smile".
    EXPECT_THAT(Children("Smile", "Walk"), ElementsAre("Smile=3", "Smile (Shape)=2"));
}

TEST_F(GeometryShapes, CleanShapeChannelsPrefersOldChannelNamedAfterShape)
{
    // `CleanShapeChannels` moves the animation from a channel with an old name, as in files of version 5, to
    // the channel with the name of the shape.
    Attach();
    Add("Smile");
    // Add two channels with old names, one of which contains the name of the shape. Their keys have the
    // values 3 and 2.
    AddChild("Smile", "Walk", "Shape 01 (Shape)", 3);
    AddChild("Smile", "Walk", "Smile (Shape)", 2);
    // Nothing changes until there is a channel with the name of the shape.
    geometry->CleanShapeChannels("Walk");
    EXPECT_EQ(Children("Smile", "Walk").size(), 2u);
    AddChild("Smile", "Walk", "Smile", 1);
    geometry->CleanShapeChannels("Walk");
    // The animation of "Smile (Shape)" has moved to "Smile".
    EXPECT_THAT(Children("Smile", "Walk"), ElementsAre("Shape 01 (Shape)=3", "Smile=2"));
}
