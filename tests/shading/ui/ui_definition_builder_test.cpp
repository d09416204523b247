#include "zemfilesdk/shading/ui/ui_definition_builder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/ui/description.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr char kPage[] = "<qmarui><Fields><Color id='Tint'/></Fields></qmarui>";

class UIDefinitionBuilder : public ManagerFixture {
protected:
    void SetFile(KZemObject* target, const std::string& file, const char* property = "UIDefinition")
    {
        KZemTypedProperty<KString>(KZemProperty::Create(target, property, DTString)).Set(file.c_str());
    }

    std::string Build(const KZemObject* target, const char* property = nullptr)
    {
        builder.Build(*target, property);
        return builder.GetUIDefinition().GetName();
    }

    /// Describes the created definition. Removes all digits, because the names of widgets contain a counter.
    Lines DescribeMade() const
    {
        Lines lines = Describe(builder.GetUIDefinition());
        for (std::string& line : lines) {
            line.erase(std::remove_if(line.begin(), line.end(), [](char c) { return c >= '0' && c <= '9'; }),
                       line.end());
        }
        return lines;
    }

    const TemporaryFolder folder;
    KZemObject* object = KZemObject::Create(manager, "object");
    KZemUIDefinitionBuilder builder;
};

}  // namespace

TEST_F(UIDefinitionBuilder, CreatesWidgetsForSupportedPropertyTypes)
{
    const KZemProperty diffuse = KZemProperty::Create(object, "Diffuse", DTCompound);
    KZemProperty::Create(diffuse, "Red", DTFloat);
    KZemProperty::Create(KZemProperty::Create(object, "On", DTBool), "Level", DTInteger);
    KZemProperty::Create(object, "Empty", DTCompound);
    KZemProperty side = KZemProperty::Create(object, "Side", DTEnum);
    for (const char* text : {"Front", "Back"}) side.AddEnumValue(text);
    KZemProperty::Create(object, "Hidden", manager->CreateZemDataType("FloatArray", eZemFloat));
    KZemProperty::Create(object, "Link", DTUri);
    KZemProperty::Create(object, "File", manager->CreateZemDataType("FilePath", eZemString));

    // Each line contains the class, the name and the attributes of a widget. It is indented below that of its
    // parent. There are no widgets for the data types of "Hidden" and "File".
    EXPECT_EQ(Build(object), "UIDefinitionBuilder");
    EXPECT_EQ(DescribeMade(), Lines({
                                  "KZemUIDefinition UIDefinitionBuilder",
                                  " KZemUIWidgetStackPanel UIWidget id=object label=object",
                                  "  KZemUIWidgetStackPanel UIWidget id=Diffuse label=Diffuse",
                                  "   KZemUIWidgetFloat UIWidget id=Diffuse|Red label=Red",
                                  "  KZemUIWidgetStackPanel UIWidget id=On label=On",
                                  "   KZemUIWidgetInteger UIWidget id=On|Level label=Level",
                                  "  KZemUIWidgetStackPanel UIWidget id=Empty label=Empty",
                                  "  KZemUIWidgetChooseList UIWidget id=Side label=Side",
                                  "   KZemUIWidgetChoice UIWidgetChoice id=Front label=Front",
                                  "   KZemUIWidgetChoice UIWidgetChoice id=Back label=Back",
                                  "  KZemUIWidgetString UIWidget id=Link label=Link",
                              }));

    // `Build` can also describe a single property. The result consists of the definition, a panel for
    // "Diffuse", and a widget for "Red". The previous definition is destroyed.
    builder.Build(diffuse);
    EXPECT_EQ(DescribeMade().size(), 3u);
    EXPECT_EQ(CountLiving<KZemUIDefinition>(), 1);
}

TEST_F(UIDefinitionBuilder, BuildFindsDescriptionOfOriginalForReferenceClone)
{
    // A description is either a file or a `KZemUIDefinition` that is connected to the object. `Build` returns
    // the name of the description that the builder has found.
    KZemObject* base = KZemObject::Create(manager, "base");
    auto* clone = static_cast<KZemObject*>(manager->CreateClassFrom(KZemObject::ClassId, "clone", base));
    KZemUIDefinition* own = KZemUIDefinition::Create(manager, "own");
    base->ConnectSrcObject(own->Clone(nullptr, KZemObject::eReferenceClone));
    EXPECT_EQ(Build(clone), "own");
    // A cloned description has no widgets, so the builder uses its original.
    EXPECT_EQ(&builder.GetUIDefinition(), own);

    // The original now also has a file, which is preferred to the connected description. The clone has a file
    // in the property "Other", which is ignored by default.
    SetFile(base, folder.Write("Base.xml", kPage));
    SetFile(clone, folder.Write("Other.xml", kPage), "Other");
    EXPECT_EQ(Build(clone), "Base");
    // The second argument is the name of the property that contains the file name.
    EXPECT_EQ(Build(clone, "Other"), "Other");
}

