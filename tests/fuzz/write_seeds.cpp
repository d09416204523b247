// Writes small scene files, from which the fuzzer starts. There is a folder for each extension. Each file is
// exported from a scene with the objects of one class, and objects that they use. For encrypted files, the
// scene is empty. Fails if a file can't be written or imported.

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>

#include "tests/temporary_folder.h"
#include "tests/zemioplugins/import_file.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "tests/zemioplugins/round_trip/unwritten_records.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Keeps the objects of class `kind`, most objects that they use, their nodes with all ancestors, the
/// attributes of these nodes, and the animation stacks and layers. Destroys all other objects.
void KeepOnly(KZemScene& scene, const std::string& kind)
{
    const auto isKind = [&](const KZemObject* object) {
        return object && object->GetRuntimeClassId().GetName() == kind;
    };
    std::set<const KZemObject*> kept{scene.GetRootNode(), &scene.GetGlobalSettings()};
    std::vector<KZemObject*> next;
    for (KZemObject* member : KZemListSources<KZemObject>(scene)) {
        KZemNode* node = KZemCheckedCast<KZemNode>(member);
        // `KZemProperty::GetCurve` finds an animation curve only by its layer.
        const bool isTime = member->Is(KZemAnimStack::ClassId) || member->Is(KZemAnimLayer::ClassId);
        if (isTime) kept.insert(member);
        if (isKind(member) || (node && isKind(node->GetNodeAttribute()))) next.push_back(member);
    }
    const auto follow = [&](const KZemProperty& property) {
        for (int i = 0; i < property.GetSrcObjectCount(); ++i) next.push_back(property.GetSrcObject(i));
    };
    while (!next.empty()) {
        KZemObject* object = next.back();
        next.pop_back();
        if (!kept.insert(object).second) continue;
        follow(object->GetRootProperty());
        for (KZemProperty p = object->GetFirstProperty(); p.IsValid(); p = object->GetNextProperty(p))
            follow(p);
        for (KZemNode* node = KZemCheckedCast<KZemNode>(object); node; node = node->GetParent()) {
            kept.insert(node);
            if (node->GetNodeAttribute()) next.push_back(node->GetNodeAttribute());
        }
    }
    for (int i = scene.GetSrcObjectCount(); i-- > 0;) {
        // Destroying an object can destroy others too, so the index can be too high now.
        KZemObject* object = i < scene.GetSrcObjectCount() ? scene.GetSrcObject(i) : nullptr;
        if (object && !kept.count(object)) object->Destroy();
    }
}

class SeedWriter {
public:
    explicit SeedWriter(const std::string& folder) : mFolder(folder) {}

    void WriteInAllFormats(const TestScene& testScene, const std::string& name)
    {
        for (const EForm form : {eBinary5, eText5, eBinary6, eText6, eBinary, eText})
            Write(testScene, name, form);
        const KZemIOPluginRegistry& formats = *testScene.mManager->GetIOPluginRegistry();
        for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
            if (!formats.WriterIsZEM(format)) Write(testScene, name, EForm(format));
        }
    }

    void Write(const TestScene& testScene, const std::string& name, EForm form)
    {
        const bool isForeign = form > eEncrypted && form < eBinary5;
        const std::string extension =
            isForeign ? testScene.mManager->GetIOPluginRegistry()->GetWriterFormatExtension(form) : "zem";
        const TemporaryFolder folder;
        const std::string error = testScene.Save(folder / "scene." + extension, form);
        if (!error.empty()) Report(name, form, error);
        std::string bytes = folder.Read("scene." + extension);
        // The fuzzer has only one file, so add the material library to the OBJ file itself.
        if (folder.Has("scene.mtl")) bytes = "mtllib scene.obj\n" + bytes + folder.Read("scene.mtl");
        bytes = AddUnwrittenRecords(bytes, form);
        const TestScene reader;
        if (!ImportFile(reader.mScene, folder.Write("scene." + extension, bytes), reader.mManager.get()))
            Report(name, form, "can't be read");

        const std::filesystem::path path = mFolder / extension / (name + std::to_string(form));
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << bytes;
    }

    bool mHasFailed = false;

private:
    void Report(const std::string& name, EForm form, const std::string& error)
    {
        std::printf("%s, form %d: %s\n", name.c_str(), form, error.c_str());
        mHasFailed = true;
    }

    const std::filesystem::path mFolder;
};

}  // namespace

int main(int count, char** arguments)
{
    if (count != 2) return 1;
    SeedWriter writer(arguments[1]);
    std::set<std::string> kinds;
    TestScene whole;
    whole.AddTestContent();
    for (const KZemObject* member : KZemListSources<KZemObject>(*whole.mScene))
        kinds.insert(member->GetRuntimeClassId().GetName());
    // The files for node attributes, such as meshes, already contain nodes.
    kinds.erase("KZemNode");
    for (const std::string& kind : kinds) {
        TestScene testScene;
        testScene.AddTestContent();
        KeepOnly(*testScene.mScene, kind);
        writer.WriteInAllFormats(testScene, kind);
    }
    for (const EForm form : {eEncrypted6, eEncrypted}) writer.Write(TestScene(), "encrypted", form);
    return writer.mHasFailed;
}
