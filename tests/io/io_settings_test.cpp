#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_settings.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr auto kHidden = ZemPropertyFlags::eFlagUIH;

/// Creates separate settings with the group "Tea". This group contains the enumeration "Sort" with the items
/// Green, Black and White, of which White is selected. A child of "Sort" is the number "Minutes", from 1
/// to 9.
class IOSettings : public testing::Test {
protected:
    IOSettings()
    {
        const int selected = 2;
        const double minutes = 3.5, least = 1, most = 9;
        tea = settings->AddPropertyGroup("Tea", DTString, "All teas");
        sort = settings->AddProperty(tea, "Sort", DTEnum, "", &selected, eZemEnum);
        for (const char* item : {"Green", "Black", "White"}) sort.AddEnumValue(item);
        settings->SetEnumProp("Tea|Sort", selected);
        settings->AddPropertyMinMax(sort, "Minutes", DTDouble, "Time", &minutes, &least, &most, eZemDouble);
    }
    ~IOSettings() override { manager->Destroy(); }

    std::vector<std::string> GetItems() const
    {
        std::vector<std::string> items;
        for (int i = 0; i < sort.GetEnumCount(); ++i) items.push_back(sort.GetEnumValue(i));
        return items;
    }

    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemIOSettings* settings = KZemIOSettings::Create(manager, "mine");
    KZemProperty tea;
    KZemProperty sort;
};

}  // namespace

TEST_F(IOSettings, FindsOptionsByPath)
{
    // Paths are case-sensitive. They can start with "IOSRoot", which is the root property. Its name is that
    // of the settings, "mine". The name "none" means that there is no option with this path.
    const struct {
        const char* path;
        const char* name;
    } cases[] = {
        {"IOSRoot", "mine"},    {"Tea", "Tea"},    {"IOSRoot|Tea|Sort", "Sort"},
        {"Tea|Sort", "Sort"},   {"tea", "none"},   {"IOSRoot|", "none"},
        {"IOSRootTea", "none"}, {"Tea|", "none"},  {"Sort", "none"},
        {"", "none"},           {nullptr, "none"},
    };
    for (const auto& c : cases) {
        const KZemProperty found = settings->GetProperty(c.path);
        const KString name = found.IsValid() ? found.GetName() : "none";
        EXPECT_STREQ(name, c.name) << c.path;
    }
    // Paths relative to a group or to an invalid property.
    EXPECT_TRUE(settings->GetProperty(tea, "Sort|Minutes").IsValid());
    EXPECT_FALSE(settings->GetProperty(tea, "IOSRoot").IsValid());
    EXPECT_FALSE(settings->GetProperty(settings->GetProperty("tea"), "KZemIOSettings").IsValid());
}

TEST_F(IOSettings, GettersReturnDefaultIfOptionDoesNotExist)
{
    // There is no option "Coffee". Setting it doesn't create it.
    settings->SetBoolProp("Coffee", false);
    settings->SetEnumProp("Coffee", "Black");
    EXPECT_FALSE(settings->SetFlag("Coffee", kHidden, true));
    EXPECT_FALSE(settings->GetProperty("Coffee").IsValid());
    EXPECT_TRUE(settings->GetBoolProp("Coffee", true));
    EXPECT_EQ(settings->GetIntProp("Coffee", 7), 7);
    EXPECT_EQ(settings->GetDoubleProp("Coffee", 0.5), 0.5);
    EXPECT_EQ(settings->GetEnumProp("Coffee", 3), 3);
    EXPECT_STREQ(settings->GetEnumProp("Coffee", "Milk"), "Milk");
    EXPECT_STREQ(settings->GetStringProp("Coffee", "none"), "none");
    EXPECT_EQ(settings->GetKTimeProp("Coffee", KTime(9)), KTime(9));
    EXPECT_EQ(settings->GetEnumIndex("Coffee", "Black"), -1);
}

