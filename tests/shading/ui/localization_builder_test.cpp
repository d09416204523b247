#include "zemfilesdk/shading/ui/localization_builder.h"

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/ui/description.h"
#include "tests/shading/ui/recording_host.h"
#include "tests/system/program.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/localization_manager.h"
#include "zemfilesdk/shading/ui/ui_definition_builder.h"
#include "zemfilesdk/shading/ui/xliff.h"

using namespace zemsdk_vq_infra;

namespace {

class LocalizationBuilder : public ManagerFixture {
protected:
    template <class T>
    static void Set(KZemObject* object, const char* name, const KZemDataType& type, const T& value)
    {
        KZemTypedProperty<T>(KZemProperty::Create(object, name, type)).Set(value);
    }

    static void SetTexts(KZemObject* object, const std::map<std::string, std::string>& texts)
    {
        for (const auto& [name, text] : texts) Set<KString>(object, name.c_str(), DTString, text.c_str());
    }

    KZemObject* MakeWidget(const std::map<std::string, std::string>& attributes)
    {
        KZemObject* widget = KZemUIWidgetDefinition::Create(manager, "widget");
        SetTexts(widget, attributes);
        return widget;
    }

    /// Returns "id=source>target" for each collected text.
    Lines List() const
    {
        Lines lines;
        KString id, source, target;
        for (int i = 0; texts->GetLocalizedMessageByIndex(i, &id, &source, &target); ++i) {
            lines.push_back(std::string(id) + "=" + source.Buffer() + ">" + target.Buffer());
        }
        return lines;
    }

    KZemLocalization* texts = KZemLocalization::Create("fra");
    KZemLocalizationBuilder builder{*manager, texts};
};

/// Returns the labels, captions and tool tips of all descendants of the node.
Lines ListTexts(const KZemUINode& node)
{
    Lines texts;
    for (int i = 0; i < node.GetChildren().GetCount(); ++i) {
        const KZemUINode& child = *node.GetChildren()[i];
        const KZemUIView& view = *child.GetView();
        for (const KString& text : {view.GetLabel(), view.GetCaption(), view.GetToolTip(), view.GetMinLabel(),
                                    view.GetMaxLabel()}) {
            if (!text.IsEmpty()) texts.emplace_back(text.Buffer());
        }
        const Lines below = ListTexts(child);
        texts.insert(texts.end(), below.begin(), below.end());
    }
    return texts;
}

}  // namespace

TEST_F(LocalizationBuilder, CollectsTextsOfWidgets)
{
    const KZemObject* const widgets[] = {
        MakeWidget({{"id", "Gloss"}, {"label", "Glossiness"}, {"tooltip", "Surface gloss"}, {"other", "x"}}),
        MakeWidget({{"id", "a"}, {"labelid", "Shared"}, {"caption", "A"}, {"keyword", "one:two"}}),
        MakeWidget({{"id", "b"}, {"labelid", ""}, {"label", "B"}}),
        MakeWidget({{"label", "C"}, {"rightlabel", "D"}}),
    };
    for (const KZemObject* widget : widgets) builder.buildLocalization(*widget);
    // "id=source>target" for each text. The id is the "labelid" of the widget or, without one, its "id". For
    // texts other than the label, it also contains the attribute, as in "Gloss:tooltip". If the widget has no
    // id, the text itself is the id. Both keywords, "one" and "two", have the same id, so only the last is
    // kept.
    EXPECT_EQ(List(), Lines({"C=C>C", "D=D>D", "Gloss=Glossiness>Glossiness",
                             "Gloss:tooltip=Surface gloss>Surface gloss", "Shared:caption=A>A",
                             "Shared:keyword=two>two", "b=B>B"}));
}

TEST_F(LocalizationBuilder, CollectsNamesDescriptionsAndKeywordsOfObjects)
{
    KZemObject* wood = KZemObject::Create(manager, "Wood");
    KZemObject* named = KZemObject::Create(wood, "Oak");
    KZemObject* hidden = KZemObject::Create(wood, "internal");
    // "LocalizedUID" is the translation of the object's name.
    SetTexts(named, {{"LocalizedUID", "MAT_OAK"}, {"description", "Hard"}});
    // This flag means that the name of the object isn't shown to users.
    hidden->SetObjectFlags(0x10000000u);
    zemStringList keywords;
    for (const char* word : {"tree", "", "Wood"}) keywords.Add(word);
    Set(hidden, "keyword", DTStringList, keywords);
    // The existing translation of "Wood" must be kept.
    texts->AddLocalizedMessage("", "Wood", "Bois");
    builder.buildLocalization(*wood);
    // "id=source>target" for each text.
    EXPECT_EQ(List(), Lines({"Hard=Hard>Hard", "Oak=Oak>MAT_OAK", "Wood=Wood>Bois", "tree=tree>tree"}));
}

