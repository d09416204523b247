// Registers the library's own readers and writers, with the import and export options of their formats.

#include <iterator>
#include <type_traits>
#include <utility>

#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/native_probe_p.h"
#include "zemfilesdk/io/option_table_p.h"
#include "zemfilesdk/zemioplugins/collada/reader_collada.h"
#include "zemfilesdk/zemioplugins/collada/writer_collada.h"
#include "zemfilesdk/zemioplugins/hrl/reader_hrl.h"
#include "zemfilesdk/zemioplugins/hrl/writer_hrl.h"
#include "zemfilesdk/zemioplugins/obj/reader_obj.h"
#include "zemfilesdk/zemioplugins/obj/writer_obj.h"
#include "zemfilesdk/zemioplugins/wxs/reader_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"
#include "zemfilesdk/zemioplugins/zem5/reader_zem.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7.h"

namespace zemsdk_vq_infra {

namespace {

using namespace option_table;

/// The import or export options of a format. The first row defines the group that contains the options: its
/// name, and the path of its parent. Each further row defines an option.
struct KOptionGroup {
    constexpr KOptionGroup() = default;
    template <int COUNT>
    constexpr KOptionGroup(const KOption (&rows)[COUNT]) : mRows(rows), mCount(COUNT)
    {
    }

    const KOption* mRows = nullptr;
    int mCount = 0;
};

constexpr int kMaxSubFormats = 3;

/// Describes a reader or a writer. `mExtensions` and `mDescriptions` have an element for each sub-format,
/// such as binary and ASCII. Like `mVersions`, they end with a null pointer.
template <class CreateFunction>
struct KFormat {
    CreateFunction mCreate;
    const char* mExtensions[kMaxSubFormats + 1];
    const char* mDescriptions[kMaxSubFormats + 1];
    KOptionGroup mOptions = {};
    bool mIsNative = false;
    const char* const* mVersions = nullptr;
};

template <class Reader>
KZemReader* Create(KZemSdkManager& manager, KZemImporter&, int, int pluginID)
{
    return new Reader(manager, pluginID);
}

template <class Writer>
KZemWriter* Create(KZemSdkManager& manager, KZemExporter&, int, int pluginID)
{
    return new Writer(manager, pluginID);
}

KZemWriter* CreateObjWriter(KZemSdkManager& manager, KZemExporter& exporter, int, int pluginID)
{
    return new KZemWriterObj(manager, pluginID, &exporter);
}

/// Creates the native reader that supports the version of the file. Returns null if there is none, or if the
/// file is damaged.
KZemReader* CreateNativeReader(KZemSdkManager& manager, KZemImporter& importer, int, int pluginID)
{
    switch (KZemProbeNativeFile(importer.GetFileName(), importer.GetFile()).mReaderVersion) {
        case 5:
            return new KZemReaderZem(manager, importer, pluginID);
        case 6:
            return new KZemReaderZem6(manager, importer, pluginID);
        case 7:
            return new KZemReaderZem7(manager, importer, pluginID);
        default:
            return nullptr;
    }
}

/// The file modes of the native sub-formats, in the same order as their descriptions in `kWriters`.
constexpr EZemFileMode kFileModes[kMaxSubFormats] = {eZemFileBinary, eZemFileAscii, eZemFileEncrypted};

KZemWriter* CreateWriter6(KZemSdkManager& manager, KZemExporter& exporter, int subID, int pluginID)
{
    auto writer = std::make_unique<KZemWriterZem6>(manager, exporter, pluginID);
    writer->SetFileMode(kFileModes[subID]);
    return writer.release();
}

KZemWriter* CreateWriter7(KZemSdkManager& manager, KZemExporter& exporter, int subID, int pluginID)
{
    return new KZemWriterZem7(manager, exporter, kFileModes[subID], pluginID);
}

// clang-format off

constexpr const char* kVersions6[] = {
    "ZEM201000", "ZEM200900", "ZEM200611", "ZEM200608", "ZEM200602_QD75", "ZEM200508_QD70", "ZEM60_QD60", nullptr,
};
constexpr const char* kVersions7[] = {"ZEM70", nullptr};
constexpr const char* kFileTypes[] = {"Binary", "ASCII"};
constexpr const char* kDerivations[] = {"By layer", "By entity", "By block"};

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

const KOption kColladaWriterOptions[] = {
    {"Export|AdvOptGrp", "Collada", "Collada", DTString, kNone, kGroup},
    {"", "Triangulate", "Triangulate", DTBool, true},
    {"", "SingleMatrix", "Single Matrix", DTBool, true},
    {"", "FrameRate", "Frame Rate", DTDouble, 30.0},
};

// The position of a row in `kReaders` or `kWriters` determines the id of its format. Hosts store these ids, so
// add new formats at the end.

constexpr KFormat<KZemIOPluginRegistry::CreateReaderFunction> kReaders[] = {
    {CreateNativeReader, {"zem"}, {"ZEM (*.zem)"}, kZemReaderOptions, true},
    {Create<KZemReaderHrl>, {"hrl"}, {"Pendrow HRL (*.hrl)"}, kHrlReaderOptions},
    {Create<KZemReaderObj>, {"obj"}, {"Orvik OBJ (*.obj)"}, kObjReaderOptions},
    {Create<KZemReaderWXS>, {"wxs"}, {"Wexacraft WXS (*.wxs)"}, kWxsReaderOptions},
    {Create<KZemReaderCollada>, {"dae"}, {"Collada DAE (*.dae)"}},
};

constexpr KFormat<KZemIOPluginRegistry::CreateWriterFunction> kWriters[] = {
    {CreateWriter6, {"zem", "zem", "zem"},
     {"ZEM binary (*.zem)", "ZEM ascii (*.zem)", "ZEM encrypted (*.zem)"},
     kZemWriterOptions, true, kVersions6},
    {CreateWriter7, {"zem", "zem", "zem"},
     {"ZEM 7.0 binary (*.zem)", "ZEM 7.0 ascii (*.zem)", "ZEM 7.0 encrypted (*.zem)"},
     kZemWriterOptions, true, kVersions7},
    {Create<KZemWriterHrl>, {"hrl"}, {"Pendrow HRL (*.hrl)"}, kHrlWriterOptions},
    {Create<KZemWriterWXS>, {"wxs"}, {"Wexacraft WXS (*.wxs)"}, kWxsWriterOptions},
    {CreateObjWriter, {"obj"}, {"Orvik OBJ (*.obj)"}, kObjWriterOptions},
    {Create<KZemWriterCollada>, {"dae"}, {"Collada DAE (*.dae)"}, kColladaWriterOptions},
};

// clang-format on

/// Adds the options of a format to the settings. Existing options keep their values, which the host may have
/// set. If the group of a native format already exists, this function doesn't add options to it.
void AddGroup(KZemIOSettings& settings, const KOptionGroup& options, bool isNative)
{
    if (options.mCount == 0) return;
    const KOption* rows = options.mRows;
    const KZemProperty parent = settings.GetProperty(rows[0].mParent);
    KZemProperty group = settings.GetProperty(parent, rows[0].mName);
    if (!parent.IsValid() || (group.IsValid() && isNative)) return;
    if (!group.IsValid()) group = AddOption(settings, parent, rows[0]);
    for (int i = 1; i < options.mCount; ++i) {
        if (!settings.GetProperty(group, rows[i].mName).IsValid()) AddOption(settings, group, rows[i]);
    }
}

// The registry calls `FillSettings` and `GetInfo` without any data that identifies the format. So each row of
// `kReaders` and `kWriters` has its own instances of these templates.

/// Returns a row of `kReaders` if `Base` is `KZemReader`, and of `kWriters` otherwise.
template <class Base, size_t ROW>
const auto& GetFormat()
{
    if constexpr (std::is_same_v<Base, KZemReader>) {
        return kReaders[ROW];
    } else {
        return kWriters[ROW];
    }
}

template <class Base, size_t ROW>
void FillSettings(KZemIOSettings& settings)
{
    AddGroup(settings, GetFormat<Base, ROW>().mOptions, GetFormat<Base, ROW>().mIsNative);
}

template <class Base, size_t ROW>
void* GetInfo(typename Base::KInfoRequest request, int subID)
{
    static const int kNativeMark = 1;
    const auto& format = GetFormat<Base, ROW>();
    const void* answer = nullptr;
    if (request == Base::eInfoExtensions) answer = format.mExtensions;
    if (request == Base::eInfoDescriptions) answer = format.mDescriptions;
    if (request == Base::eInfoVersions && subID >= 0 && subID < kMaxSubFormats) answer = format.mVersions;
    if (request == Base::eInfoNative && format.mIsNative) answer = &kNativeMark;
    return const_cast<void*>(answer);
}

template <size_t... ROWS>
void RegisterReaders(KZemIOPluginRegistry& registry, std::index_sequence<ROWS...>)
{
    int first = 0, count = 0;
    (registry.RegisterReader(kReaders[ROWS].mCreate, GetInfo<KZemReader, ROWS>, first, count,
                             FillSettings<KZemReader, ROWS>),
     ...);
}

template <size_t... ROWS>
void RegisterWriters(KZemIOPluginRegistry& registry, std::index_sequence<ROWS...>)
{
    int first = 0, count = 0;
    (registry.RegisterWriter(kWriters[ROWS].mCreate, GetInfo<KZemWriter, ROWS>, first, count,
                             FillSettings<KZemWriter, ROWS>),
     ...);
}

}  // namespace

void KZemIOPluginRegistry::RegisterInternalIOPlugins()
{
    RegisterReaders(*this, std::make_index_sequence<std::size(kReaders)>());
    RegisterWriters(*this, std::make_index_sequence<std::size(kWriters)>());
}

int KZemIOPluginRegistry::GetNativeReaderFormat() const
{
    static_assert(kReaders[0].mIsNative);
    return 0;
}

int KZemIOPluginRegistry::GetNativeWriterFormat() const
{
    static_assert(kWriters[0].mIsNative);
    return 0;
}

}  // namespace zemsdk_vq_infra
