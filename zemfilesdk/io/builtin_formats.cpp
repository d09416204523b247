/*
 * Describes the built-in file formats as constant tables and registers a reader or writer plug-in
 * for each row. Option rows and version lists feed the two format tables, and registration expands
 * a table at compile time, so that each row yields its own functions for creating the object,
 * answering queries and adding options. Objects for native formats come from KZemNativeFormats,
 * the others from KZemFormatBinding by class name. The callbacks share no changing state: they
 * read the tables and work on the objects passed to them. The order of the rows matters, since the
 * ids and the two native format queries rest on it.
 */
#include "zemfilesdk/io/builtin_formats.h"

#include <utility>

#include "zemfilesdk/io/native_formats_p.h"
#include "zemfilesdk/io/option_table_p.h"

namespace zemsdk_vq_infra {

namespace {

using namespace option_table;

/// The options of a format, in a group of their own. The first row is the group, with the whole path of its
/// parent; the others stand in it.
struct KOptionGroup {
    constexpr KOptionGroup() = default;
    // Not explicit, so that a row of a format table can simply name its option array. COUNT is
    // deduced and includes the group row: kObjReaderOptions gives 2, the group and one option.
    // Only the pointer is kept, so the array has to outlive the format.
    template <int COUNT>
    constexpr KOptionGroup(const KOption (&rows)[COUNT]) : mRows(rows), mCount(COUNT)
    {
    }

