#include "zemfilesdk/shading/ui/localization_manager.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/shading/ui/localization.h"

using namespace zemsdk_vq_infra;

namespace {

struct LogLocalizationManager : KZemLocalizationManager {
    explicit LogLocalizationManager(const TemporaryFolder& folder, const char* prefix = "ZEMLOG")
    {
        SetLocalizationRepositoryFolder(folder.Path().c_str());
        SetLocalizationBaseNamePrefix(prefix);
    }

    std::string GetCurrent() const
    {
        const KZemLocalization* current = GetCurrentLocalization();
        return current ? current->GetLocaleName().Buffer() : "";
    }
};

/// Returns an XLIFF file that contains `text` as the translation of "a".
std::string Translate(const std::string& text)
{
    return "<xliff><file source-language='eng'><trans-unit id='a'><target>" + text +
           "</target></trans-unit></file></xliff>";
}

}  // namespace

TEST(LocalizationManager, ListsLocalesOfFilesWithItsPrefix)
{
    const TemporaryFolder folder;
    // `LogLocalizationManager` is a localization manager with the prefix "ZEMLOG". It lists only "eng" and
    // "fra", and the two files of "fra" count as one locale. The extension has to be "xlf" in lower case, and
    // "ZEMLOG-ita.xlf" is a folder.
    for (const char* name : {"ZEMLOG-eng.xlf", "zemlog-fra.xlf", "ZEMLOG-jpn.XLF", "Other-deu.xlf",
                             "ZEMLOG-.xlf", "ZEMLOG.xlf", "ZEMLOG-FRA.xlf", "ZEMLOG-ita.xlf/x"}) {
        folder.Write(name, Translate(name));
    }
    LogLocalizationManager localizations(folder);
    ASSERT_EQ(localizations.GetKnownLocaleCount(), 2);
    EXPECT_STREQ(localizations.GetKnownLocale(0), "eng");
    EXPECT_EQ(localizations.GetKnownLocale(1).CompareNoCase("fra"), 0);
    EXPECT_STREQ(localizations.GetKnownLocale(-1), "");
    EXPECT_STREQ(localizations.GetKnownLocale(2), "");
    // English is the current locale by default.
    EXPECT_EQ(localizations.GetCurrent(), "eng");
    // This function also returns the names of files that don't exist.
    EXPECT_EQ(std::string(localizations.GetLocalizationFileName("deu")), folder / "ZEMLOG-deu.xlf");
}

TEST(LocalizationManager, GetLocalizationIgnoresCaseOfLocaleAndFileName)
{
    // `Translate` returns the content of a file with this translation of the text "a".
    const TemporaryFolder folder;
    folder.Write("zemlog-Fra.xlf", Translate("b"));
    folder.Write("ZEMLOG-deu.XLF", Translate("c"));
    const LogLocalizationManager localizations(folder);
    for (const char* locale : {"fra", "FRA", "deu"}) {
        const KZemLocalization* localization = localizations.GetLocalization(locale);
        ASSERT_NE(localization, nullptr) << locale;
        EXPECT_STREQ(localization->GetLocalizedMessage("a"), *locale == 'd' ? "c" : "b") << locale;
    }
    // A file with exactly the expected name is preferred. On Windows, it replaces the first file.
    folder.Write("zemlog-ita.xlf", Translate("similar"));
    folder.Write("ZEMLOG-ita.xlf", Translate("exact"));
    EXPECT_STREQ(LogLocalizationManager(folder).GetLocalization("ita")->GetLocalizedMessage("a"), "exact");
}

