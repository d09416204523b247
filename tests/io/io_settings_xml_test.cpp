#include "tests/own_registry.h"
#include "tests/system/disk_limit.h"
#include "tests/system/environment.h"
#include "tests/system/program.h"
#include "zemfilesdk/base/registry.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/platform/machine.h"

using namespace zemsdk_vq_infra;
using testing::HasSubstr;
using testing::Not;

namespace {

class IOSettingsXml : public testing::Test {
protected:
    IOSettingsXml()
    {
        const int cups = 2;
        const double minutes = 0.1234567, least = -2.7, most = 3.9;
        settings->AddProperty(tea, "Milk", DTBool, "", nullptr, eZemNone, false);
        settings->AddPropertyMinMax(tea, "Cups", DTInteger, "", &cups, &least, &most, eZemInteger);
        settings->AddPropertyMinMax(tea, "Minutes", DTDouble, "", &minutes, &least, nullptr, eZemDouble);
        sort = settings->AddProperty(tea, "Sort", DTEnum, "", nullptr, eZemNone);
        for (const char* item : {"Green", "Black"}) sort.AddEnumValue(item);
        settings->SetEnumProp("Tea|Sort", 1);
        AddText("Note", "hot");
    }
    ~IOSettingsXml() override { manager->Destroy(); }

    KZemProperty AddText(const char* name, const KString& text)
    {
        return settings->AddProperty(tea, name, DTString, "Text", &text, eZemString);
    }

    std::string GetText(const std::string& name) const
    {
        return settings->GetStringProp(("Tea|" + name).c_str(), "none").Buffer();
    }

    bool ReadElements(const std::string& elements)
    {
        return settings->ReadXMLFile(folder.Write("given.xml", "<Tea>" + elements + "</Tea>").c_str());
    }

    const OwnRegistry ownRegistry;
    TemporaryFolder folder;
    const std::string file = folder / "a%20b.xml";
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemIOSettings* settings = KZemIOSettings::Create(manager, "IOSRoot");
    KZemProperty tea = settings->AddPropertyGroup("Tea", DTString, "All teas");
    KZemProperty sort;
};

}  // namespace

TEST_F(IOSettingsXml, WriteXmlPropToFileSavesTypesValuesLimitsFlagsAndLabels)
{
    // The fixture has created the group "Tea" with the options "Milk", "Cups", "Minutes", "Sort" and "Note".
    // Each option becomes an XML element with these attributes: "dt" is the type, "v" the value, and "lbENU"
    // the English label. "UIH", "UID" and so on are flags for user interfaces.
    const KString secret = "secret";
    // The last argument means that this option isn't saved, so the file doesn't contain "Password".
    settings->AddProperty(tea, "Password", DTString, "", &secret, eZemString, true, false);
    // This option is nested in "Sort". Options of the type "Units" have no value.
    settings->AddProperty(sort, "Unit", DTUnits, "", nullptr, eZemNone);
    settings->SetFlag("Tea|Milk", ZemPropertyFlags::eFlagUIBG, true);
    ASSERT_TRUE(settings->WriteXmlPropToFile(file.c_str(), "Tea"));
    // The file is really called "a%20b.xml": the "%20" isn't decoded.
    // "Cups" is an integer, so its limits of -2.7 and 3.9 are truncated.
    EXPECT_EQ(folder.Read("a%20b.xml"), R"(<?xml version="1.0" encoding="utf-8"?>
<Tea UIH="0" UID="0" UIG="1" UIX="0" UIP="0" lbENU="All teas">
  <Milk UIH="1" UID="0" UIG="0" UIBG="1" UIX="0" lbENU="Milk" dt="Bool" v="0"/>
  <Cups UIH="0" UID="0" UIG="0" lbENU="Cups" dt="Integer" v="2" min="-2" max="3"/>
  <Minutes UIH="0" UID="0" UIG="0" lbENU="Minutes" dt="Number" v="0.1234567" min="-2.7"/>
  <Sort UIH="0" UID="0" UIG="0" lbENU="Sort" dt="Enum" enumSelected="Black" v="1" )"
                                        R"(enumItem_0="Green" enumItem_1="Black">
    <Unit UIH="0" UID="0" UIG="0" lbENU="Unit" dt="Units"/>
  </Sort>
  <Note UIH="0" UID="0" UIG="0" lbENU="Text" dt="KString" v="hot"/>
</Tea>
)");
}

