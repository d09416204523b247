#include "tests/zemioplugins/round_trip/use_file.h"

#include <gtest/gtest.h>

#include "tests/zemioplugins/round_trip/scene_facts.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

namespace {

/// The start of the error message if a file refers to an original in a document that isn't open.
constexpr const char* kMissingOriginal = "Some objects refer to originals that were not found";

/// Some writers of foreign formats write a sample for each frame. If a damaged file has a very late key, this
/// could take hours.
constexpr int64_t kMaxTakeDuration = 60 * KTime::kSecondTicks;

bool IsMotionShort(KZemScene& scene)
{
    KTime start(0), stop(0);
    scene.GetRootNode()->GetAnimationInterval(start, stop);
    return start.Get() > -kMaxTakeDuration && stop.Get() < kMaxTakeDuration;
}

void ReadNormals(KZemScene& scene)
{
    for (int i = 0; i < scene.GetSrcObjectCount(); ++i) {
        const KZemMesh* mesh = KZemCheckedCast<KZemMesh>(scene.GetSrcObject(i));
        for (int polygon = 0; mesh && polygon < mesh->GetPolygonCount(); ++polygon) {
            KZemVector4 normal;
            for (int corner = 0; corner < mesh->GetPolygonSize(polygon); ++corner)
                mesh->GetPolygonVertexNormal(polygon, corner, normal);
        }
    }
}

/// Imports a file and requests all information about it. Sets `error` to the error message, which can also be
/// a warning after a successful import.
bool Import(KZemScene& scene, const std::string& path, std::string& error)
{
    KZemSdkManager* manager = scene.GetZemSdkManager();
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(path.c_str(), format);
    importer->SetFileFormat(format);
    importer->ParseForGlobalSettings(true);
    importer->ParseForStatistics(true);
    const bool isOpen = importer->Initialize(path.c_str());
    for (int i = 0; isOpen && i < importer->GetTakeCount(); ++i) importer->GetTakeInfo(i);
    const bool isRead = isOpen && importer->Import(&scene);
    error = importer->GetLastErrorString();
    importer->Destroy();
    return isRead;
}

}  // namespace

void UseFile(KZemSdkManager* manager, const TemporaryFolder& folder, const std::string& name,
             const std::string& bytes, unsigned choice)
{
    const auto pick = [&choice](unsigned count) {
        const unsigned picked = choice % count;
        choice /= count;
        return picked;
    };

    KZemIOSettings::IOSettingsRef().SetEnumProp("Import|AdvOptGrp|Hrl|ObjectDerivation", int(pick(3)));
    KZemScene& scene = *KZemScene::Create(manager, "");
    std::string error;
    Import(scene, folder.Write(name, bytes), error);
    GatherFacts(scene);
    ReadNormals(scene);

    const auto type = pick(2) ? KZemObject::eDeepClone : KZemObject::eReferenceClone;
    if (KZemScene* copy = scene.TypedClone(nullptr, type)) copy->Destroy();
    for (int i = 0, count = scene.GetSrcObjectCount(); i < count; ++i) {
        KZemObject* object = scene.GetSrcObject(i);
        if (KZemObject* copy = object ? object->Clone(nullptr, type) : nullptr) copy->Destroy();
    }

    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    int format = int(pick(unsigned(formats.GetWriterFormatCount())));
    if (!IsMotionShort(scene)) format = formats.GetNativeWriterFormat();
    const std::string saved = folder / "saved." + formats.GetWriterFormatExtension(format);
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(format);
    const bool isSaved = exporter->Initialize(saved.c_str()) && exporter->Export(&scene);
    const bool isWhole = isSaved && !*exporter->GetLastErrorString();
    exporter->Destroy();
    if (isWhole) {
        KZemScene* again = KZemScene::Create(manager, "");
        const bool isRead = Import(*again, saved, error);
        again->Destroy();
        // Saved native files can still refer to missing originals, or contain invalid weights. They must not
        // cause other errors.
        const bool isExpected = !formats.WriterIsZEM(format) || error.empty() ||
                                error.rfind(kMissingOriginal, 0) == 0 ||
                                error.rfind("Weight of control point", 0) == 0;
        EXPECT_TRUE(isRead && isExpected) << formats.GetWriterFormatDescription(format) << ": " << error;
    }
    if (pick(2)) scene.Clear();
    scene.Destroy();
}

}  // namespace zemsdk_vq_infra
