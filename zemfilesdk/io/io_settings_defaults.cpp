// Defines the options that all formats share, and adds them to the settings.

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/option_table_p.h"
#include "zemfilesdk/scene/system_unit.h"

namespace zemsdk_vq_infra {

namespace {

using namespace option_table;

const char kImport[] = "Import";
const char kExport[] = "Export";

constexpr double kFraction[] = {0.0, 1.0};

constexpr const char* kLanguages[] = {"ENU", "DEU", "FRA", "JPN", "KOR", "CHS"};
constexpr const char* kSamplingRates[] = {"Scene", "File", "Custom"};
constexpr const char* kMergeModes[] = {
    "Add and Update scene elements",
    "Update scene elements",
    "Add to scene",
};
constexpr const char* kImportUnits[] = {
    "Detected destination world unit = Unit\n1 centimeter = 1 unit",
    "Detected destination world unit = Inches\n1 centimeter = 0.3937000 inches",
    "Detected destination world unit = Feet\n1 centimeter = 0.0328080 feet",
    "Detected destination world unit = Yard\n1 centimeter = 0.010936 yards",
    "Detected destination world unit = Miles\n1 centimeter = 0.0000062 miles",
    "Detected destination world unit = Millimeters\n1 centimeter = 10 millimeters",
    "Detected destination world unit = Centimeters\n1 centimeter = 1 centimeter",
    "Detected destination world unit = Meter\n1 centimeter = 0.01 meter",
    "Detected destination world unit = Kilometer\n1 centimeter = 0.0000001 kilometer",
};
constexpr const char* kExportUnits[] = {
    "Detected source world unit = Unit\n1 unit = 1 centimeter",
    "Detected source world unit = Inches\n1 inch = 2.54 centimeters",
    "Detected source world unit = Feet\n1 feet = 30.48 centimeters",
    "Detected source world unit = Yards\n1 yard = 91.44 centimeters",
    "Detected source world unit = Miles\n1 mile = 160934.4 centimeters",
    "Detected source world unit = Millimeters\n1 millimeter = 0.1 centimeters",
    "Detected source world unit = Centimeters\n1 centimeter = 1 centimeter",
    "Detected source world unit = Meters\n1 meter = 100 centimeters",
    "Detected source world unit = Kilometers\n1 kilometer = 100000 centimeters",
};
constexpr const char* kFrameRates[] = {
    "Detected destination frame rate = User defined frame rate",
    "Detected destination frame rate = Hours",
    "Detected destination frame rate = Minutes",
    "Detected destination frame rate = Seconds",
    "Detected destination frame rate = Milliseconds",
    "Detected destination frame rate = Games (15 fps)",
    "Detected destination frame rate = Film (24 fps)",
    "Detected destination frame rate = PAL (25 fps)",
    "Detected destination frame rate = NTSC (30 fps)",
    "Detected destination frame rate = Show (48 fps)",
    "Detected destination frame rate = PAL Field (50 fps)",
    "Detected destination frame rate = NTSC Field (60 fps)",
};

const char kImportNote[] =
    "Note: If [ Show UI ] option is unchecked, this UI will NOT be visible for future import operation. "
    "Hold down the SHIFT key during import to restore UI visibility.";
const char kExportNote[] =
    "Note: If [ Show UI ] option is unchecked, this UI will NOT be visible for future export operation. "
    "Hold down the SHIFT key during export to restore UI visibility.";

// Tables of options, in the order in which user interfaces and settings files show them. The first column is
// the path of the parent, relative to the group "Import" or "Export". If the parent doesn't exist, the row is
// skipped.

// clang-format off

const KOption kGroups[] = {
    {"", "PlugInGrp", "Plugin Information", DTString, kNone, kGroup | kHidden},
    {"", "PresetsGrp", "Presets", DTString, kNone, kGroup},
    {"PresetsGrp", "Presets", "Current Preset:", DTPresets},
    {"", "StatisticsGrp", "Statistics", DTString, kNone, kGroup | kExpanded},
    {"StatisticsGrp", "Statistics", "Statistics", DTStatistics},
    {"", "IncludeGrp", "Include", DTString, kNone, kGroup | kExpanded},
    {"IncludeGrp", "Geometry", "Geometry", DTString, kNone, kGroup | kPanel},
    {"IncludeGrp", "Animation", "Animation", DTBool, true, kHead},
    {"IncludeGrp|Animation", "BakeComplexAnimation", "Bake Animation", DTBool, false, kHead, {}, nullptr, kExport},
    {"", "AdvOptGrp", "Advanced Options", DTString, kNone, kGroup},
    {"", "ZEMExtentionsSDK", "ZEM Extentions SDK", DTString, kNone, kGroup | kHidden | kExpanded},
    {"ZEMExtentionsSDK", "ZEMExtentionsSDKWarning", "ZEM Extentions SDK Warning", DTWarning, "Add your custom properties here."},
    {"AdvOptGrp", "UnitsGrp", "Units", DTString, kNone, kGroup},
    {"AdvOptGrp", "AxisConvGrp", "Axis Conversion", DTString, kNone, kGroup | kInternal, {}, nullptr, kImport},
    {"AdvOptGrp", "AxisConvGrp", "Axis Conversion", DTString, kNone, kGroup, {}, nullptr, kExport},
    {"AdvOptGrp", "UI", "UI", DTString, kNone, kGroup},
    {"IncludeGrp|Animation", "Deformation", "Deformations", DTBool, true, kHead},
};

const KOption kImportOptions[] = {
    {"PlugInGrp", "PlugInUIWidth", "Plugin UI Width", DTInteger, 500, kHidden},
    {"PlugInGrp", "PlugInUIHeight", "Plugin UI Height", DTInteger, 500, kHidden},
    {"PlugInGrp", "PlugInUIXpos", "Plugin UI X Position", DTInteger, 100, kHidden},
    {"PlugInGrp", "PlugInUIYpos", "Plugin UI Y Position", DTInteger, 100, kHidden},
    {"PlugInGrp", "PresetSelected", "Preset Selected", DTString, "", kHidden},
    {"PlugInGrp", "UILIndex", "UI language", DTEnum, 0, kHidden, kLanguages},
    {"PlugInGrp", "PluginProductFamily", "Plugin product family", DTString, "", kHidden},

    {"AdvOptGrp|UnitsGrp", "ScaleConversion", "Use Scale Conversion", DTBool, true, kInternal},
    {"AdvOptGrp|UnitsGrp", "TotalUnitsScale", "Total Units Scale", DTUnits},
    // `Add_Common_Import_IOSettings` adds the names of the predefined units to this enumeration.
    {"AdvOptGrp|UnitsGrp", "UnitsSelector", "File units converted to:", DTEnum, 0},
    {"AdvOptGrp|UnitsGrp", "MasterScale", "Additional Scale Factor", DTDouble, 1.0, kInternal},
    {"AdvOptGrp|UnitsGrp", "UnitsScale", "Units Conversion Factor", DTDouble, 1.0, kInternal},
    {"AdvOptGrp|UnitsGrp", "MasterUnitStr", "Master Unit", DTEnum, 0, kInternal, kImportUnits},

    {"IncludeGrp|Animation", "Take", "Animation Take:", DTEnum, -1},
    {"IncludeGrp|Animation", "TimeLine", "Fill Timeline", DTBool, false},
    {"IncludeGrp|Animation", "BakeAnimationLayers", "Bake Animation Layers", DTBool, true},
    {"IncludeGrp|Animation", "Markers", "Optical Markers", DTBool, false},
    {"IncludeGrp|Animation", "CurveFilter", "Curve Filters", DTBool, false, kHead},
    {"IncludeGrp|Animation|CurveFilter", "kImportMasterFrameRateStr", "Master Frame Rate", DTEnum, 6, kInternal, kFrameRates},
    {"IncludeGrp|Animation", "SamplingPanel", "Resampling Frame Rate", DTString, kNone, kGroup | kInternal | kPanel},
    {"IncludeGrp|Animation|SamplingPanel", "SamplingRateSelector", "Use frame rate from", DTEnum, 0, 0, kSamplingRates},
    {"IncludeGrp|Animation|SamplingPanel", "CurveFilterSamplingRate", "Convert Animation Curves At: (fps)", DTDouble, 30.0},
    {"IncludeGrp|Animation", "KeepFrameRate", "Keep Frame Rate", DTBool, false, kInternal},

    {"IncludeGrp", "MergeMode", "File content", DTEnum, 0, 0, kMergeModes},
    {"IncludeGrp", "Camera", "Cameras", DTBool, true},
    {"IncludeGrp", "Light", "Lights", DTBool, true},

    {"AdvOptGrp|UI", "ShowWarningsManager", "Show Warning Manager", DTBool, true},
    {"AdvOptGrp|UI", "GenerateLogData", "Generate Log Data", DTBool, true},
    {"AdvOptGrp|UI", "kPluginVersionsURL", "Plugin Versions URL", DTString, ZEMSDK_PLUGIN_VERSIONS_URL, kHidden},
    {"AdvOptGrp|UI", "ShowUIMode", "Show UI", DTBool, true},
    {"AdvOptGrp|UI", "ShowUIWarning", "Show UI Warning", DTWarning, kImportNote, kNotSaved},

    {"IncludeGrp|Animation|Deformation", "Skins", "Skins", DTBool, true},
    {"IncludeGrp|Animation|Deformation", "UseMatrixFromPose", "Use Matrix From Pose", DTBool, false, kInternal},

    {"AdvOptGrp|AxisConvGrp", "AxisConversion", "Axis Conversion", DTBool, true},
    {"AdvOptGrp|AxisConvGrp", "AutoAxis", "Auto Axis Conversion", DTBool, true, kInternal},
};

const KOption kExportOptions[] = {
    {"PlugInGrp", "PlugInUIWidth", "Plugin UI Width", DTInteger, 500, kHidden},
    {"PlugInGrp", "PlugInUIHeight", "Plugin UI Height", DTInteger, 500, kHidden},
    {"PlugInGrp", "PlugInUIXpos", "Plugin UI X Position", DTInteger, 100, kHidden},
    {"PlugInGrp", "PlugInUIYpos", "Plugin UI Y Position", DTInteger, 100, kHidden},
    {"PlugInGrp", "UILIndex", "UI language", DTEnum, 0, kHidden, kLanguages},
    {"PlugInGrp", "PluginProductFamily", "Plugin product family", DTString, "", kHidden},
    {"PlugInGrp", "PresetSelected", "Preset Selected", DTString, "", kHidden},
    {"PlugInGrp", "UseTmpFilePeripheral", "Use Offload Peripheral", DTBool, false, kInternal},

    {"AdvOptGrp|UnitsGrp", "TotalUnitsScale", "Total Units Scale", DTUnits},
    {"AdvOptGrp|UnitsGrp", "UnitsSelector", "Scene units converted to:", DTEnum, 0},
    {"AdvOptGrp|UnitsGrp", "UnitsScale", "Unit Scale Factor", DTDouble, 1.0, kInternal},
    {"AdvOptGrp|UnitsGrp", "MasterScale", "Additional Scale Factor", DTDouble, 1.0, kInternal},
    {"AdvOptGrp|UnitsGrp", "MasterUnitStr", "Master Unit", DTEnum, 0, kInternal, kExportUnits},

    {"IncludeGrp|Animation|BakeComplexAnimation", "BakeFrameStart", "Start", DTInteger, 1},
    {"IncludeGrp|Animation|BakeComplexAnimation", "BakeFrameEnd", "End", DTInteger, 200},
    {"IncludeGrp|Animation|BakeComplexAnimation", "BakeFrameStep", "Step", DTInteger, 1},
    {"IncludeGrp|Animation|BakeComplexAnimation", "BakeFrameStartNoReset", "Bake Frame Start No Reset", DTBool, false, kInternal},
    {"IncludeGrp|Animation|BakeComplexAnimation", "BakeFrameEndNoReset", "Bake Frame End No Reset", DTBool, false, kInternal},
    {"IncludeGrp|Animation|BakeComplexAnimation", "BakeFrameStepNoReset", "Bake Frame Step No Reset", DTBool, false, kInternal},
    {"IncludeGrp|Animation", "CurveFilter", "Curve Filters", DTBool, false, kHead},
    {"IncludeGrp|Animation|CurveFilter", "CurveFilterApplyCstKeyRed", "Constant Key Reducer", DTBool, false, kHead},
    {"IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed", "CurveFilterSamplingRate", "Resampling Rate (fps)", DTDouble, 30.0, kInternal},
    {"IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed", "CurveFilterCstKeyRedTPrec", "Translation Precision", DTDouble, 0.00009, 0, {}, kFraction},
    {"IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed", "CurveFilterCstKeyRedRPrec", "Rotation Precision", DTDouble, 0.009, 0, {}, kFraction},
    {"IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed", "CurveFilterCstKeyRedSPrec", "Scaling Precision", DTDouble, 0.004, 0, {}, kFraction},
    {"IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed", "CurveFilterCstKeyRedOPrec", "Other Precision", DTDouble, 0.009, 0, {}, kFraction},
    {"IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed", "AutoTangentsOnly", "Auto tangents only", DTBool, true},
    {"IncludeGrp|Animation", "UseSceneName", "Use scene name", DTBool, false},

    {"IncludeGrp", "BindPose", "Bind Pose", DTBool, true, kHidden},
    {"IncludeGrp", "Camera", "Cameras", DTBool, true},
    {"IncludeGrp", "Light", "Lights", DTBool, true},
    {"IncludeGrp", "PivotToNulls", "Pivot To Null", DTBool, false, kHidden},
    {"IncludeGrp", "EmbedTexture", "Embed Media", DTBool, false, kHead},
    {"IncludeGrp|EmbedTexture", "Convert_2Tiff", "Convert images to portable format (TIFF)", DTBool, false},

    {"IncludeGrp|Animation|Deformation", "Skins", "Skins", DTBool, true},

    {"AdvOptGrp|UI", "ShowWarningsManager", "Show Warning Manager", DTBool, true},
    {"AdvOptGrp|UI", "GenerateLogData", "Generate Log Data", DTBool, true},
    {"AdvOptGrp|UI", "kPluginVersionsURL", "Plugin Versions URL", DTString, ZEMSDK_PLUGIN_VERSIONS_URL, kHidden},
    {"AdvOptGrp|UI", "ShowUIMode", "Show UI", DTBool, true},
    {"AdvOptGrp|UI", "ShowUIWarning", "Show UI Warning", DTWarning, kExportNote, kNotSaved},
};

/// Formats such as OBJ add a group with their own options to this group.
const KOption kFormats[] = {
    {"AdvOptGrp", "FileFormat", "File Format", DTString, kNone, kGroup | kInternal},
};

const KOption kMotionReaderOptions[] = {
    {"AdvOptGrp|FileFormat", "Motion_Base", "Motion_Base", DTString, kNone, kGroup},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_START", "Frame Start", DTTime, KTime(0)},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_FRAME_COUNT", "Frame Count", DTInteger, 0},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_FRAME_RATE", "Frame Rate", DTDouble, 0.0},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_ACTOR_PREFIX", "Actor Prefix", DTBool, true},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_RENAME_DUPLICATE_NAMES", "Rename Duplicate Names", DTBool, true},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_EXACT_ZERO_AS_OCCLUDED", "Exact Zero As Occluded", DTBool, true},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_SET_OCCLUDED_TO_LAST_VALID_POSITION", "Set Occluded To Last Valid Pos", DTBool, true},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_AS_OPTICAL_SEGMENTS", "As Optical Segments", DTBool, true},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_ASF_SCENE_OWNED", "ASF Scene Owned", DTBool, true},
};