TEST_F(IOSettings, GettersReturnStoredValuesOfEachType)
{
    const KZemProperty root = settings->GetRootProperty();
    settings->AddProperty(root, "Bool", DTBool, "", nullptr, eZemNone);
    settings->AddProperty(root, "Whole", DTInteger, "", nullptr, eZemNone);
    settings->AddProperty(root, "Text", DTString, "", nullptr, eZemNone);
    settings->AddProperty(root, "Time", DTTime, "", nullptr, eZemNone);
    settings->SetBoolProp("Bool", true);
    settings->SetIntProp("Whole", -4);
    settings->SetStringProp("Text", "long");
    settings->SetStringProp("Text", "short");
    settings->SetKTimeProp("Time", KTime(123));
    EXPECT_TRUE(settings->GetBoolProp("Bool", false));
    EXPECT_EQ(settings->GetIntProp("Whole", 0), -4);
    EXPECT_STREQ(settings->GetStringProp("Text", ""), "short");
    EXPECT_EQ(settings->GetKTimeProp("Time", KTime(0)), KTime(123));
    // The fixture has created this option with the value 3.5.
    EXPECT_EQ(settings->GetDoubleProp("Tea|Sort|Minutes", 0), 3.5);
    // A string that isn't a time is read as 0. A time can't be read as an integer, so the default value is
    // returned.
    EXPECT_EQ(settings->GetKTimeProp("Text", KTime(9)), KTime(0));
    EXPECT_EQ(settings->GetIntProp("Time", 5), 5);
}

TEST_F(IOSettings, AddingExistingOptionReplacesValueAndFlags)
{
    settings->GetPropInfo(sort)->mLabels.SetStringAt(eLanguageGerman, "Sorte");
    const int selected = 1;
    // "Sort" is an enumeration, and "White" is selected. Add it again with another type, label and value. The
    // last three arguments make it invisible, not saved and disabled.
    const KZemProperty again =
        settings->AddProperty(tea, "Sort", DTString, "Other", &selected, eZemInteger, false, false, false);
    EXPECT_EQ(again, sort);
    // The type and the English label are kept, but the translations are removed.
    EXPECT_TRUE(sort.GetPropertyDataType() == DTEnum);
    EXPECT_STREQ(settings->GetEnumProp("Tea|Sort", ""), "Black");
    for (const auto flag : {kHidden, ZemPropertyFlags::eFlagNotSaved, ZemPropertyFlags::eFlagUID}) {
        EXPECT_TRUE(sort.GetFlag(flag));
    }
    const KStringList& labels = settings->GetPropInfo(sort)->mLabels;
    EXPECT_EQ(labels.GetCount(), eLanguageCount);
    EXPECT_STREQ(labels.GetStringAt(eLanguageEnglish), "Sort");
    EXPECT_STREQ(labels.GetStringAt(eLanguageGerman), "");

    // Options can't be added to an invalid group.
    EXPECT_FALSE(settings->AddProperty(KZemProperty(), "x", DTBool, "", nullptr, eZemNone).IsValid());
}

TEST_F(IOSettings, IsChosenReturnsTrueAfterOptionIsSet)
{
    const char* const minutes = "Tea|Sort|Minutes";
    EXPECT_FALSE(settings->IsChosen(minutes));
    // Setting the value that the option already has counts too.
    settings->SetDoubleProp(minutes, settings->GetDoubleProp(minutes, 0));
    EXPECT_TRUE(settings->IsChosen(minutes));
    EXPECT_TRUE(settings->TypedClone(nullptr, KZemObject::eDeepClone)->IsChosen(minutes));
    EXPECT_FALSE(settings->IsChosen("Coffee"));
}

