#include "zemfilesdk/shading/ui/ui_importer.h"

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/ui/description.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/xml.h"

using namespace zemsdk_vq_infra;

namespace {

class UIImporter : public ManagerFixture {
protected:
    KZemUIDefinition* Import(const std::string& content, KZemObject* container = nullptr,
                             const char* name = "Page.xml")
    {
        return importer->ImportUIDefinitionFromXML(folder.Write(name, content).c_str(), container);
    }

    bool IsValid(const char* content)
    {
        _xmlNode* root = XmlHelper::getBufferRootNode(content, 0, nullptr);
        const bool isValid = importer->ValidateUIDefinition(root);
        XmlHelper::freeXmlDoc(root);
        return isValid;
    }

    const TemporaryFolder folder;
    KZemUIImporter* importer = KZemUIImporter::Create(manager, "UIImporter");
};

}  // namespace

TEST_F(UIImporter, CreatesWidgetForEachXmlElement)
{
    KZemObject* container = KZemObject::Create(manager, "container");
    const KZemUIDefinition* page = Import(R"(<page><QMARUI>
        <pageinfo><Title>  Paint &amp; glass
        </Title></pageinfo>
        <FIELDS>text<!-- none -->
            <StackPanel id="Coat"><Color id="Tint" label=" Colour "/><boolean id="Tint" other=""/></StackPanel>
            <Boolean/>
        </FIELDS></QMARUI></page>)",
                                          container);
    ASSERT_NE(page, nullptr);
    // Each line contains the class, the name and the attributes of a widget. The name starts with that of the
    // parent, as in "Page::Coat::Tint". There is no widget class "boolean" in lower case, so this element
    // becomes a general widget.
    EXPECT_EQ(Describe(*page), Lines({
                                   "KZemUIDefinition Page Title=Paint & glass",
                                   " KZemUIWidgetStackPanel Page::Coat id=Coat",
                                   "  KZemUIWidgetColor Page::Coat::Tint id=Tint label= Colour ",
                                   "  KZemUIWidgetDefinition Page::Coat::Tint id=Tint other=",
                                   " KZemUIWidgetBoolean Page::",
                               }));
    EXPECT_TRUE(container->IsConnectedSrcObject(page));
}

TEST_F(UIImporter, GetTypeNameAndImportOfBaseClassCanBeCalled)
{
    // The importer has private functions with the same names, which must not hide those of the base class.
    EXPECT_EQ(importer->GetTypeName(), importer->GetClassId().GetZemFileSubTypeName());
    EXPECT_FALSE(importer->Import(nullptr));
}

TEST_F(UIImporter, InvalidFilesCreateNoObjects)
{
    KZemObject* container = KZemObject::Create(manager, "container");
    KZemObject* decal = KZemUIDefinition::Create(manager, "decal");
    const int count = CountLiving<KZemObject>();
    // Each file is empty or truncated, has no element "Fields", or has no element "qmarui" at the root or
    // directly below it.
    for (const char* content :
         {"", "<qmarui><Fields><Boolean/>", "<qmarui/>", "<qmarui><Title/></qmarui>",
          "<a><b><qmarui><Fields><Boolean/></Fields></qmarui></b></a>", "<other><Fields/></other>"}) {
        EXPECT_EQ(Import(content), nullptr) << content;
        EXPECT_EQ(Import(content, container), nullptr) << content;
        EXPECT_EQ(Import(content, decal, "DecalAppearanceUI.xml"), nullptr) << content;
    }
    EXPECT_EQ(importer->ImportUIDefinitionFromXML((folder / "none.xml").c_str(), container), nullptr);
    EXPECT_EQ(CountLiving<KZemObject>(), count);
    EXPECT_EQ(container->GetSrcObjectCount() + decal->GetSrcObjectCount(), 0);
}