const KOption kMotionWriterOptions[] = {
    {"AdvOptGrp|FileFormat", "Motion_Base", "Motion_Base", DTString, kNone, kGroup},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_START", "Frame Start", DTTime, KTime(0)},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_FRAME_COUNT", "Frame Count", DTInteger, 0},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_FROM_GLOBAL_POSITION", "From Global Position", DTBool, true},
    // `Fill_Motion_Base_WriterIOSettings` sets this option to the global frame rate.
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_FRAME_RATE", "Frame Rate", DTDouble},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_GAPS_AS_VALID_DATA", "Gaps As Valid Data", DTBool, false},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_C3D_REAL_FORMAT", "C3d Real Format", DTBool, false},
    {"AdvOptGrp|FileFormat|Motion_Base", "SOPT_MOTION_ASF_SCENE_OWNED", "ASF Scene Owned", DTBool, true},
};

// clang-format on

template <int COUNT>
void AddOptions(KZemIOSettings& settings, const char* topGroup, const KOption (&rows)[COUNT])
{
    const KZemProperty top = settings.GetProperty(topGroup);
    for (const KOption& row : rows) {
        if (row.mOnlyIn && row.mOnlyIn != topGroup) continue;
        const KZemProperty parent = *row.mParent ? settings.GetProperty(top, row.mParent) : top;
        AddOption(settings, parent, row);
    }
}

