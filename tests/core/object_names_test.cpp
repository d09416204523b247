#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

using ObjectNames = ObjectFixture;

TEST_F(ObjectNames, SetNameKeepsInitialName)
{
    Node* node = Node::Create(manager, "A");
    node->SetName("B");
    EXPECT_STREQ(node->GetName(), "B");
    EXPECT_STREQ(node->GetInitialName(), "A");
    // `SetInitialName` changes both names.
    node->SetInitialName("C");
    EXPECT_STREQ(node->GetName(), "C");
    EXPECT_EQ(node->GetNameSpaceArray(':').GetCount(), 0);
}

TEST_F(ObjectNames, GetNameOnlyRemovesLeadingNamespaceAndSeparator)
{
    Node* node = Node::Create(manager, "");
    // The namespace is removed only if a separator follows, such as ":" or "_". So the namespace "Geo" isn't
    // removed from "Geometry".
    const struct {
        const char* name;
        const char* nameSpace;
        const char* nameOnly;
    } cases[] = {
        {"Geo:Body:Arm", "Geo:Body", "Arm"},
        {"Geo_Arm", "Geo", "Arm"},
        {"Arm", "", "Arm"},
        {"Arm", "Geo", "Arm"},
        {"Geometry", "Geo", "Geometry"},
        {"Geo", "Geo", "Geo"},
        {"Geo:", "Geo", ""},
        {"My:Geo:Arm", "Geo", "My:Geo:Arm"},    // The name doesn't start with "Geo".
        {"Geo\xC3\xA9", "Geo", "Geo\xC3\xA9"},  // A letter isn't a separator.
    };
    for (const auto& c : cases) {
        node->SetName(c.name);
        node->SetNameSpace(c.nameSpace);
        EXPECT_EQ(node->GetNameOnly(), c.nameOnly) << c.name << " in " << c.nameSpace;
    }
}

TEST_F(ObjectNames, GetNameWithNameSpacePrefixUsesPrefixOfClass)
{
    const struct {
        const char* className;
        const char* name;
    } cases[] = {{"KZemNode", "Model::Cube"}, {"KZemMesh", "Geometry::Cube"}, {"KZemIO", "Cube"}};
    for (const auto& c : cases) {
        auto* object =
            static_cast<KZemObject*>(manager->CreateClass(manager->FindClass(c.className), "Cube"));
        EXPECT_EQ(object->GetNameWithNameSpacePrefix(), c.name);
        EXPECT_EQ(object->GetNameWithoutNameSpacePrefix(), "Cube");
    }
}

TEST_F(ObjectNames, StripPrefixAndRemovePrefixReturnNameWithoutPrefix)
{
    const struct {
        const char* name;
        const char* stripped;  // Result of `StripPrefix`: the part after the first "::".
        const char* removed;   // Result of `RemovePrefix`: the part after the last ":".
    } cases[] = {
        {"Model::Cube", "Cube", "Cube"},
        {"A::B::C", "B::C", "C"},
        {"a:b", "a:b", "b"},
        {"Cube", "Cube", "Cube"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(KZemObject::StripPrefix(c.name), c.stripped);
        EXPECT_STREQ(KZemObject::RemovePrefix(c.name), c.removed);
    }
}
