/*
 * Checks what clones of shapes and of procedural geometries take over from their originals. A
 * shape passes its control points only to deep clones, whereas a geometry gives both kinds of
 * clones their own deformers and shapes.
 */
#include "zemfilesdk/attributes/shape.h"

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/procedural_geometry.h"
#include "zemfilesdk/attributes/skin.h"

using namespace zemsdk_vq_infra;

using Shape = ManagerFixture;
using ProceduralGeometry = ManagerFixture;

TEST_F(Shape, DeepCloneHasControlPointsButReferenceCloneHasNone)
{
    KZemShape* shape = KZemShape::Create(manager, "smile");
    // Setting index 1 of an empty shape makes room for index 0 as well, so the count is 2 below.
    shape->SetControlPointAt(KZemVector4(1, 2, 3), 1);
    EXPECT_EQ(shape->TypedClone(nullptr, KZemObject::eNoClone), nullptr);
    EXPECT_EQ(shape->TypedClone(nullptr, KZemObject::eReferenceClone)->GetControlPointsCount(), 0);
    const KZemShape* clone = shape->TypedClone(nullptr, KZemObject::eDeepClone);
    // The original is destroyed before the clone is read, so the clone must own its control
    // points.
    shape->Destroy();
    EXPECT_EQ(clone->GetAttributeType(), KZemNodeAttribute::eShape);
    ASSERT_EQ(clone->GetControlPointsCount(), 2);
    EXPECT_EQ(clone->GetControlPoints()[1], KZemVector4(1, 2, 3));
}

TEST_F(ProceduralGeometry, ClonesHaveCopiesOfDeformersAndShapes)
{
    KZemProceduralGeometry* geometry = KZemProceduralGeometry::Create(manager, "g");
    geometry->AddDeformer(KZemSkin::Create(manager, "skin"));
    geometry->AddShape(KZemShape::Create(manager, ""), "smile");
    geometry->CreateTakeNode("Talk");
    KZemObject* container = KZemObject::Create(manager, "container");
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemProceduralGeometry* clone = geometry->TypedClone(container, type);
        // Only deep clones have the take "Talk".
        EXPECT_EQ(clone->GetTakeNodeCount(), type == KZemObject::eDeepClone ? 2 : 1);
        ASSERT_TRUE(container->IsConnectedSrcObject(clone));
        EXPECT_EQ(clone->IsAReferenceTo(), type == KZemObject::eReferenceClone);
        ASSERT_EQ(clone->GetDeformerCount(), 1);
        // The count alone would also be 1 if the clone shared the original's skin, so the pointers
        // must differ. The same holds for the shape below.
        EXPECT_NE(clone->GetDeformer(0), geometry->GetDeformer(0));
        ASSERT_EQ(clone->GetShapeCount(), 1);
        EXPECT_NE(clone->GetShape(0), geometry->GetShape(0));
    }
}