void AddTopGroup(KZemIOSettings& settings, const char* name)
{
    settings.AddPropertyGroup(name, DTString, name).ModifyFlag(ZemPropertyFlags::eFlagUITopGroup, true);
}

}  // namespace

void KZemSdkManager::Create_Common_Import_IOSettings_Groups(KZemIOSettings& settings)
{
    AddTopGroup(settings, kImport);
    AddOptions(settings, kImport, kGroups);
}

void KZemSdkManager::Create_Common_Export_IOSettings_Groups(KZemIOSettings& settings)
{
    AddTopGroup(settings, kExport);
    AddOptions(settings, kExport, kGroups);
}

void KZemSdkManager::Add_Common_Import_IOSettings(KZemIOSettings& settings)
{
    AddOptions(settings, kImport, kImportOptions);
    KZemProperty units = settings.GetProperty("Import|AdvOptGrp|UnitsGrp|UnitsSelector");
    for (int i = 0; i < KZemSystemUnit::kPredefinedUnitCount; ++i) {
        units.AddEnumValue(KZemSystemUnit::sPredefinedUnits[i].GetScaleFactorAsString_Plurial());
    }
}

void KZemSdkManager::Add_Common_Export_IOSettings(KZemIOSettings& settings)
{
    AddOptions(settings, kExport, kExportOptions);
}