TEST_F(IOSettingsXml, ReadXMLFileRestoresOptionsSavedByPreviousManager)
{
    const char* const animation = "Import|IncludeGrp|Animation";
    const char* const password = "Import|AdvOptGrp|FileFormat|Zem|Password";
    // Change the value, a flag and the label of an option, and save all options.
    KZemIOSettings& before = KZemIOSettings::IOSettingsRef();
    before.SetBoolProp(animation, false);
    before.SetFlag(animation, ZemPropertyFlags::eFlagUID, true);
    before.SetLanguageLabel(before.GetProperty(animation), "Motion");
    before.SetStringProp(password, "secret");
    ASSERT_TRUE(before.WriteXMLFile((folder / "before.xml").c_str()));
    // Passwords aren't saved.
    EXPECT_THAT(folder.Read("before.xml"), Not(HasSubstr("secret")));

    manager->Destroy();
    manager = KZemSdkManager::Create();
    KZemIOSettings& after = KZemIOSettings::IOSettingsRef();
    // The new manager starts with the default value, which is true.
    ASSERT_TRUE(after.GetBoolProp(animation, false));
    ASSERT_TRUE(after.ReadXMLFile((folder / "before.xml").c_str()));
    EXPECT_FALSE(after.GetBoolProp(animation, true));
    EXPECT_STREQ(after.GetLanguageLabel(after.GetProperty(animation)), "Motion");
    // Only `GetLanguageLabel` returns the label from the file. `KZemProperty::GetLabel` still returns the
    // default.
    EXPECT_STRNE(after.GetProperty(animation).GetLabel(), "Motion");
    // All saved options are the same as before, so saving them again creates the same file.
    ASSERT_TRUE(after.WriteXMLFile((folder / "after.xml").c_str()));
    EXPECT_EQ(folder.Read("after.xml"), folder.Read("before.xml"));
}

TEST_F(IOSettingsXml, SavingTruncatesTimesToWholeFrames)
{
    settings->AddProperty(tea, "At", DTTime, "", nullptr, eZemNone);
    // A second has 46186158000 ticks and 30 frames. Each case: the time that is saved, and the time that is
    // read from the file, both in ticks.
    const int64_t frame = 46186158000 / 30;
    const int64_t cases[][2] = {
        {100 * frame, 100 * frame}, {-7 * frame, -7 * frame}, {5 * frame + 9, 5 * frame}};
    for (const auto& [saved, read] : cases) {
        settings->SetKTimeProp("Tea|At", KTime(saved));
        ASSERT_TRUE(settings->WriteXMLFile(file.c_str()));
        settings->SetKTimeProp("Tea|At", KTime(1));
        ASSERT_TRUE(settings->ReadXMLFile(file.c_str()));
        EXPECT_EQ(settings->GetKTimeProp("Tea|At", KTime(1)).Get(), read);
    }
}

TEST_F(IOSettingsXml, ReadXMLFileRestoresNumbersAndColorsExactly)
{
    // Each case: the type of an option, and the numbers that its value consists of.
    const struct {
        const KZemDataType& type;
        std::vector<double> numbers;
    } cases[] = {
        {DTDouble, {29.97002997}},     {DTReal, {1234567.5}},     {DTFloat, {0.1f}},
        {DTDouble2, {-1e-9, 1e20}},    {DTColor3, {1, 0.5, 0.1}}, {DTColor4, {1, 0.5, 0.25, 0.7}},
        {DTLongLong, {4503599627370}}, {DTUByte, {200}},
    };
    const auto get = [](const KZemProperty& option, size_t count) {
        std::vector<double> numbers(count);
        option.Get(numbers.data(), count == 1 ? eZemDouble : option.GetPropertyDataType().GetType());
        return numbers;
    };
    for (const auto& c : cases) {
        KZemProperty option = settings->AddProperty(tea, c.type.GetName(), c.type, "", nullptr, eZemNone);
        const EZemType type = c.numbers.size() == 1 ? eZemDouble : c.type.GetType();
        option.Set(c.numbers.data(), type);
        ASSERT_TRUE(settings->WriteXMLFile(file.c_str()));
        // Set the option to 0, and read the saved value.
        const std::vector<double> none(c.numbers.size());
        option.Set(none.data(), type);
        ASSERT_TRUE(settings->ReadXMLFile(file.c_str()));
        EXPECT_EQ(get(option, c.numbers.size()), c.numbers) << c.type.GetName();
    }
    // Binary data can't be saved, so `WriteXMLFile` returns false.
    settings->AddProperty(tea, "Bytes", DTBlob, "", nullptr, eZemNone);
    EXPECT_FALSE(settings->WriteXMLFile(file.c_str()));
}