TEST_F(IOSettings, IsChosenIgnoresTemporaryChanges)
{
    // `IsChosen` returns whether the host has set an option, even to its default value. If the host changes
    // the value and then restores it, the option doesn't count as set, unless the host had already set it
    // before the change.
    const char* const milk = "Tea|Milk";
    // The option is false by default, and is then set to these values, one after the other.
    const struct {
        std::vector<bool> sets;
        bool isChosen;
    } cases[] = {
        {{false}, true},
        {{true}, true},
        {{true, false}, false},
        {{true, false, false}, false},
        {{true, false, true}, true},
        {{false, true, false}, true},
    };
    for (const auto& c : cases) {
        const bool off = false;
        settings->AddProperty(tea, "Milk", DTBool, "", &off, eZemBool);
        for (const bool value : c.sets) settings->SetBoolProp(milk, value);
        EXPECT_EQ(settings->IsChosen(milk), c.isChosen) << testing::PrintToString(c.sets);
    }
}

TEST_F(IOSettings, SetEnumPropSelectsItemByNameIgnoringCase)
{
    // The items are "Green", "Black" and "White".
    settings->SetEnumProp("Tea|Sort", "black");
    EXPECT_EQ(settings->GetEnumProp("Tea|Sort", 0), 1);
    // There is no item "Red", so "Black" stays selected.
    settings->SetEnumProp("Tea|Sort", "Red");
    EXPECT_STREQ(settings->GetEnumProp("Tea|Sort", ""), "Black");
    // This overload of `GetEnumIndex` doesn't ignore case.
    EXPECT_EQ(settings->GetEnumIndex("Tea|Sort", "black"), -1);
    EXPECT_EQ(settings->GetEnumIndex("Tea|Sort", "White"), 2);
    EXPECT_TRUE(settings->IsEnumExist(sort, "gREEN"));

    // `SetEnumProp` also accepts an index without an item. This index has no name, so `GetEnumProp` returns
    // the default name.
    for (const int none : {-1, 3}) {
        settings->SetEnumProp("Tea|Sort", none);
        EXPECT_EQ(settings->GetEnumProp("Tea|Sort", 0), none);
        EXPECT_STREQ(settings->GetEnumProp("Tea|Sort", "no tea"), "no tea");
    }
}

TEST_F(IOSettings, OnlyRemovingFirstItemOfEnumerationChangesSelectedIndex)
{
    // The items are "Green", "Black" and "White". The last one, with index 2, is selected.
    settings->RemoveEnumPropValue("Tea|Sort", "black");
    EXPECT_THAT(GetItems(), testing::ElementsAre("Green", "White"));
    // The selected index stays the same, although no item has this index now.
    EXPECT_EQ(settings->GetEnumProp("Tea|Sort", 0), 2);
    settings->RemoveEnumPropValue("Tea|Sort", "Green");
    EXPECT_THAT(GetItems(), testing::ElementsAre("White"));
    // Removing the first item selects the new first item.
    EXPECT_EQ(settings->GetEnumProp("Tea|Sort", 7), 0);

    // `EmptyEnumProp` removes all items, and so also the first one.
    settings->SetEnumProp("Tea|Sort", 2);
    settings->EmptyEnumProp("Tea|Sort");
    EXPECT_TRUE(GetItems().empty());
    EXPECT_EQ(settings->GetEnumProp("Tea|Sort", 7), 0);
}

TEST_F(IOSettings, GetLanguageLabelReturnsTranslationOrEnglishLabel)
{
    settings->mCurrentLanguage = eLanguageJapanese;
    // There is no Japanese label yet, so the English one is returned.
    EXPECT_STREQ(settings->GetLanguageLabel(tea), "All teas");
    EXPECT_STREQ(settings->GetLanguageLabel(settings->GetRootProperty()), "mine");
    // `SetLanguageLabel` always changes the English label, which is also the label of the property.
    settings->SetLanguageLabel(tea, "Teas");
    EXPECT_STREQ(settings->GetLanguageLabel(tea), "Teas");
    EXPECT_STREQ(tea.GetLabel(), "Teas");
    // Add the Japanese label.
    settings->GetPropInfo(tea)->mLabels.SetStringAt(eLanguageJapanese, "\xE8\x8C\xB6");
    EXPECT_STREQ(settings->GetLanguageLabel(tea), "\xE8\x8C\xB6");
}