TEST_F(UIDefinitionBuilder, IgnoresMissingAndDamagedFiles)
{
    SetFile(object, folder / "gone.xml");
    // Without any description, the builder creates one from the properties.
    EXPECT_EQ(Build(object), "UIDefinitionBuilder");
    SetFile(object, folder.Write("broken.xml", "<qmarui>"));
    // The file is damaged, so the builder uses the description that is connected to the object.
    KZemUIDefinition::Create(object, "own");
    EXPECT_EQ(Build(object), "own");
}

TEST_F(UIDefinitionBuilder, DecalGetsWidgetsForItsImageAndWidgetsFromFile)
{
    // The name of this file marks the object as a decal. Without an image, the description of the decal
    // contains only the widget from the file.
    KZemProperty diffuse = KZemProperty::Create(object, "decApp_diffuse", DTReference);
    SetFile(object, folder.Write("DecalAppearanceUI.xml", kPage));
    EXPECT_EQ(Build(object), "DecalAppearanceUI");
    EXPECT_EQ(DescribeMade().size(), 2u);

    // Adds an image. Two of its properties get widgets, which come before the one from the file.
    KZemObject* bitmap = KZemObject::Create(manager, "bitmap");
    const KZemProperty group = KZemProperty::Create(bitmap, "group", DTCompound);
    KZemProperty::Create(group, "unifiedbitmap_Bitmap", DTString);
    KZemProperty::Create(group, "other", DTString);
    KZemProperty::Create(bitmap, "unifiedbitmap_RGBAmount", DTFloat);
    diffuse.ConnectSrcObject(bitmap);
    Build(object);
    EXPECT_EQ(DescribeMade(),
              Lines({
                  "KZemUIDefinition DecalAppearanceUI",
                  " KZemUIWidgetString UIWidget id=group|unifiedbitmap_Bitmap label=unifiedbitmap_Bitmap",
                  " KZemUIWidgetFloat UIWidget id=unifiedbitmap_RGBAmount label=unifiedbitmap_RGBAmount",
                  " KZemUIWidgetColor DecalAppearanceUI::Tint id=Tint",
              }));
}

TEST_F(UIDefinitionBuilder, HostCanChooseWidgetForProperty)
{
    // The host chooses the widget for properties of type `DTBlob`. For other properties, it returns null to
    // get the default widget.
    class KHostBuilder : public KZemUIDefinitionBuilder {
        KZemUIWidgetDefinition* SpecificCreateWidgetDefinition(KZemProperty property) override
        {
            const bool isMine = property.GetPropertyDataType() == DTBlob;
            return isMine
                       ? KZemUIWidgetDefinition::Create(property.GetZemObject()->GetZemSdkManager(), "mine")
                       : nullptr;
        }
    } host;
    host.Build(KZemProperty::Create(object, "data", DTBlob));
    EXPECT_EQ(Describe(host.GetUIDefinition()), Lines({"KZemUIDefinition UIDefinitionBuilder",
                                                       " KZemUIWidgetDefinition mine id=data label=data"}));
}

TEST_F(UIDefinitionBuilder, IgnoresPropertiesThatAreNestedTooDeeply)
{
    KZemProperty property = object->GetRootProperty();
    for (int i = 0; i < 5000; ++i) property = KZemProperty::Create(property, "p", DTCompound);
    Build(object);
    // The limit is 256 levels.
    EXPECT_EQ(CountLiving<KZemUIWidgetDefinition>(), 256);
}

TEST_F(UIDefinitionBuilder, SdkManagerMayBeDestroyedBeforeBuilder)
{
    // The SDK manager also destroys the description that the builder has created. The destructor of the
    // builder must not destroy it again.
    Build(object);
    std::exchange(manager, nullptr)->Destroy();
}