TEST_F(IOSettingsXml, WriteXMLFileOmitsOnlyNamesAndValuesThatXmlCannotRepresent)
{
    // Each case is the name and the value of an option. `isRestored` means that XML can represent both, so
    // the option is saved and read again. The fixture's option "Note", with the value "hot", is saved in
    // every case.
    const struct {
        const char* name;
        std::string text;
        bool isRestored;
    } cases[] = {
        {"Markup", "<a b=\"c\">&amp;&x;']]><!--", true},
        {"Spaces", " a\tb\r\nc ", true},
        {"Gr\xC3\xBCn", "\xE8\x8C\xB6\xF0\x9F\x8D\xB5", true},
        {"a:b", "x", true},
        {"xml:b", "x", true},
        // By default, the XML parser rejects values that are longer than 10,000,000 characters.
        {"Long", std::string(10'000'001, 'x'), true},
        // XML doesn't allow these names. The last one isn't valid UTF-8.
        {"Two words", "x", false},
        {"1st", "x", false},
        {"a><b", "x", false},
        {"Gr\xFCn", "x", false},
        // XML doesn't allow these values: a control character, and two texts that aren't valid UTF-8.
        {"Bell", "a\x07", false},
        {"Latin", "caf\xE9", false},
        {"Surrogate", "\xED\xA0\x80", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        KZemProperty option = AddText(c.name, c.text.c_str());
        // `WriteXMLFile` returns false if it has left out an option or its value. The file is valid XML
        // anyway.
        EXPECT_EQ(settings->WriteXMLFile(file.c_str()), c.isRestored);
        EXPECT_EQ(RunProgram({"xmllint", "--huge", "--noout", file}).exitCode, 0);
        AddText(c.name, "old");
        AddText("Note", "cold");
        EXPECT_TRUE(settings->ReadXMLFile(file.c_str()));
        EXPECT_TRUE(GetText(c.name) == (c.isRestored ? c.text : "old"));
        EXPECT_EQ(GetText("Note"), "hot");
        // Leave this option out of the files of the next cases.
        option.ModifyFlag(ZemPropertyFlags::eFlagNotSaved, true);
    }
}

TEST_F(IOSettingsXml, WriteXmlPropToFileKeepsExistingFileIfNothingCanBeSaved)
{
    // `file` is the path of this file.
    folder.Write("a%20b.xml", "old");
    // XML doesn't allow names with spaces.
    AddText("Two words", "x");
    EXPECT_FALSE(settings->WriteXmlPropToFile(file.c_str(), "Tea|Two words"));
    // There is no option "Coffee".
    EXPECT_FALSE(settings->WriteXmlPropToFile(file.c_str(), "Coffee"));
    EXPECT_FALSE(settings->WriteXmlPropToFile(nullptr, "Tea|Note"));
    {
        // The disk is full after 50 bytes.
        const DiskLimit limit(50);
        EXPECT_FALSE(settings->WriteXmlPropToFile(file.c_str(), "Tea|Note"));
    }
    EXPECT_EQ(folder.Read("a%20b.xml"), "old");
}

TEST_F(IOSettingsXml, ReadXMLFileIgnoresIncompleteFilesAndUnknownOptions)
{
    // The group "Tea" contains the option "Note" with the value "hot". None of these files changes this
    // value. `isWellFormed` is the result of `ReadXMLFile`: true if the file is well-formed XML.
    const struct {
        const char* text;
        bool isWellFormed;
    } cases[] = {
        {"", false},
        {"<?xml version='1.0'?>", false},
        {"<Tea><Note v='cold'/>", false},
        // In these files, the option has another path. Paths are case-sensitive.
        {"<Note v='cold'/>", true},
        {"<Coffee><Tea><Note v='cold'/></Tea></Coffee>", true},
        {"<IOSRoot><tea><Note v='cold'/></tea><Note v='cold'/></IOSRoot>", true},
        // The first element has the type "Units", whose options have no value. The second element has no
        // attribute "v".
        {"<Tea><Note dt='Units' v='cold'/><Note dt='KString'/></Tea>", true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(settings->ReadXMLFile(folder.Write("given.xml", c.text).c_str()), c.isWellFormed) << c.text;
        EXPECT_EQ(GetText("Note"), "hot") << c.text;
    }
    // There is no file with the first path, and the second path is a folder.
    EXPECT_FALSE(settings->ReadXMLFile(file.c_str()));
    EXPECT_FALSE(settings->ReadXMLFile(folder.Path().c_str()));
}

TEST_F(IOSettingsXml, ReadXMLFileRejectsEntitiesThatExpandToHugeText)
{
    // Reads a file with an entity "b" that expands to 2 * `size` characters. The file uses this entity
    // `count` times, between the texts `before` and `after`.
    const auto read = [&](size_t size, int count, const std::string& before, const std::string& after) {
        std::string text =
            "<!DOCTYPE Tea [<!ENTITY a '" + std::string(size, 'x') + "'><!ENTITY b '&a;&a;'>]>";
        text += "<Tea>" + before;
        for (int i = 0; i < count; ++i) text += "&b;";
        return settings->ReadXMLFile(folder.Write("given.xml", text + after + "</Tea>").c_str());
    };
    EXPECT_TRUE(read(2, 2, "<Note v='", "'/>"));
    // In these files, the entities would expand to two million characters.
    EXPECT_FALSE(read(50'000, 20, "<Note v='", "'/>"));
    EXPECT_FALSE(read(50'000, 20, "<Note>", "</Note>"));
    // Only the first file was read. It has two references to an entity of four characters.
    EXPECT_EQ(GetText("Note"), "xxxxxxxx");
}

TEST_F(IOSettingsXml, ReadXMLFileSetsValuesFlagsAndLimits)
{
    // `ReadElements` reads a file with these elements in the group "Tea".
    ASSERT_TRUE(
        ReadElements("<Milk dt='Bool' v='true' UID='1'/><Cups dt='Integer' v='99999999999' max='8.9'/>"
                     "<Minutes v='2.5'/>"));
    // "true" doesn't count as true, only "1" does.
    EXPECT_FALSE(settings->GetBoolProp("Tea|Milk", true));
    EXPECT_TRUE(settings->GetProperty("Tea|Milk").GetFlag(ZemPropertyFlags::eFlagUID));
    // The file doesn't contain this flag, so it is still set.
    EXPECT_TRUE(settings->GetProperty("Tea|Milk").GetFlag(ZemPropertyFlags::eFlagUIH));
    // The value in the file is too large for an integer.
    EXPECT_EQ(settings->GetIntProp("Tea|Cups", 0), 2147483647);
    // The limits of integers are truncated. The file has no lower limit, so the fixture's limit is kept.
    EXPECT_EQ(settings->GetProperty("Tea|Cups").GetMaxLimit(), 8);
    EXPECT_EQ(settings->GetProperty("Tea|Cups").GetMinLimit(), -2);
    // The element doesn't contain the type of this option, but its value is read anyway.
    EXPECT_EQ(settings->GetDoubleProp("Tea|Minutes", 0), 2.5);
}

TEST_F(IOSettingsXml, ReadXMLFileSelectsEnumItemByNameOrElseByIndex)
{
    // In the file, "enumSelected" is the name of the selected item, "v" is its index, and "enumItem_0" and so
    // on are all items. Each step continues with the items of the previous step. `index` and `count` are the
    // selected index and the number of items after the step.
    const struct {
        const char* attributes;
        int index;
        int count;
    } steps[] = {
        // The items are "Green" and "Black", and "Black" is selected. Without the attribute "v", nothing
        // changes.
        {"enumSelected='Green' enumItem_0='Red'", 1, 2},
        // The name of the selected item is case-sensitive, so "BLACK" isn't found, and the index is used.
        // "GREEN" isn't added, because it differs from "Green" only in case.
        {"v='0' enumSelected='BLACK' enumItem_0='GREEN'", 0, 2},
        // "White" is added, but not "Red", because enumItem_1 is missing.
        {"v='0' enumSelected='White' enumItem_0='White' enumItem_2='Red'", 2, 3},
        // Negative indices mean that no item is selected.
        {"v='-5'", -1, 3},
    };
    for (const auto& step : steps) {
        ASSERT_TRUE(ReadElements(std::string("<Sort dt='Enum' ") + step.attributes + "/>"));
        EXPECT_EQ(settings->GetEnumProp("Tea|Sort", 9), step.index) << step.attributes;
        EXPECT_EQ(sort.GetEnumCount(), step.count) << step.attributes;
    }
}

TEST_F(IOSettingsXml, ReadXmlPropFromRegistryRestoresValuesButNotGroupLabel)
{
    // The options are saved as the value "Tea" of the registry key "Software\Shop\Kitchen". Nothing has been
    // saved yet.
    EXPECT_FALSE(settings->ReadXmlPropFromRegistry("Kitchen", "Tea", "Software\\Shop"));
    // The third argument is the option or group to save. There is no group "Coffee".
    EXPECT_FALSE(settings->WriteXmlPropToRegistry("Kitchen", "Tea", "Coffee", "Software\\Shop"));
    EXPECT_TRUE(settings->WriteXmlPropToRegistry("Kitchen", "Tea", "Tea", "Software\\Shop"));
    AddText("Note", "warm");
    // XML can't represent the value of "Bell", so the function returns false. It saves the other options
    // anyway.
    AddText("Bell", "\x07");
    EXPECT_FALSE(settings->WriteXmlPropToRegistry("Kitchen", "Tea", "Tea", "Software\\Shop"));

    AddText("Note", "cold");
    settings->SetLanguageLabel(tea, "Some teas");
    EXPECT_TRUE(settings->ReadXmlPropFromRegistry("Kitchen", "Tea", "Software\\Shop"));
    EXPECT_EQ(GetText("Note"), "warm");
    // The saved label of the group was "All teas".
    EXPECT_STREQ(settings->GetLanguageLabel(tea), "Some teas");
}

TEST_F(IOSettingsXml, OptionsCanBeSavedAndReadInDocumentsFolderOfUser)
{
    // Make "Papers" the documents folder of the user. This isn't possible on Windows, so the test uses a new
    // folder in the real documents folder there.
    folder.Write("user-dirs.dirs", "XDG_DOCUMENTS_DIR=\"" + folder / "Papers\"\n");
    std::filesystem::create_directory(folder / "Papers");
    const EnvironmentVariable home("XDG_CONFIG_HOME", folder.Path());
    const std::string documents = platform::GetUserDocumentsFolder();
    const std::string shop = platform::MakeTemporaryFolder(documents, "zemfilesdk-test-");
    const std::string name = std::filesystem::path(shop).parent_path().filename().string();
    platform::ReplaceFile(shop + "tea.xml", "");

    EXPECT_TRUE(settings->WriteXmlPropToMyDocument(("\\" + name).c_str(), "tea.xml", "Tea"));
    std::string content;
    EXPECT_TRUE(platform::ReadFile(shop + "tea.xml", content));
    EXPECT_THAT(content, HasSubstr("hot"));
    AddText("Note", "cold");
    EXPECT_TRUE(settings->ReadXmlPropFromMyDocument(("/" + name).c_str(), "tea.xml"));
    EXPECT_EQ(GetText("Note"), "hot");
    platform::DeleteFolder(shop, true);
}

TEST_F(IOSettingsXml, BrixRuntimeLanguageIsFirstLanguageWithRegistryKey)
{
    // Without any key, the language is English.
    EXPECT_EQ(settings->Get_Brix_Runtime_Language("Software\\Shop"), eLanguageEnglish);
    // Each step adds a registry key, which ends with the code of a language: 40C is French, 804 is Chinese,
    // and 407 is German. The result is the first language in `ZEMUILANGUAGE` that has a key. There, German
    // comes before French, and French before Chinese.
    const std::pair<const char*, ZEMUILANGUAGE> steps[] = {
        {"BRIX-1:40C", eLanguageFrench}, {"BRIX-1:804", eLanguageFrench}, {"BRIX-1:407", eLanguageGerman}};
    for (const auto& [key, language] : steps) {
        ASSERT_TRUE(KRegistry().Connect("Software\\Shop", key, true, true, false));
        EXPECT_EQ(settings->Get_Brix_Runtime_Language("Software\\Shop"), language) << key;
    }
}
