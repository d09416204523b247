#include "zemfilesdk/shading/ui/localization_builder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/ui/description.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/localization_manager.h"
#include "zemfilesdk/shading/ui/ui_text_key.h"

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

    /// "id=source>target" for each text collected.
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

}  // namespace

TEST_F(LocalizationBuilder, CollectsWhatTheWidgetsShow)
{
    const KZemObject* const widgets[] = {
        MakeWidget({{"id", "Gloss"}, {"label", "Glossiness"}, {"tooltip", "Surface gloss"}, {"other", "x"}}),
        MakeWidget({{"id", "a"}, {"labelid", "Shared"}, {"caption", "A"}, {"keyword", "one:two"}}),
        MakeWidget({{"id", "b"}, {"labelid", ""}, {"label", "B"}}),
        MakeWidget({{"label", "C"}, {"rightlabel", "D"}}),
    };
    for (const KZemObject* widget : widgets) builder.buildLocalization(*widget);
    EXPECT_EQ(List(), Lines({"C=C>C", "D=D>D", "Gloss=Glossiness>Glossiness",
                             "Gloss:tooltip=Surface gloss>Surface gloss", "Shared:caption=A>A",
                             "Shared:keyword=two>two", "b=B>B"}));
}

TEST_F(LocalizationBuilder, CollectsTheNamesAndTextsOfOtherObjects)
{
    KZemObject* wood = KZemObject::Create(manager, "Wood");
    KZemObject* named = KZemObject::Create(wood, "Oak");
    KZemObject* hidden = KZemObject::Create(wood, "internal");
    SetTexts(named, {{"LocalizedUID", "MAT_OAK"}, {"description", "Hard"}});
    hidden->SetObjectFlags(0x10000000u);
    zemStringList keywords;
    for (const char* word : {"tree", "", "Wood"}) keywords.Add(word);
    Set(hidden, "keyword", DTStringList, keywords);
    texts->AddLocalizedMessage("", "Wood", "Bois");
    builder.buildLocalization(*wood);
    EXPECT_EQ(List(), Lines({"Hard=Hard>Hard", "Oak=Oak>MAT_OAK", "Wood=Wood>Bois", "tree=tree>tree"}));
}

TEST_F(LocalizationBuilder, FollowsWhatObjectsDependOn)
{
    KZemObject* original = KZemObject::Create(manager, "original");
    auto* clone = static_cast<KZemObject*>(manager->CreateClassFrom(KZemObject::ClassId, "clone", original));
    KZemObject* inner = KZemDocument::Create(clone, "document");
    KZemObject* shared = KZemObject::Create(inner, "shared");
    KZemObject::Create(inner, "member")->ConnectSrcObject(clone);
    KZemObject::Create(manager, "stranger")->ConnectSrcObject(shared);
    builder.buildLocalization(*clone);
    EXPECT_EQ(List(), Lines({"clone=clone>clone", "document=document>document", "member=member>member",
                             "original=original>original"}));
    // Asked for itself, a document brings all that it has.
    builder.buildLocalization(*inner);
    EXPECT_EQ(texts->GetLocalizedCount(), 5);
}

TEST_F(LocalizationBuilder, ATranslatorsFileReachesTheLabels)
{
    const TemporaryFolder folder;
    KZemObject* library = KZemDocument::Create(manager, "Library");
    KZemObject* page = KZemUIDefinition::Create(library, "Page");
    const std::map<std::string, std::string> attributes[] = {
        {{"id", "a<b"}, {"label", "<b>&amp;</b> \"quoted\""}, {"tooltip", "tip & top"}},
        {{"label", "été 漢字"}, {"tooltip", "two\nlines"}},
    };
    for (const auto& texts : attributes) page->ConnectSrcObject(MakeWidget(texts));
    ASSERT_TRUE(builder.buildLocalization(*library));
    const std::string file = folder / "Wood-fra.xlf";
    ASSERT_TRUE(builder.writeLocalization(file.c_str()));
    ASSERT_EQ(
        std::system(("/usr/bin/python3 '" TRANSLATOR "' '" + file + "' >'" + folder / "said" + "'").c_str()),
        0);
    EXPECT_EQ(folder.Read("said"), "5\n");

    KZemLocalizationManager translations;
    translations.SetLocalizationRepositoryFolder(folder.Path().c_str());
    translations.SetLocalizationBaseNamePrefix("Wood");
    manager->AddLocalization(&translations);
    ASSERT_TRUE(manager->SetLocale("fra"));
    EXPECT_STREQ(manager->Localize("Library"), "<é Library>");
    for (int i = 0; i < 2; ++i) {
        const KZemObject* widget = page->GetSrcObject(i);
        for (const char* name : {"label", "tooltip"}) {
            const std::string& text = attributes[i].at(name);
            // That program makes a blank of each line break.
            std::string shown = "<é " + text + ">";
            std::replace(shown.begin(), shown.end(), '\n', ' ');
            EXPECT_EQ(
                std::string(widget->Localize(KZemGetUITextKey(*widget, name, text.c_str()), text.c_str())),
                shown);
        }
    }
}
