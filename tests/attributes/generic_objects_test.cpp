/*
 * Checks objects that get by with few properties of their own: environments, exposure controls and
 * generic nodes. The first two tests give them a custom property "ProvidesLighting" and look at
 * who can see its value, first clones and then a method of the environment. The last test follows
 * generic nodes through the lists of a scene.
 */
#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/environment.h"
#include "zemfilesdk/attributes/exposure_control.h"
#include "zemfilesdk/attributes/generic_node.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

using GenericObjects = ManagerFixture;

TEST_F(GenericObjects, DeepCloneOfEnvironmentHasItsCustomProperties)
{
    // Deep clones of exposure controls and generic nodes don't have the custom properties of the original.
    const struct {
        KZemObject* object;
        bool isCopied;
    } cases[] = {
        {KZemEnvironment::Create(manager, "a"), true},
        {KZemExposureControl::Create(manager, "b"), false},
        {KZemGenericNode::Create(manager, "c"), false},
    };
    for (const auto& c : cases) {
        // The value is true because reading the property from a clone that lacks it is expected to
        // give false.
        KZemTypedProperty<bool>(KZemProperty::Create(c.object, "ProvidesLighting", DTBool)).Set(true);
        const KZemObject* deep = c.object->Clone(nullptr, KZemObject::eDeepClone);
        const KZemObject* reference = c.object->Clone(nullptr, KZemObject::eReferenceClone);
        EXPECT_EQ(KZemGet<bool>(deep->FindProperty("ProvidesLighting")), c.isCopied) << deep->GetName();
        // Reference clones read the property from the original.
        EXPECT_TRUE(KZemGet<bool>(reference->FindProperty("ProvidesLighting"))) << deep->GetName();
        EXPECT_EQ(c.object->Clone(nullptr, KZemObject::eNoClone), nullptr);
    }
}

TEST_F(GenericObjects, ProvidesLightingReturnsValueOfPropertyOrFalse)
{
    KZemEnvironment* environment = KZemEnvironment::Create(manager, "");
    // The property doesn't exist yet. The next line creates and sets it.
    EXPECT_FALSE(environment->ProvidesLighting());
    KZemTypedProperty<bool>(KZemProperty::Create(environment, "ProvidesLighting", DTBool)).Set(true);
    EXPECT_TRUE(environment->ProvidesLighting());
}

TEST_F(GenericObjects, SceneAddsFindsAndRemovesGenericNodes)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemGenericNode* first = KZemGenericNode::Create(scene, "first");
    // Created in the manager, so only `AddGenericNode` brings it into the scene. `first` is a
    // member from its creation, which makes the count 2.
    KZemGenericNode* second = KZemGenericNode::Create(manager, "second");
    EXPECT_EQ(second->GetLastErrorID(), -1);
    EXPECT_TRUE(scene->AddGenericNode(second));
    EXPECT_EQ(scene->GetGenericNodeCount(), 2);
    EXPECT_EQ(scene->GetGenericNode("second"), second);
    EXPECT_TRUE(scene->RemoveGenericNode(first));
    // After the removal, the remaining node is at index 0, so the indices leave no gap.
    EXPECT_EQ(scene->GetGenericNode(0), second);
    EXPECT_EQ(scene->GetGenericNode("first"), nullptr);
}