void KZemSdkManager::Add_Common_RW_Import_IOSettings(KZemIOSettings& settings)
{
    AddOptions(settings, kImport, kFormats);
}

void KZemSdkManager::Add_Common_RW_Export_IOSettings(KZemIOSettings& settings)
{
    AddOptions(settings, kExport, kFormats);
}

void KZemSdkManager::FillCommonIOSettings(KZemIOSettings& settings, bool import)
{
    if (import) {
        Create_Common_Import_IOSettings_Groups(settings);
        Add_Common_Import_IOSettings(settings);
        Add_Common_RW_Import_IOSettings(settings);
    } else {
        Create_Common_Export_IOSettings_Groups(settings);
        Add_Common_Export_IOSettings(settings);
        Add_Common_RW_Export_IOSettings(settings);
    }
}

void KZemSdkManager::Fill_Motion_Base_ReaderIOSettings(KZemIOSettings& settings)
{
    AddOptions(settings, kImport, kMotionReaderOptions);
}

void KZemSdkManager::Fill_Motion_Base_WriterIOSettings(KZemIOSettings& settings)
{
    AddOptions(settings, kExport, kMotionWriterOptions);
    settings.SetDoubleProp("Export|AdvOptGrp|FileFormat|Motion_Base|SOPT_MOTION_FRAME_RATE",
                           KTime::GetFrameRate(KTime::GetGlobalTimeMode()));
}

}  // namespace zemsdk_vq_infra