TEST_F(IOSettings, SetPropVisibleCanIncludeDescendants)
{
    const KZemProperty minutes = settings->GetProperty("Tea|Sort|Minutes");
    // "Sort" is a child of "Tea", and "Minutes" is a child of "Sort". The flags are `recursive` and
    // `visible`.
    settings->SetPropVisible(tea, false, false);
    EXPECT_TRUE(tea.GetFlag(kHidden));
    EXPECT_FALSE(sort.GetFlag(kHidden));
    settings->SetPropVisible(tea, true, false);
    EXPECT_TRUE(sort.GetFlag(kHidden));
    EXPECT_TRUE(minutes.GetFlag(kHidden));
    settings->SetPropVisible(sort, true, true);
    EXPECT_TRUE(tea.GetFlag(kHidden));
    EXPECT_FALSE(minutes.GetFlag(kHidden));
}

TEST_F(IOSettings, ClonesKeepOptionsAfterOriginalIsDestroyed)
{
    settings->GetPropInfo(sort)->mLabels.SetStringAt(eLanguageGerman, "Sorte");
    settings->SetFlag("Tea|Sort", ZemPropertyFlags::eFlagNotSaved, true);
    settings->mCurrentLanguage = eLanguageGerman;
    KZemIOSettings* copy = settings->TypedClone(nullptr, KZemObject::eDeepClone);
    KZemIOSettings* view = settings->TypedClone(nullptr, KZemObject::eReferenceClone);
    EXPECT_EQ(settings->Clone(nullptr, KZemObject::eNoClone), nullptr);

    // Changes of the original also apply to the reference clone (`view`), but not the reverse. They don't
    // apply to the deep clone (`copy`).
    settings->SetEnumProp("Tea|Sort", "Green");
    EXPECT_STREQ(copy->GetEnumProp("Tea|Sort", ""), "White");
    EXPECT_STREQ(view->GetEnumProp("Tea|Sort", ""), "Green");
    const bool sugar = true;
    view->AddProperty(view->GetProperty("Tea"), "Sugar", DTBool, "", &sugar, eZemBool);
    EXPECT_FALSE(settings->GetProperty("Tea|Sugar").IsValid());

    // Without the original, both clones still have their options and labels.
    settings->Destroy();
    EXPECT_STREQ(copy->GetLanguageLabel(copy->GetProperty("Tea|Sort")), "Sorte");
    EXPECT_TRUE(copy->GetProperty("Tea|Sort").GetFlag(ZemPropertyFlags::eFlagNotSaved));
    EXPECT_EQ(copy->GetProperty("Tea|Sort|Minutes").GetMaxLimit(), 9);
    EXPECT_STREQ(view->GetEnumProp("Tea|Sort", ""), "Green");
    EXPECT_STREQ(view->GetLanguageLabel(view->GetProperty("Tea")), "All teas");
    EXPECT_TRUE(view->GetBoolProp("Tea|Sugar", false));
}

TEST_F(IOSettings, SharedSettingsContainImportAndExportOptionsByDefault)
{
    // Check some of the options, with their default values, limits and flags.
    const KZemIOSettings& shared = KZemIOSettings::IOSettingsRef();
    EXPECT_STREQ(shared.GetName(), "IOSRoot");
    EXPECT_TRUE(shared.GetBoolProp("Import|IncludeGrp|Animation", false));
    EXPECT_EQ(shared.GetIntProp("Export|IncludeGrp|Animation|BakeComplexAnimation|BakeFrameEnd", 0), 200);
    EXPECT_STREQ(shared.GetEnumProp("Import|AdvOptGrp|UnitsGrp|UnitsSelector", ""), "Millimeters");
    const KZemProperty precision = shared.GetProperty(
        "Export|IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed|CurveFilterCstKeyRedRPrec");
    EXPECT_EQ(precision.GetMaxLimit(), 1);
    EXPECT_TRUE(shared.GetProperty("Import|AdvOptGrp|AxisConvGrp").GetFlag(kHidden));
    EXPECT_FALSE(shared.GetProperty("Export|AdvOptGrp|AxisConvGrp").GetFlag(kHidden));
}

