#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

class Definitions : public RecordFixture {
protected:
    KZemObject* Add(KZemDocument* to, const char* className)
    {
        KZemObject* object = Make(className);
        to->ConnectSrcObject(object);
        return object;
    }

    /// Writes and reads the section "Definitions". Returns the number of all objects, then a string for each
    /// type with its name, its number of objects and the class of its template.
    std::vector<std::string> Describe()
    {
        std::vector<std::string> lines;
        Load(Store(true, [&](KZem&) { writer.WriteDefinitions(document); }), [&](KZem& file) {
            const native::KReadBlock section(file, "Definitions");
            lines.push_back(std::to_string(file.FieldReadI("Count", -1)));
            while (const native::KReadRecord record{file, "ObjectType"}) {
                lines.emplace_back(file.FieldReadS());
                const native::KReadBlock block(file);
                lines.back() += " " + std::to_string(file.FieldReadI("Count", -1));
                lines.back() += std::string(" ") + file.FieldReadS("PropertyTemplate", "none");
            }
        });
        return lines;
    }

    KZemDocument* document = KZemDocument::Create(manager, "");
};

TEST_F(Definitions, DefinitionsListTypesOfSavedObjectsWithTheirCounts)
{
    writer.mRootNode = Add(document, "KZemCache");
    Add(document, "KZemCluster");
    KZemDocument* nested = KZemDocument::Create(document, "nested");
    KZemAnimLayer::Create(nested, "");
    Add(document, "KZemEnvironment");
    Add(document, "KZemEnvironment")->SetObjectFlags(KZemObject::eObjectNotSaved, true);
    KZemAnimLayer::Create(document, "");

    // `Describe` writes the section "Definitions" and returns its content: the number of all objects, then
    // for each type its name, its number of objects and the class of its template.
    //
    // The root node, the nested document and the object that isn't saved don't count. "Deformer" is listed
    // without objects, because it is the name of the records for clusters.
    const auto expected =
        ElementsAre("4", testing::StartsWith("SubDeformer 1"), "AnimationLayer 2 KZemAnimLayer",
                    "KZemEnvironment 1 none", "Deformer 0 none");
    EXPECT_THAT(Describe(), expected);
    // Writing again doesn't add to the previous counts.
    EXPECT_THAT(Describe(), expected);
}

TEST_F(Definitions, IsGenericReturnsTrueForCustomClassWithTheTypeNameOfSkins)
{
    // The record of a generic object contains only properties. This depends on the class of the object, not
    // on its type name.
    manager->Internal_RegisterZemClass("Deformer_Odd", KZemObject::ClassId, nullptr, "Deformer", "Odd");
    KZemObject* skin = Add(document, "KZemSkin");
    KZemObject* custom = Add(document, "Deformer_Odd");
    KZemObject* hidden = Add(document, "Deformer_Odd");
    hidden->SetObjectFlags(KZemObject::eObjectNotSaved, true);
    // Both classes have the type name "Deformer". The third object isn't saved.
    EXPECT_THAT(Describe(), ElementsAre("2", testing::StartsWith("Deformer 2")));
    // Skins have records with more than properties. Objects that aren't saved have no record.
    EXPECT_FALSE(writer.mDefinitions.IsGeneric(*skin));
    EXPECT_TRUE(writer.mDefinitions.IsGeneric(*custom));
    EXPECT_FALSE(writer.mDefinitions.IsGeneric(*hidden));
}

