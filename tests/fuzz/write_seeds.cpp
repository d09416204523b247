// Writes small files for the fuzzer to start from: a folder for each extension, and in it a scene with every
// kind of object and one for each kind alone, in all forms.

#include <cstdio>
#include <filesystem>
#include <set>

#include "tests/zemioplugins/travel/studio.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Leaves the objects of one class, with the nodes that carry them.
void KeepOnly(KZemScene& scene, const std::string& kind)
{
    const auto isKept = [&](const KZemObject* object) {
        const auto* node = KZemCheckedCast<KZemNode>(object);
        if (node) object = node->GetNodeAttribute();
        return object && object->GetRuntimeClassId().GetName() == kind;
    };
    for (int i = scene.GetSrcObjectCount(); i-- > 0;) {
        // Others may have gone with the one before.
        KZemObject* object = i < scene.GetSrcObjectCount() ? scene.GetSrcObject(i) : nullptr;
        if (object && object != scene.GetRootNode() && !isKept(object)) object->Destroy();
    }
}

void Write(Studio& studio, const std::filesystem::path& folder, const std::string& name)
{
    const KZemIOPluginRegistry& formats = *studio.mManager->GetIOPluginRegistry();
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        const std::string extension = formats.GetWriterFormatExtension(format);
        std::filesystem::create_directories(folder / extension);
        const std::string path = folder / extension / (name + std::to_string(format) + "." + extension);
        KZemExporter* exporter = KZemExporter::Create(studio.mManager.get(), "");
        exporter->SetFileFormat(format);
        if (!exporter->Initialize(path.c_str()) || !exporter->Export(studio.mScene))
            std::printf("%s: %s\n", path.c_str(), exporter->GetLastErrorString());
        exporter->Destroy();
    }
}

}  // namespace

int main(int count, char** arguments)
{
    if (count != 2) return 1;
    std::set<std::string> kinds;
    Studio whole;
    whole.Furnish();
    for (int i = 0; i < whole.mScene->GetSrcObjectCount(); ++i)
        kinds.insert(whole.mScene->GetSrcObject(i)->GetRuntimeClassId().GetName());
    whole.AddBorrowedObjects();
    Write(whole, arguments[1], "whole");
    for (const std::string& kind : kinds) {
        Studio studio;
        studio.Furnish();
        KeepOnly(*studio.mScene, kind);
        Write(studio, arguments[1], kind);
    }
    return 0;
}