TEST(LocalizationManager, FailedSetCurrentLocalizationKeepsCurrentLocale)
{
    const TemporaryFolder folder;
    folder.Write("ZEMLOG-eng.xlf", Translate("b"));
    folder.Write("ZEMLOG-fra.xlf", "<xliff>");
    LogLocalizationManager localizations(folder);
    // The French file is damaged, there is no German one, and the other names are invalid.
    for (const char* locale : {"fra", "deu", "", static_cast<const char*>(nullptr)}) {
        EXPECT_FALSE(localizations.SetCurrentLocalization(locale));
        EXPECT_EQ(localizations.GetCurrent(), "eng");
    }
    // The locale of the damaged file is known nevertheless.
    EXPECT_EQ(localizations.GetKnownLocaleCount(), 2);

    // The next call loads files that were fixed or added.
    folder.Write("ZEMLOG-fra.xlf", Translate("b"));
    folder.Write("ZEMLOG-deu.xlf", Translate("b"));
    EXPECT_TRUE(localizations.SetCurrentLocalization("Fra"));
    EXPECT_EQ(localizations.GetCurrent(), "fra");
    EXPECT_TRUE(localizations.SetCurrentLocalization("deu"));
    EXPECT_EQ(localizations.GetKnownLocaleCount(), 3);

    // `ResetKnownLocales` makes English the current locale again.
    localizations.ResetKnownLocales();
    EXPECT_EQ(localizations.GetCurrent(), "eng");
}

TEST(LocalizationManager, DamagedFileIsReportedOnceAndReadAgainAfterChange)
{
    const TemporaryFolder folder;
    folder.Write("ZEMLOG-fra.xlf", "<xliff>");
    const LogLocalizationManager localizations(folder);
    // The file is damaged, so each call fails. Only the first call prints a message.
    testing::internal::CaptureStdout();
    for (int i = 0; i < 3; ++i) EXPECT_EQ(localizations.GetLocalization("fra"), nullptr);
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_EQ(output, "Error: Cannot read file " + folder / "ZEMLOG-fra.xlf" + "\n");

    // A fixed file is read immediately, even if its size and its time are the same as before. `damaged` has
    // spaces instead of the brackets of the last tag.
    std::string damaged = Translate("b");
    damaged.back() = ' ';
    damaged[damaged.rfind('<')] = ' ';
    const std::string name = folder.Write("ZEMLOG-fra.xlf", damaged);
    const auto time = std::filesystem::last_write_time(name);
    EXPECT_EQ(localizations.GetLocalization("fra"), nullptr);
    folder.Write("ZEMLOG-fra.xlf", Translate("b"));
    std::filesystem::last_write_time(name, time);
    EXPECT_NE(localizations.GetLocalization("fra"), nullptr);
}

TEST(LocalizationManager, ThreadsGetSameLocalization)
{
    const TemporaryFolder folder;
    folder.Write("ZEMLOG-fra.xlf", Translate("b"));
    const LogLocalizationManager localizations(folder);
    const KZemLocalization* found[8] = {};
    std::vector<std::thread> threads;
    for (const KZemLocalization*& result : found) {
        threads.emplace_back([&] { result = localizations.GetLocalization("fra"); });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_NE(found[0], nullptr);
    EXPECT_EQ(std::set<const KZemLocalization*>(std::begin(found), std::end(found)).size(), 1u);
}

using SdkManagerTexts = ManagerFixture;

TEST_F(SdkManagerTexts, LocalizeSearchesLocalizationManagersInOrder)
{
    // Each file translates the text "a". Only the localization manager `b` has a German file.
    const TemporaryFolder folder;
    folder.Write("A-fra.xlf", Translate("of A"));
    folder.Write("B-fra.xlf", Translate("of B"));
    folder.Write("B-deu.xlf", Translate("German"));
    LogLocalizationManager a(folder, "A");
    LogLocalizationManager b(folder, "B");
    manager->AddLocalization(&a);
    manager->AddLocalization(&b);
    // Without a translation, `Localize` returns its second argument or, if there is none, the first.
    EXPECT_STREQ(manager->Localize("a", "x"), "x");
    EXPECT_TRUE(manager->SetLocale("fra"));
    EXPECT_STREQ(manager->Localize("a", "x"), "of A");
    EXPECT_STREQ(manager->Localize("c"), "c");
    // `SetLocale` returns false, because `a` has no German texts. But the SDK manager uses the new locale
    // nevertheless, and no longer the French texts of `a`.
    EXPECT_FALSE(manager->SetLocale("deu"));
    EXPECT_EQ(a.GetCurrent(), "fra");
    EXPECT_STREQ(manager->Localize("a", "x"), "German");
    manager->RemoveLocalization(&b);
    EXPECT_STREQ(manager->Localize("a", "x"), "x");
}
