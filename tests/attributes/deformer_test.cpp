/*
 * Checks what the base classes `KZemDeformer` and `KZemSubDeformer` have in common, namely that
 * they refuse to be cloned and how they report a duplicate take, and then what assigning a
 * deformer copies. The objects are created directly in the manager, without a scene.
 */
#include "zemfilesdk/attributes/deformer.h"

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/sub_deformer.h"

using namespace zemsdk_vq_infra;

using Deformer = ManagerFixture;

TEST_F(Deformer, DeformerAndSubDeformerCannotBeCloned)
{
    // These are base classes. Subclasses such as `KZemSkin` and `KZemCluster` can be cloned.
    const KZemDeformer* deformer = KZemDeformer::Create(manager, "d");
    const KZemSubDeformer* subDeformer = KZemSubDeformer::Create(manager, "s");
    // Counted after both objects exist, so that anything left over from a refused clone would
    // raise the number.
    const int before = CountLiving<KZemObject>();
    for (const auto type : {KZemObject::eNoClone, KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        EXPECT_EQ(deformer->TypedClone(nullptr, type), nullptr);
        EXPECT_EQ(subDeformer->TypedClone(nullptr, type), nullptr);
    }
    EXPECT_EQ(CountLiving<KZemObject>(), before);
}

TEST_F(Deformer, CreateTakeNodeRecordsErrorIfTakeExists)
{
    const auto check = [](auto* object) {
        EXPECT_EQ(object->GetLastErrorID(), -1);
        EXPECT_EQ(object->CreateTakeNode("Default"), nullptr);
        EXPECT_EQ(object->GetLastErrorID(), 0);
        EXPECT_STREQ(object->GetLastErrorString(), "Take node already exists");
    };
    check(KZemDeformer::Create(manager, "d"));
    check(KZemSubDeformer::Create(manager, "s"));
}

TEST_F(Deformer, AssignmentCopiesTakesErrorAndMultiLayerFlag)
{
    KZemDeformer* source = KZemDeformer::Create(manager, "source");
    source->CreateTakeNode("Walk");
    source->GetError().SetLastErrorID(KZemDeformer::eError);
    source->SetMultiLayer(true);
    KZemDeformer* copy = KZemDeformer::Create(manager, "copy");
    *copy = *source;
    // The source is gone before the checks, so the copy must have its own takes and error state
    // rather than refer to those of the source.
    source->Destroy();
    EXPECT_STREQ(copy->GetTakeNodeName(1), "Walk");  // Take 0 is "Default".
    EXPECT_STREQ(copy->GetLastErrorString(), "Error");
    EXPECT_TRUE(copy->GetMultiLayer());
}