TEST_F(Definitions, TemplateSetsPropertiesThatTheObjectDoesNotOverride)
{
    // Templates contain the default values of a class, here of animation layers. The letter "L" sets a flag
    // of the property.
    const std::string text = R"(Definitions: {
        ObjectType: "AnimationLayer" {
            PropertyTemplate: "Unheard of" {
            }
            PropertyTemplate: "KZemAnimLayer" {
                Properties70: {
                    P: "Weight", "Number", "", "A", 40
                    P: "Mute", "bool", "", "L", 1
                    P: "Group", "Compound", "", ""
                    P: "Group|Size", "int", "", "U", 3
                }
            }
            PropertyTemplate: "KZemAnimLayer" {
                Properties70: {
                    P: "Solo", "bool", "", "", 1
                }
            }
        }
        ObjectType: "Bare"
        ObjectType: "AnimationLayer" {
            PropertyTemplate: "KZemDocument" {
            }
        }
    })";
    KZemReaderZem7Impl::KTypeNames names;
    LoadText(text, [&](KZem&) { EXPECT_TRUE(reader.ReadDefinitions(names)); });
    EXPECT_THAT(names, ElementsAre(KString("AnimationLayer"), KString("Bare")));
    // A repeated type is ignored, together with its template for documents.
    EXPECT_FALSE(reader.mTemplates.ApplyTo(document));

    KZemAnimLayer* layer = KZemAnimLayer::Create(manager, "");
    layer->mWeight.Set(70);
    ASSERT_TRUE(reader.mTemplates.ApplyTo(layer));
    reader.mTemplates.Clear();
    // `Clear` has destroyed the objects that contained the templates.
    EXPECT_EQ(KZemAnimLayer::ClassId.GetInstanceRef(), 1);

    // The object keeps its own weight, and gets the other values from the template.
    EXPECT_EQ(layer->mWeight.Get(), 70);
    EXPECT_TRUE(layer->mMute.Get());
    EXPECT_TRUE(layer->mMute.GetFlag(ZemPropertyFlags::eFlagL));
    // The second template of the class is ignored.
    EXPECT_FALSE(layer->mSolo.Get());
    int size = 0;
    layer->FindPropertyHierarchical("Group|Size").Get(&size, eZemInteger);
    EXPECT_EQ(size, 3);
    // The template doesn't change the defaults of the class.
    EXPECT_FALSE(KZemAnimLayer::Create(manager, "")->mMute.Get());
}

TEST_F(Definitions, ReferenceCloneGetsValuesFromOriginalInsteadOfTemplate)
{
    // The template mutes layers, but the original isn't muted. So its reference clone must not be muted
    // either.
    KZemAnimLayer* model = KZemAnimLayer::Create(manager, "");
    model->mMute.Set(true);
    reader.mTemplates.Add(KZemAnimLayer::ClassId, model);

    KZemAnimLayer* original = KZemAnimLayer::Create(manager, "");
    reader.ApplyTemplate(*original);
    ASSERT_TRUE(original->mMute.Get());
    original->mMute.Set(false);
    // The original is in the same file as the clone.
    reader.mIdsByObject[original] = 1;

    KZemAnimLayer* clone = KZemAnimLayer::CreateForClone(manager, "", original);
    reader.ApplyTemplate(*clone);
    EXPECT_FALSE(clone->mMute.Get());
}

TEST_F(Definitions, TemplatesOfEveryClassCanBeReadAndAreDestroyedByClear)
{
    const auto countObjects = [&] {
        int count = 0;
        for (kZemClassId id = manager->GetNextZemClass({}); id; id = manager->GetNextZemClass(id))
            count += id.GetInstanceRef();
        return count;
    };
    // Create a section with an empty template for each class.
    std::string text = "Definitions: {\nObjectType: \"Any\" {\n";
    for (kZemClassId id = manager->GetNextZemClass({}); id; id = manager->GetNextZemClass(id))
        text += std::string("PropertyTemplate: \"") + id.GetName() + "\" {\n}\n";

    const int before = countObjects();
    KZemReaderZem7Impl::KTypeNames names;
    LoadText(text + "}\n}", [&](KZem&) { reader.ReadDefinitions(names); });
    EXPECT_GT(countObjects(), before);
    reader.mTemplates.Clear();
    EXPECT_EQ(countObjects(), before);
}

}  // namespace
