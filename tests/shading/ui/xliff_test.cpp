#include "zemfilesdk/shading/ui/xliff.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "tests/temporary_folder.h"
#include "zemfilesdk/shading/ui/localization.h"

using namespace zemsdk_vq_infra;

namespace {

using Lines = std::vector<std::string>;

/// Returns "id=source>target" for each text.
Lines List(const KZemLocalization& localization)
{
    Lines lines;
    KString id, source, target;
    for (int i = 0; localization.GetLocalizedMessageByIndex(i, &id, &source, &target); ++i) {
        lines.push_back(std::string(id) + "=" + source.Buffer() + ">" + target.Buffer());
    }
    return lines;
}

std::unique_ptr<KZemLocalization> Make(const char* locale)
{
    return std::unique_ptr<KZemLocalization>(KZemLocalization::Create(locale));
}

}  // namespace

TEST(Localization, AddLocalizedMessageReplacesTextWithSameId)
{
    const struct {
        const char *id, *source, *target;
    } texts[] = {
        {"b", "Old", "Ancien"}, {nullptr, "Open", "Ouvrir"}, {"", "", "nothing"}, {"a", "x", nullptr},
        {"B", "", ""},          {"b", "New", "Neuf"},
    };
    const auto localization = Make("fra");
    for (const auto& t : texts) localization->AddLocalizedMessage(t.id, t.source, t.target);

    // "id=source>target" for each text. The second text with the id "b" has replaced the first. If there is
    // no id, the source is the id. Texts with neither, or without a target, are ignored.
    EXPECT_EQ(List(*localization), Lines({"B=>", "Open=Open>Ouvrir", "b=New>Neuf"}));
    EXPECT_EQ(localization->GetLocalizedCount(), 3);
    EXPECT_FALSE(localization->GetLocalizedMessageByIndex(-1, nullptr, nullptr, nullptr));
    EXPECT_TRUE(localization->GetLocalizedMessageByIndex(2, nullptr, nullptr, nullptr));
    // Without a translation, `GetLocalizedMessage` returns its second argument or, if there is none, the id.
    EXPECT_STREQ(localization->GetLocalizedMessage("b", "x"), "Neuf");
    EXPECT_STREQ(localization->GetLocalizedMessage("", "x"), "x");
    EXPECT_STREQ(localization->GetLocalizedMessage("k"), "k");
    EXPECT_FALSE(localization->HasLocalizedMessage(nullptr));
}

TEST(Xliff, LoadReadsOnlyTextsOfRequestedLocale)
{
    // Loads each file for the locale "fra". `texts` contains "id=source>target" for each expected text.
    const struct {
        const char* content;
        Lines texts;
    } cases[] = {
        {"<file source-language='ENG'><body><trans-unit id='k'><source>a</source><target>b</target>"
         "</trans-unit></body></file>",
         {"k=a>b"}},
        // Only the second "file" element is French. Its text has no id, so the source is the id.
        {"<file source-language='eng' target-language='deu'><trans-unit "
         "id='k'><target>b</target></trans-unit>"
         "</file><file source-language='eng' target-language='Fra'><group><Trans-Unit><source>a</source>"
         "<target>c</target></Trans-Unit></group></file>",
         {"a=a>c"}},
        // The source language must be English.
        {"<file source-language='fra'><trans-unit id='k'><target>b</target></trans-unit></file>"
         "<file><trans-unit id='k'><target>b</target></trans-unit></file>",
         {}},
        // Ignores sources that aren't English, and targets that aren't French. A text without an id is
        // ignored if it has no English source.
        {"<file source-language='eng'><trans-unit id='k'><source xml:lang='deu'>a</source>"
         "<target xml:lang='fra'>b</target><target xml:lang='deu'>c</target></trans-unit>"
         "<trans-unit><source xml:lang='deu'>a</source><target>b</target></trans-unit>"
         "<trans-unit><target>b</target></trans-unit></file>",
         {"k=>b"}},
        // Other programs can write namespaces, entities and CDATA sections.
        {"<!DOCTYPE xliff><x:file xmlns:x='u' source-language='eng'><?target x?><x:trans-unit id='k'>"
         "<x:source>a &amp; b</x:source><x:target>c <![CDATA[& <d>]]></x:target></x:trans-unit></x:file>",
         {"k=a & b>c & <d>"}},
        // Ignores empty targets, and targets that start with markup.
        {"<file source-language='eng'><trans-unit id='k'><source>a</source><target/></trans-unit>"
         "<trans-unit id='l'><source>a</source><target><g>b</g></target></trans-unit></file>",
         {}},
    };
    const TemporaryFolder folder;
    for (const auto& c : cases) {
        std::string content = c.content;
        // Adds the root element, which must come after the document type.
        const bool hasType = content.rfind("<!DOCTYPE xliff>", 0) == 0;
        content = hasType ? "<!DOCTYPE xliff><xliff>" + content.substr(16) : "<xliff>" + content;
        const std::string file = folder.Write("a.xlf", content + "</xliff>");
        const std::unique_ptr<KZemLocalization> loaded(LoadXLIFF("fra", file.c_str()));
        ASSERT_NE(loaded, nullptr) << c.content;
        EXPECT_EQ(List(*loaded), c.texts) << c.content;
    }
}