TEST_F(UIImporter, WidgetsOfDecalFileAreAddedToExistingUIDefinition)
{
    // The name "DecalAppearanceUI.xml" is special: if the container is a `KZemUIDefinition`, it gets the
    // widgets of the file.
    const char* const content = "<qmarui><Fields><Boolean id='a'/></Fields></qmarui>";
    KZemUIDefinition* definition = KZemUIDefinition::Create(manager, "decal");
    KZemObject* other = KZemObject::Create(manager, "other");
    EXPECT_EQ(Import(content, definition, "DecalAppearanceUI.xml"), definition);
    EXPECT_EQ(Describe(*definition), Lines({"KZemUIDefinition decal", " KZemUIWidgetBoolean decal::a id=a"}));
    // If the container is another object or null, the importer creates a new definition.
    for (KZemObject* container : {other, static_cast<KZemObject*>(nullptr)}) {
        const KZemUIDefinition* created = Import(content, container, "DecalAppearanceUI.xml");
        ASSERT_NE(created, nullptr);
        EXPECT_STREQ(created->GetName(), "DecalAppearanceUI");
    }
    EXPECT_EQ(other->GetSrcObjectCount(), 1);
}

TEST_F(UIImporter, LongNamesAreTruncatedBetweenCharacters)
{
    std::string id;
    for (int i = 0; i < 1100; ++i) id += "é";
    // The name of the widget consists of the file name and the id, and is limited to 2047 bytes. "é" has two
    // bytes. With one of these file names, the limit is inside a character.
    for (const char* name : {"Page.xml", "Pages.xml"}) {
        const KZemUIDefinition* page =
            Import("<qmarui><Fields><Name id='" + id + "'/></Fields></qmarui>", nullptr, name);
        const std::string widget = page->GetSrcObject()->GetName();
        EXPECT_LE(widget.size(), 2047u);
        EXPECT_GE(widget.size(), 2046u);
        EXPECT_EQ(widget.substr(widget.size() - 2), "é");
    }
}

TEST_F(UIImporter, ValidateUIDefinitionRejectsUnknownWidgets)
{
    const struct {
        const char* content;
        bool isValid;
    } cases[] = {
        {"<qmarui/>", true},
        {"<qmarui><Fields/></qmarui>", true},
        {"<qmarui><Fields><Boolean/><Color><Angle><Date/></Angle></Color></Fields></qmarui>", true},
        // The names of widgets are case-sensitive.
        {"<qmarui><Fields><boolean/></Fields></qmarui>", false},
        // There is no widget "Dates".
        {"<qmarui><Fields><Color><Angle><Dates/></Angle></Color><Boolean/></Fields></qmarui>", false},
        // The element "qmarui" is missing.
        {"<other><Fields/></other>", false},
    };
    for (const auto& c : cases) EXPECT_EQ(IsValid(c.content), c.isValid) << c.content;
}

TEST_F(UIImporter, ClonedWidgetsKeepTheirClassAndAttributes)
{
    KZemObject* container = KZemObject::Create(manager, "container");
    const KZemUIDefinition* page = Import("<qmarui><Fields><Color id='a' label='b'/></Fields></qmarui>");
    const auto* color = KZemCheckedCast<KZemUIWidgetDefinition>(page->GetSrcObject());
    ASSERT_NE(color, nullptr);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemUIWidgetDefinition* clone = color->TypedClone(container, type);
        ASSERT_NE(clone, nullptr);
        EXPECT_STREQ(clone->GetRuntimeClassId().GetName(), "KZemUIWidgetColor");
        EXPECT_STREQ(clone->GetName(), "Page::a");
        EXPECT_STREQ(clone->GetAttribute("label"), "b");
        // Only a reference clone refers to the original.
        EXPECT_EQ(clone->GetReferenceTo() == color, type == KZemObject::eReferenceClone);
        EXPECT_TRUE(container->IsConnectedSrcObject(clone));
    }
    EXPECT_EQ(color->Clone(container, KZemObject::eNoClone), nullptr);
    EXPECT_STREQ(page->Clone(nullptr, KZemObject::eDeepClone)->GetName(), "Page");
}
