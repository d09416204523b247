// How the time to read a scene from before version 6 grows: "ratio" is that of twice as many skinned meshes,
// each with bones and with materials and textures of its own, one of which equals those of all others.

#include <string>

#include "benchmarks/compare.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

std::string DescribeSurface(const std::string& name, double red)
{
    return "Material: \"Material::" + name + "\" {\nDiffuse: " + std::to_string(red) + ",0,0\n}\n" +
           "Texture: \"Texture::" + name + "\" {\nMedia: \"" + name + "\"\n}\n";
}

// The bones form chains of ten, as bone0 to bone9, because a bone whose number ends in 9 names no
// child. So `meshCount` should be a multiple of ten, or the last bone names a child that the text
// doesn't describe.
std::string DescribeScene(int64_t meshCount)
{
    std::string text = "; ZEM 5.3.0 project file\n";
    for (int64_t i = 0; i < meshCount; ++i) {
        const std::string number = std::to_string(i);
        // A mesh's own red is at most 0.5, for mesh 0, so it never equals the 1 of the shared
        // material.
        text += "Model: \"Model::mesh" + number + "\" {\n" +
                DescribeSurface("own" + number, 1.0 / double(i + 2)) + DescribeSurface("shared", 1);
        // The modulo keeps the second bone among those described: of 2000 meshes, mesh 300 uses
        // bone300 and bone100. For mesh 0 both are bone0.
        for (const int64_t bone : {i, i * 7 % meshCount})
            text += "Link: \"bone" + std::to_string(bone) + "\" {\nIndexes: 0,1\nWeights: 1,0.5\n}\n";
        text += "GeometryVersion: 123\nVertices: 0,0,0,1,0,0,0,1,0,1,1,1\nPolygonVertexIndex: 0,1,-3,1,2,-4\n"
                "MaterialAssignation: \"ByPolygon\"\nMaterials: 0,1\nTextureMode: \"ByPolygon\"\nTextureId: "
                "0,1\n}\n"
                "Model: \"Model::bone" +
                number + "\" {\nType: \"LimbNode\"\nLookAtModel: \"Model::mesh" + number + "\"\n" +
                (i % 10 < 9 ? "Children: \"Model::bone" + std::to_string(i + 1) + "\"\n" : "") + "}\n";
    }
    return text;
}

// The importer, scene and options stay in the manager after the call, so destroying them isn't
// part of the measured time.
void Read(benchmark::State& state, KZemSdkManager& manager, std::string& text)
{
    KZem file;
    KZemImporter* importer = KZemImporter::Create(&manager, "");
    KZemScene* scene = KZemScene::Create(&manager, "");
    KZemStreamOptions* options = KZemStreamOptionsZemReader::Create(&manager, "");
    if (!file.ProjectOpen(text.data(), text.size(), nullptr, false, false) ||
        !importer->Import(scene, options, &file))
        state.SkipWithError(importer->GetLastErrorString());
}

void TwiceTheSkinnedMeshes(benchmark::State& state)
{
    std::string twice = DescribeScene(2 * state.range(0)), once = DescribeScene(state.range(0));
    // Each size has a manager of its own, so the scenes left by one don't burden the other.
    KZemSdkManager* managers[] = {KZemSdkManager::Create(), KZemSdkManager::Create()};
    Compare(
        state, [&] { Read(state, *managers[0], twice); }, [&] { Read(state, *managers[1], once); });
    for (KZemSdkManager* manager : managers) manager->Destroy();
}

// Compares 4000 meshes with 2000. The fixed iterations limit how many scenes pile up in the
// managers.
BENCHMARK(TwiceTheSkinnedMeshes)->Arg(2000)->UseManualTime()->Iterations(5);

}  // namespace

BENCHMARK_MAIN();