TEST_F(LocalizationBuilder, CollectsTextsOfConnectedObjectsAndOriginalOfClone)
{
    // The clone contains a document, whose member refers to the clone again.
    KZemObject* original = KZemObject::Create(manager, "original");
    auto* clone = static_cast<KZemObject*>(manager->CreateClassFrom(KZemObject::ClassId, "clone", original));
    KZemObject* inner = KZemDocument::Create(clone, "document");
    KZemObject* shared = KZemObject::Create(inner, "shared");
    KZemObject::Create(inner, "member")->ConnectSrcObject(clone);
    KZemObject::Create(manager, "stranger")->ConnectSrcObject(shared);
    // Also visits the original of the clone, the document and its member, but not "stranger".
    builder.buildLocalization(*clone);
    // "id=source>target" for each text.
    EXPECT_EQ(List(), Lines({"clone=clone>clone", "document=document>document", "member=member>member",
                             "original=original>original"}));
    // The builder skipped "shared", because another object uses it too. Calling `buildLocalization` for the
    // document itself collects "shared" too.
    builder.buildLocalization(*inner);
    EXPECT_EQ(texts->GetLocalizedCount(), 5);
}

TEST_F(LocalizationBuilder, SkipsTextsWithIdsThatXmlDoesNotAllow)
{
    const TemporaryFolder folder;
    KZemObject* wood = KZemObject::Create(manager, "Wood");
    // "\xEA" alone isn't valid UTF-8, and XML doesn't allow the control characters "\x01" and "\x02".
    KZemObject::Create(wood, "Ch\xEAne");
    SetTexts(KZemObject::Create(wood, "Oak\x01"), {{"LocalizedUID", "MAT_OAK"}, {"description", "\x02"}});
    wood->ConnectSrcObject(MakeWidget({{"id", "\xEA"}, {"label", "Gloss"}}));
    // This label isn't valid UTF-8 either. But the text is collected, because its id is valid.
    wood->ConnectSrcObject(MakeWidget({{"id", "Shine"}, {"label", "Sh\xEAne"}}));
    builder.buildLocalization(*wood);
    EXPECT_EQ(List(), Lines({"Shine=Sh\xEAne>Sh\xEAne", "Wood=Wood>Wood"}));
    EXPECT_TRUE(builder.writeLocalization((folder / "a.xlf").c_str()));
}

TEST_F(LocalizationBuilder, UserInterfaceShowsTranslationsOfAllCollectedTexts)
{
    // Creates an object in a library, and a file that describes its user interface.
    const TemporaryFolder folder;
    KZemLibrary* library = KZemLibrary::Create(manager, "Library");
    library->LocalizationBaseNamePrefix((folder / "Wood").c_str());
    KZemObject* wood = KZemObject::Create(library, "Oak & <ash>");
    const std::string page = folder.Write("Page.xml", R"(<qmarui><Fields>
        <StackPanel id="Coat" label="été 漢字 😀">
          <Float id="a&lt;b" label="&lt;b&gt;&amp;amp;&lt;/b&gt; &quot;quoted&quot;" tooltip="tip &amp; top"
                 minlabel="dull" maxlabel="shiny"/>
          <Color id="c" labelid="Shared" label="Tint" caption="two&#10;lines" tooltip="&#9;a  tab and a blank "/>
        </StackPanel>
        <Label label="free &#13;&#10;text" tooltip="of no id" caption="été"/>
        </Fields></qmarui>)");
    SetTexts(wood, {{"UIDefinition", page}});
    // Collects the texts of the library and the user interface, and writes them to a file for translators.
    KZemUIDefinitionBuilder descriptions;
    descriptions.Build(*wood);
    builder.buildLocalization(*library);
    builder.buildLocalization(descriptions.GetUIDefinition());
    const std::string file = folder / "Wood-fra.xlf";
    ASSERT_TRUE(builder.writeLocalization(file.c_str()));
    // The program translates each text as "<é text>".
    ASSERT_EQ(RunPython(TRANSLATOR, {file}).exitCode, 0);

    // Builds the user interface. It shows the original texts, because no locale is set yet.
    RecordingNode root;
    KZemUIBuilder interfaces;
    KZemUIInstance* interface = interfaces.Build(descriptions.GetUIDefinition(), *wood, root);
    Lines expected = ListTexts(root);
    EXPECT_EQ(expected.size(), 11u);
    for (std::string& text : expected) text = "<é " + text + ">";
    // Registers the translations of the library with the SDK manager.
    library->GetLocalizationManager();
    ASSERT_TRUE(manager->SetLocale("fra"));
    // The same user interface now shows the translations.
    EXPECT_EQ(ListTexts(root), expected);
    interfaces.Destroy(interface);
    EXPECT_STREQ(library->Localize(wood->GetName()), "<é Oak & <ash>>");
}

TEST_F(LocalizationBuilder, FileSavedWithoutLocaleCanBeLoadedAsFrench)
{
    // Without a `KZemLocalization`, the builder doesn't know the locale. So the file doesn't specify the
    // language of the translations.
    const TemporaryFolder folder;
    KZemLocalizationBuilder nameless(*manager);
    nameless.buildLocalization(*KZemObject::Create(manager, "Oak"));
    const std::string file = folder / "Wood-fra.xlf";
    ASSERT_TRUE(nameless.writeLocalization(file.c_str()));
    const std::unique_ptr<KZemLocalization> read(LoadXLIFF("fra", file.c_str()));
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->HasLocalizedMessage("Oak"));
}
