#include "zemfilesdk/io/user_params.h"

#include <set>

#include "tests/temporary_folder.h"
#include "zemfilesdk/base/config_file.h"

using namespace zemsdk_vq_infra;

namespace {

using Ids = std::set<uint32_t>;

struct Params : KZemUserParams {
    using KZemUserParams::AddUserParams;
    using KZemUserParams::ComputeMasterFrameRate;
    using KZemUserParams::ComputeMasterScale;
    using KZemUserParams::ResetExport;
    using KZemUserParams::ResetImport;

    int GetDetectedUnit() override { return detected; }
    double GetUnitScaleFactor(int) override { return 2; }
    int GetDetectedFrameRate() override { return detected; }

    void SetAll(const char* text)
    {
        for (int id = 0; id < GetNbParameters(); ++id) SetStringParam(uint32_t(id), text);
    }

    Ids Find(const char* text) const
    {
        Ids ids;
        for (uint32_t id = 0; id < uint32_t(GetNbParameters()); ++id) {
            if (GetStringParam(id) == text) ids.insert(id);
        }
        return ids;
    }

    int detected = 0;
};

}  // namespace

TEST(UserParams, ValuesAndModesAreConvertedToAndFromStrings)
{
    Params params;
    // Parameter 4 is `kShowWarnings`, and parameter 34 is `kImportMasterScale`. The last argument of the
    // functions for rates and scales is true for imports, and false for exports.
    EXPECT_TRUE(params.GetBoolParam(4));
    EXPECT_EQ(params.GetResamplingRate(false), 30);
    params.SetMasterScale(6.213e-6, true);
    EXPECT_STREQ(params.GetStringParam(34), "0.000006");
    // Only "true" in lower case counts as true.
    params.SetStringParam(4, "True");
    EXPECT_FALSE(params.GetBoolParam(4));
    // There is no parameter with this id.
    params.SetBoolParam(59, true);
    EXPECT_STREQ(params.GetStringParam(59), "");

    // The names of modes are case-sensitive. Unknown names are converted to a default mode, and unknown modes
    // to an empty string.
    EXPECT_EQ(Params::StringToLoadMode(Params::LoadModeToString(Params::kCreate)), Params::kCreate);
    EXPECT_EQ(Params::StringToLoadMode("KCREATE"), Params::kMerge);
    EXPECT_EQ(Params::StringToQuaternionMode("euler"), Params::kQuaternion);
    EXPECT_STREQ(Params::QuaternionModeModeToString(Params::EQuaternionMode(3)), "");
}

TEST(UserParams, ResetExportAndResetImportRestoreTheirOwnDefaults)
{
    // Set all parameters to "x".
    Params params;
    params.SetAll("x");
    params.ResetExport();
    EXPECT_EQ(params.GetMasterScale(false), 1);
    EXPECT_STREQ(params.GetStringParam(Params::kImportMasterScale), "x");
    params.ResetImport();
    // `Find` returns the ids of the parameters that are still "x". Neither function changes these parameters,
    // such as the descriptions of units.
    EXPECT_EQ(params.Find("x"), (Ids{Params::kExportMasterUnitStr, Params::kImportMasterUnitStr,
                                     Params::kImportMasterFrameRateStr, Params::kImportUseMatrixFromPose,
                                     Params::kImportLoadMode}));
    params.Reset();
    EXPECT_EQ(params.Find("x"), Ids());
}

TEST(UserParams, AddUserParamsCopiesParametersOfHostAndResetRemovesThem)
{
    Params params;
    KZemUserParamEntry own("Own", KZemUserParamEntry::eDouble, "1.5", 100);
    KArrayTemplate<KZemUserParamEntry*> added;
    added.Add(&own);
    params.AddUserParams(added);
    own.mValue = "0";
    EXPECT_EQ(params.GetDoubleParam(100), 1.5);
    params.Reset();
    EXPECT_EQ(params.GetNbParameters(), 59);
}

TEST(UserParams, MasterScaleAndDescriptionsMatchUnitAndFrameRateOfHost)
{
    // All parameters are "7" before each case. `unit` is the unit of the host: 1 means inches, and 7 meters.
    // If `noStore` is true, only the description is stored, and the scale is still 7.
    const struct {
        int unit;
        bool forImport;
        bool noStore;
        const char* description;
        double scale;
    } cases[] = {
        // An inch has 2.54 centimeters. For exports, the scale is multiplied by a factor of the host, which
        // is 2: 2.54 * 2 = 5.08.
        {1, false, false, "Detected source world unit = Inches\n1 inch = 2.54 centimeters", 5.08},
        {1, false, true, "Detected source world unit = Inches\n1 inch = 2.54 centimeters", 7},
        {7, true, false, "Detected destination world unit = Meter\n1 centimeter = 0.01 meter", 0.01},
        // For unknown units, the description doesn't change. The scale of exports is the host's factor, and
        // that of imports is 1.
        {9, false, false, "7", 2},
        {-1, true, false, "7", 1},
    };
    Params params;
    for (const auto& c : cases) {
        params.SetAll("7");
        params.detected = c.unit;
        params.ComputeMasterScale(c.forImport, c.noStore);
        EXPECT_STREQ(params.GetMasterUnitStr(c.forImport), c.description);
        EXPECT_EQ(params.GetMasterScale(c.forImport), c.scale) << c.unit;
        EXPECT_EQ(params.GetMasterScale(!c.forImport), 7);
    }

    // This frame rate of the host is unknown, so the description doesn't change.
    params.detected = 12;
    params.ComputeMasterFrameRate(true);
    // The frame rate 7 means 25 frames per second. Exports have no parameter for the frame rate.
    params.detected = 7;
    params.ComputeMasterFrameRate(false);
    EXPECT_STREQ(params.GetMasterFrameRateStr(), "7");
    params.ComputeMasterFrameRate(true);
    EXPECT_STREQ(params.GetMasterFrameRateStr(), "Detected destination frame rate = PAL (25 fps)");
}

TEST(UserParams, LoadRestoresParametersThatSaveStores)
{
    const TemporaryFolder folder;
    KConfigFile file("params.txt", folder.Path().c_str());
    Params saved, loaded;
    ASSERT_TRUE(saved.Save(file, "Plugin"));
    // Set all 59 parameters to "x", and find out which of them `Load` doesn't change.
    loaded.SetAll("x");
    // The file has no section "Other", so no parameter changes.
    loaded.Load(file, "Other");
    EXPECT_EQ(loaded.Find("x").size(), 59u);
    loaded.Load(file, "Plugin");
    // `Save` leaves out these parameters.
    EXPECT_EQ(loaded.Find("x"), (Ids{Params::kImportUseMatrixFromPose, Params::kExportPivotToNull,
                                     Params::kExportUnit, Params::kImportNullsToPivot, Params::kImportUnit}));
    // `Save` stores only the first line of this description.
    EXPECT_STREQ(loaded.GetMasterUnitStr(false), "Detected source world unit = Unit");
    EXPECT_EQ(loaded.GetDoubleParam(Params::kImportCstKeyRedTPrec), 0.00009);

    // A file can't be created inside another file.
    KConfigFile blocked("params.txt", (folder / "params.txt").c_str());
    EXPECT_FALSE(saved.Save(blocked, "Plugin"));
}