TEST(Xliff, SavedTextsAreLoadedUnchanged)
{
    // Saves each combination of two of these strings as a source and its translation.
    const TemporaryFolder folder;
    const std::string file = folder / "a.xlf";
    const auto saved = Make("fra");
    const char* const texts[] = {"<b>&amp;</b> \"'", "two\nlines\r\n\tand a tab", " ", "été 漢字 😀", "plain"};
    for (const char* id : texts) {
        for (const char* target : texts) {
            saved->AddLocalizedMessage((std::string(id) + target).c_str(), id, target);
        }
    }
    ASSERT_TRUE(SaveXLIFF(saved.get(), file.c_str()));
    // Loading keeps existing texts, and ignores the case of the locale.
    const auto loaded = Make("FRA");
    loaded->AddLocalizedMessage("zz", "other", "one");
    ASSERT_TRUE(LoadXLIFF(loaded.get(), file.c_str()));
    Lines expected = List(*saved);
    expected.push_back("zz=other>one");
    Lines found = List(*loaded);
    std::sort(expected.begin(), expected.end());
    std::sort(found.begin(), found.end());
    EXPECT_EQ(found, expected);
}

TEST(Xliff, SavedFileHasStandardXliffStructure)
{
    const TemporaryFolder folder;
    const auto localization = Make("fra");
    localization->AddLocalizedMessage("k", "", "");
    localization->AddLocalizedMessage("", "a", "b");
    ASSERT_TRUE(SaveXLIFF(localization.get(), (folder / "a.xlf").c_str()));
    EXPECT_EQ(folder.Read("a.xlf"), R"(<?xml version="1.0" encoding="utf-8"?>
<xliff version="1.2" xmlns="urn:oasis:names:tc:xliff:document:1.2">
  <file source-language="eng" target-language="fra" datatype="ZEM">
    <body>
      <trans-unit id="a">
        <source>a</source>
        <target>b</target>
      </trans-unit>
      <trans-unit id="k">
        <target/>
      </trans-unit>
    </body>
  </file>
</xliff>
)");
}

TEST(Xliff, FailedLoadAndSaveChangeNothing)
{
    const TemporaryFolder folder;
    const std::string broken = folder.Write(
        "a.xlf", "<xliff><file source-language='eng'><trans-unit id='k'><target>b</target></trans-unit>");
    const auto localization = Make("fra");
    for (const std::string& file : {broken, folder / "none.xlf", folder.Path(), std::string()}) {
        EXPECT_FALSE(LoadXLIFF(localization.get(), file.c_str())) << file;
        EXPECT_EQ(LoadXLIFF("fra", file.c_str()), nullptr) << file;
    }
    EXPECT_FALSE(LoadXLIFF(static_cast<KZemLocalization*>(nullptr), broken.c_str()));
    EXPECT_EQ(localization->GetLocalizedCount(), 0);

    EXPECT_FALSE(SaveXLIFF(nullptr, broken.c_str()));
    EXPECT_FALSE(SaveXLIFF(localization.get(), ""));
    EXPECT_FALSE(SaveXLIFF(localization.get(), nullptr));
    EXPECT_FALSE(SaveXLIFF(localization.get(), (folder / "none/a.xlf").c_str()));
    // XML doesn't allow this character.
    localization->AddLocalizedMessage("\x01", "", "");
    EXPECT_FALSE(SaveXLIFF(localization.get(), broken.c_str()));
    // The existing file hasn't changed.
    EXPECT_EQ(folder.Read("a.xlf").substr(0, 13), "<xliff><file ");
}