    // Stays null, with a count of 0, for a format without options, such as the Collada reader.
    const KOption* mRows = nullptr;
    int mCount = 0;
};

// Sizes the lists in KFormat and bounds the sub-format index in GetInfo. Raise it before giving a
// format a fourth sub-format: four strings would still compile, but they would fill the array and
// leave no null at its end.
constexpr int kMostSubFormats = 3;

/// A plug-in of the library's own. Its lists end with a null.
struct KFormat {
    /// Null where the file decides.
    const char* mClassName;
    // One element more than the most sub-formats. Entries that a row leaves out become null, so
    // {"hrl"} is followed by three nulls and {"zem", "zem", "zem"} by one.
    const char* mExtensions[kMostSubFormats + 1];
    const char* mDescriptions[kMostSubFormats + 1];
    KOptionGroup mOptions = {};
    // Decides three things: which factory creates the object, whether GetInfo answers eInfoNative,
    // and whether AddGroup leaves an existing option group alone.
    bool mIsNative = false;
    // Null for formats that have no versions to choose from; GetInfo then answers null as well.
    const char* const* mVersions = nullptr;
};

// clang-format off

constexpr const char* kVersions6[] = {
    "ZEM201000", "ZEM200900", "ZEM200611", "ZEM200608", "ZEM200602_QD75", "ZEM200508_QD70", "ZEM60_QD60", nullptr,
};
constexpr const char* kVersions7[] = {"ZEM70", nullptr};
constexpr const char* kFileTypes[] = {"Binary", "ASCII"};
constexpr const char* kDerivations[] = {"By layer", "By entity", "By block"};

// All options below the group are internal. AddGroup finds options by the second column, so
// changing a name there makes a new option beside the one that a host may have set, whereas the
// third column plays no part in that search.
const KOption kZemReaderOptions[] = {
    {"Import|AdvOptGrp|FileFormat", "Zem", "Zem", DTString, kNone, kGroup},
    {"", "Current_Take_Name", "Current Take Name", DTString, "", kInternal},
    {"", "Model", "Model", DTBool, true, kInternal},
    {"", "Texture", "Texture", DTBool, true, kInternal},
    {"", "Material", "Material", DTBool, true, kInternal},
    {"", "Link", "Link", DTBool, true, kInternal},
    {"", "Shape", "Shape", DTBool, true, kInternal},
    {"", "Gobo", "Gobo", DTBool, true, kInternal},
    {"", "Animation", "Animation", DTBool, true, kInternal},
    {"", "Character", "Character", DTBool, true, kInternal},
    {"", "Global_Settings", "Global Settings", DTBool, true, kInternal},
    {"", "Pivot", "Pivot", DTBool, true, kInternal},
    {"", "Merge_Layer_and_Timewarp", "Merge Layer and Timewarp", DTBool, false, kInternal},
    {"", "Template", "Template", DTBool, false, kInternal},
    {"", "Constraint", "Constraint", DTBool, true, kInternal},
    {"", "Password_Enable", "Password Enable", DTBool, false, kInternal},
    {"", "Password", "Password", DTString, "", kInternal},
    {"", "Model_Count", "Model Count", DTInteger, 0, kInternal},
    {"", "Device_Count", "Device Count", DTInteger, 0, kInternal},
    {"", "Character_Count", "Character Count", DTInteger, 0, kInternal},
    {"", "Actor_Count", "Actor Count", DTInteger, 0, kInternal},
    {"", "Constraint_Count", "Constraint Count", DTInteger, 0, kInternal},
    {"", "Media_Count", "Media Count", DTInteger, 0, kInternal},
};

// Both native writers use these rows and therefore share one group. Only the file type and the
// version aren't internal. The version row lists kVersions6 for both writers, while GetInfo
// answers with the list of the writer's own row.
const KOption kZemWriterOptions[] = {
    {"Export|AdvOptGrp", "Zem", "ZEM File Format", DTString, kNone, kGroup},
    {"", "AsciiZem", "Type:", DTEnum, 0, 0, kFileTypes},
    {"", "kExportFileVersion", "ZEM Version:", DTEnum, 0, 0, kVersions6},
    {"", "Model", "Model", DTBool, true, kInternal},
    {"", "Texture", "Texture", DTBool, true, kInternal},
    {"", "Material", "Material", DTBool, true, kInternal},
    {"", "Shape", "Shape", DTBool, true, kInternal},
    {"", "Gobo", "Gobo", DTBool, true, kInternal},
    {"", "Animation", "Animation", DTBool, true, kInternal},
    {"", "Character", "Character", DTBool, true, kInternal},
    {"", "Global_Settings", "Global settings", DTBool, true, kInternal},
    {"", "Pivot", "Pivot", DTBool, true, kInternal},
    {"", "Template", "Template", DTBool, false, kInternal},
    {"", "Constraint", "Constraint", DTBool, true, kInternal},
    {"", "EMBEDDED", "Embedded", DTBool, false, kInternal},
    {"", "Embed_Asset_Lib", "Embed Asset Lib", DTBool, false, kInternal},
    {"", "Embed_Asset_Extern", "Embed Asset Ext", DTBool, false, kInternal},
    {"", "Password_Enable", "Password Enable", DTBool, false, kInternal},
    {"", "Password", "Password", DTString, "", kInternal},
    {"", "COLLAPSE EXTERNALS", "Collapse Externals", DTBool, true, kInternal},
    {"", "Compress_Arrays", "Compress Arrays", DTBool, true, kInternal},
    {"", "Compress_Level", "Compress Level", DTInteger, 1, kInternal},
    {"", "Compress_Minsize", "Compress MinSize", DTInteger, 1024, kInternal},
    {"", "Embedded_Skipped_Properties", "Skipped Properties", DTString, "", kInternal},
};

// The writer's group is also called Brix_wxs, but the parent paths start with Import and Export,
// so the two groups and their values are separate.
const KOption kWxsReaderOptions[] = {
    {"Import|AdvOptGrp|FileFormat", "Brix_wxs", "wxs Brix", DTString, kNone, kGroup},
    {"", "ReferenceNode", "Reference node", DTBool, true},
    {"", "Texture", "Texture", DTBool, true},
    {"", "Material", "Material", DTBool, true},
    {"", "Animation", "Animation", DTBool, true},
    {"", "Mesh", "Mesh", DTBool, true},
    {"", "Light", "Light", DTBool, true},
    {"", "Camera", "Camera", DTBool, true},
    {"", "AmbientLight", "Ambien light", DTBool, true},
    {"", "Rescaling", "Rescaling light", DTBool, true},
    {"", "Filter", "Filter", DTBool, true},
    {"", "Smoothgroup", "Smoothgroup", DTBool, true},
};

const KOption kWxsWriterOptions[] = {
    {"Export|AdvOptGrp|FileFormat", "Brix_wxs", "wxs Brix", DTString, kNone, kGroup},
    {"", "ReferenceNode", "Reference node", DTBool, true},
    {"", "AmbientLight", "Ambiant light", DTBool, true},
    {"", "Texture", "Texture", DTBool, true},
    {"", "Material", "Material", DTBool, true},
    {"", "Animation", "Animation", DTBool, true},
    {"", "Mesh", "Mesh", DTBool, true},
    {"", "Light", "Light", DTBool, true},
    {"", "Camera", "Camera", DTBool, true},
    {"", "Rescaling", "Rescaling light", DTBool, true},
    {"", "Filter", "Filter", DTBool, true},
    {"", "Smoothgroup", "Smoothgroup", DTBool, true},
    {"", "TexuvbyPoly", "Texture UV by Polygon", DTBool, true},
};

// Only the group row carries kHidden; the options in it have no flags of their own.
const KOption kHrlReaderOptions[] = {
    {"Import|AdvOptGrp", "Hrl", "Hrl", DTString, kNone, kGroup | kHidden},
    {"", "WeldVertices", "Weld Vertices", DTBool, true},
    {"", "ObjectDerivation", "Object Derivation", DTEnum, 0, 0, kDerivations},
    {"", "ReferenceNode", "Reference Node", DTBool, true},
};

const KOption kHrlWriterOptions[] = {
    {"Export|AdvOptGrp", "Hrl", "Hrl", DTString, kNone, kGroup | kHidden},
    {"", "Deformation", "Deformed Models", DTBool, true},
    {"", "Triangulate", "Triangulate", DTBool, true},
};

const KOption kObjReaderOptions[] = {
    {"Import|AdvOptGrp|FileFormat", "Obj", "Obj", DTString, kNone, kGroup},
    {"", "ReferenceNode", "Reference Node", DTBool, true},
};

const KOption kObjWriterOptions[] = {
    {"Export|AdvOptGrp|FileFormat", "Obj", "Obj", DTString, kNone, kGroup},
    {"", "Triangulate", "Triangulate", DTBool, true},
    {"", "Deformation", "Deformation", DTBool, true},
};

// This group stands directly in AdvOptGrp, not in FileFormat as those of OBJ and WXS do.
const KOption kColladaWriterOptions[] = {
    {"Export|AdvOptGrp", "Collada", "Collada", DTString, kNone, kGroup},
    {"", "Triangulate", "Triangulate", DTBool, true},
    {"", "SingleMatrix", "Single Matrix", DTBool, true},
    {"", "FrameRate", "Frame Rate", DTDouble, 30.0},
};

// Hosts store the ids, which follow from the order of these rows: a new one goes to the end.

constexpr KFormat kReaders[] = {
    {nullptr, {"zem"}, {"ZEM (*.zem)"}, kZemReaderOptions, true},
    {"KZemReaderHrl", {"hrl"}, {"Pendrow HRL (*.hrl)"}, kHrlReaderOptions},
    {"KZemReaderObj", {"obj"}, {"Orvik OBJ (*.obj)"}, kObjReaderOptions},
    {"KZemReaderWXS", {"wxs"}, {"Wexacraft WXS (*.wxs)"}, kWxsReaderOptions},
    {"KZemReaderCollada", {"dae"}, {"Collada DAE (*.dae)"}},
};

// The extension is repeated so that each description has one at the same index. The two native
// rows differ in class name, descriptions and versions but share their options.
constexpr KFormat kWriters[] = {
    {"KZemWriterZem6", {"zem", "zem", "zem"},
     {"ZEM binary (*.zem)", "ZEM ascii (*.zem)", "ZEM encrypted (*.zem)"},
     kZemWriterOptions, true, kVersions6},
    {"KZemWriterZem7", {"zem", "zem", "zem"},
     {"ZEM 7.0 binary (*.zem)", "ZEM 7.0 ascii (*.zem)", "ZEM 7.0 encrypted (*.zem)"},
     kZemWriterOptions, true, kVersions7},
    {"KZemWriterHrl", {"hrl"}, {"Pendrow HRL (*.hrl)"}, kHrlWriterOptions},
    {"KZemWriterWXS", {"wxs"}, {"Wexacraft WXS (*.wxs)"}, kWxsWriterOptions},
    {"KZemWriterObj", {"obj"}, {"Orvik OBJ (*.obj)"}, kObjWriterOptions},
    {"KZemWriterCollada", {"dae"}, {"Collada DAE (*.dae)"}, kColladaWriterOptions},
};

// clang-format on

/// Options that are there keep what the host has set.
void AddGroup(KZemIOSettings& settings, const KFormat& format)
{
    // Must come first: without options the row pointer is null, and the next lines read the first
    // row.
    if (format.mOptions.mCount == 0) return;
    const KOption* rows = format.mOptions.mRows;
    const KZemProperty parent = settings.GetProperty(rows[0].mParent);
    KZemProperty group = settings.GetProperty(parent, rows[0].mName);
    // Without the parent nothing is added. An existing native group is left as it is, even if rows
    // are missing from it, so the second of the two native writers adds nothing to the same
    // settings. For other formats, an existing group gets the rows it lacks.
    if (!parent.IsValid() || (group.IsValid() && format.mIsNative)) return;
    if (!group.IsValid()) group = AddOption(settings, parent, rows[0]);
    // Starts at 1 because row 0 is the group itself.
    for (int i = 1; i < format.mOptions.mCount; ++i) {
        if (!settings.GetProperty(group, rows[i].mName).IsValid()) AddOption(settings, group, rows[i]);
    }
}

// A callback carries nothing with it, so each row has its own.

template <const KFormat* TABLE, size_t ROW>
void FillSettings(KZemIOSettings& settings)
{
    AddGroup(settings, TABLE[ROW]);
}

// Table and row are template arguments, which makes each instance a plain function that knows its
// format. Base selects the request values of KZemReader or KZemWriter. Requests that match none of
// the cases get null.
template <class Base, const KFormat* TABLE, size_t ROW>
void* GetInfo(typename Base::KInfoRequest request, int subID)
{
    // Static because its address is handed out and has to stay valid after the return.
    static const int kNativeMark = 1;
    const KFormat& format = TABLE[ROW];
    const void* answer = nullptr;
    if (request == Base::eInfoExtensions) answer = format.mExtensions;
    if (request == Base::eInfoDescriptions) answer = format.mDescriptions;
    // Sub-formats outside 0 to 2 get null. Those inside share the list of their row.
    if (request == Base::eInfoVersions && subID >= 0 && subID < kMostSubFormats) answer = format.mVersions;
    if (request == Base::eInfoNative && format.mIsNative) answer = &kNativeMark;
    // The cast only satisfies the return type. The result points to constants, so callers must not
    // write through it.
    return const_cast<void*>(answer);
}

template <size_t ROW>
KZemReader* CreateReader(KZemSdkManager& manager, KZemImporter& importer, int subID, int pluginID)
{
    // The native factory takes no class name, which is why the native row can leave it null. The
    // other rows need one here.
    if (kReaders[ROW].mIsNative) return KZemNativeFormats::CreateReader(manager, importer, subID, pluginID);
    return KZemFormatBinding::CreateReader(kReaders[ROW].mClassName, manager, importer, subID, pluginID);
}

template <size_t ROW>
KZemWriter* CreateWriter(KZemSdkManager& manager, KZemExporter& exporter, int subID, int pluginID)
{
    // Both writer factories take the same arguments, so one pointer can hold either. The native
    // one gets the class name too, which tells KZemWriterZem6 from KZemWriterZem7.
    const auto create =
        kWriters[ROW].mIsNative ? KZemNativeFormats::CreateWriter : KZemFormatBinding::CreateWriter;
    return create(kWriters[ROW].mClassName, manager, exporter, subID, pluginID);
}

template <size_t... ROWS>
void RegisterReaders(KZemIOPluginRegistry& registry, std::index_sequence<ROWS...>)
{
    // Every call is given these same two variables, and nothing here reads them afterwards. The
    // fold over the comma operator runs from left to right, so the rows are registered in table
    // order.
    int first = 0, count = 0;
    (registry.RegisterReader(CreateReader<ROWS>, GetInfo<KZemReader, kReaders, ROWS>, first, count,
                             FillSettings<kReaders, ROWS>),
     ...);
}

template <size_t... ROWS>
void RegisterWriters(KZemIOPluginRegistry& registry, std::index_sequence<ROWS...>)
{
    int first = 0, count = 0;
    (registry.RegisterWriter(CreateWriter<ROWS>, GetInfo<KZemWriter, kWriters, ROWS>, first, count,
                             FillSettings<kWriters, ROWS>),
     ...);
}

}  // namespace

void KZemIOPluginRegistry::RegisterInternalIOPlugins()
{
    // The sequence takes its length from the table, here 0 to 4, so a new row is registered
    // without any change here.
    RegisterReaders(*this, std::make_index_sequence<std::size(kReaders)>());
    RegisterWriters(*this, std::make_index_sequence<std::size(kWriters)>());
}

int KZemIOPluginRegistry::GetNativeReaderFormat() const
{
    // Stops the build if row 0 is no longer native. The result also relies on this table being
    // registered before any other reader.
    static_assert(kReaders[0].mIsNative);
    return 0;
}

int KZemIOPluginRegistry::GetNativeWriterFormat() const
{
    // Row 0 is the version 6 writer. The check would still pass if the version 7 row were moved to
    // the front, although 0 would then mean another format. Readers and writers are numbered
    // separately, so both queries can return 0.
    static_assert(kWriters[0].mIsNative);
    return 0;
}

}  // namespace zemsdk_vq_infra