TEST_F(IOSettings, MotionOptionsAreAddedOnlyIfFileFormatGroupExists)
{
    // The options belong to the group "Export|AdvOptGrp|FileFormat". These settings don't have this group,
    // but the shared settings do.
    manager->Fill_Motion_Base_WriterIOSettings(*settings);
    EXPECT_FALSE(settings->GetProperty("Export").IsValid());

    KZemIOSettings& shared = KZemIOSettings::IOSettingsRef();
    const KTime::ETimeMode mode = KTime::GetGlobalTimeMode();
    KTime::SetGlobalTimeMode(KTime::eRate25);
    manager->Fill_Motion_Base_WriterIOSettings(shared);
    KTime::SetGlobalTimeMode(mode);
    // The default is the global frame rate.
    const char* rate = "Export|AdvOptGrp|FileFormat|Motion_Base|SOPT_MOTION_FRAME_RATE";
    EXPECT_EQ(shared.GetDoubleProp(rate, 0), 25);
}

TEST(SharedIOSettings, AreDestroyedWithLastSdkManager)
{
    const char* camera = "Import|IncludeGrp|Camera";
    KZemSdkManager* first = KZemSdkManager::Create();
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    settings.SetBoolProp(camera, false);
    KZemSdkManager* second = KZemSdkManager::Create();
    // The settings belong to the first manager. When it is destroyed, they move to the second one.
    first->Destroy();
    ASSERT_EQ(&KZemIOSettings::IOSettingsRef(), &settings);
    EXPECT_EQ(settings.GetZemSdkManager(), second);
    EXPECT_FALSE(settings.GetBoolProp(camera, true));
    second->Destroy();
    EXPECT_FALSE(KZemIOSettings::IsIOSettingsAllocated());

    // The next manager creates new settings with default values.
    KZemSdkManager* next = KZemSdkManager::Create();
    EXPECT_TRUE(KZemIOSettings::IOSettingsRef().GetBoolProp(camera, false));
    next->Destroy();
}

TEST(SharedIOSettings, ExistUntilLastSdkManagerIsDestroyedEvenIfCreatedByHost)
{
    KZemSdkManager* first = KZemSdkManager::Create();
    KZemSdkManager* second = KZemSdkManager::Create();
    // The host replaces the settings with new ones, which belong to the second manager.
    KZemIOSettings::IOSettingsRef().FreeIOSettings();
    KZemIOSettings::AllocateIOSettings(second);
    second->Destroy();
    // The settings still exist, because the first manager does.
    EXPECT_TRUE(KZemIOSettings::IsIOSettingsAllocated());
    first->Destroy();
    EXPECT_FALSE(KZemIOSettings::IsIOSettingsAllocated());
}

TEST(SharedIOSettings, AreRecreatedWithDefaultsAfterHostFreesThem)
{
    // Both options are on by default.
    const char* const options[] = {"Import|IncludeGrp|Camera", "Export|AdvOptGrp|Collada|SingleMatrix"};
    KZemSdkManager* first = KZemSdkManager::Create();
    KZemSdkManager* second = KZemSdkManager::Create();
    // The first manager is the default manager. Recreating the settings must work without it.
    first->Destroy();
    KZemIOSettings::IOSettingsRef().SetBoolProp(options[0], false);
    KZemIOSettings::IOSettingsRef().FreeIOSettings();
    // `IOSettingsRef` creates new settings if there are none.
    for (const char* option : options)
        EXPECT_TRUE(KZemIOSettings::IOSettingsRef().GetBoolProp(option, false)) << option;
    second->Destroy();
    EXPECT_FALSE(KZemIOSettings::IsIOSettingsAllocated());
}
