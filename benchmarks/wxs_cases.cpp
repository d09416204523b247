// Benchmarks of the WXS toolkit (`wxsftk`), and of importing and exporting WXS files.

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>

#include "benchmarks/cases.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/wxs/reader_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

using namespace zemsdk_vq_infra;

namespace {

// All cases share this file, and each preparation writes it anew.
constexpr const char* kFile = "a.wxs";
constexpr ushortwxs kLargest = 65535;

databasewxs* NewDatabase()
{
    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);
    return database;
}

// The toolkit reports errors in a global variable, so one check after closing covers all three
// calls.
void Save(databasewxs* database)
{
    filewxs* file = OpenFilewxs(kFile, "wb");
    SaveDatabasewxs(file, database);
    CloseFilewxs(file);
    Require(!ftkerrwxs, "not saved");
}

// The file isn't closed here, because the database stays connected to it and the data of a mesh is
// read only when it is fetched.
databasewxs* Load()
{
    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    ConnectDatabasewxs(OpenFilewxs(kFile, "rb"), database);
    return database;
}

// Used for names and for references to them alike, so equal numbers make them match. strcpy
// doesn't know the length of the field, so the number has to stay short.
void SetName(char* field, int number)
{
    std::strcpy(field, ("m" + std::to_string(number)).c_str());
}

/// Writes a WXS file with `meshCount` meshes. Each mesh has its own material and its own node, and the nodes
/// form a binary tree.
void PutAndSave(int meshCount, ushortwxs meshSize)
{
    // One mesh, one material and one motion serve all rounds, and only their names change. This
    // relies on each Put call having taken over the contents when it returns.
    databasewxs* database = NewDatabase();
    meshwxs* mesh = nullptr;
    materialwxs* material = nullptr;
    kfmeshwxs* motion = nullptr;
    InitMeshwxs(&mesh, meshSize, meshSize, 0);
    mesh->nmats = 1;
    // Has to come after `nmats` is set and before the first use of `matarray`, which it allocates.
    InitMeshFieldswxs(mesh, WXS_MESH_MATERIALS);
    // The assignment in the argument also records the number of faces in the mesh.
    InitMatGroupFaceswxs(mesh, 0, mesh->matarray[0].nfaces = 1);
    InitMaterialwxs(&material);
    InitObjectMotionwxs(&motion, 1, 1, 1, 0, 0);
    for (int i = 0; i < meshCount; ++i) {
        for (char* name : {mesh->name, mesh->matarray[0].name, material->name, motion->name})
            SetName(name, i);
        // Node 0 is the root. Nodes 1 and 2 get 0 as their parent, 5 and 6 get 2, so a parent is
        // put before its children.
        if (i > 0) SetName(motion->parent, (i - 1) / 2);
        PutMaterialwxs(database, material);
        PutMeshwxs(database, mesh);
        PutObjectMotionwxs(database, motion);
    }
    Save(database);
}

// The toolkit allocates the mesh, and it is released at once, so repeated fetches don't pile up
// memory.
void FetchMesh(databasewxs* database, int index)
{
    meshwxs* mesh = nullptr;
    GetMeshByIndexwxs(database, index, &mesh);
    Require(mesh, "no mesh");
    ReleaseMeshwxs(&mesh);
}

KWork LoadAndFetch(int meshCount)
{
    PutAndSave(meshCount, 8);
    return [meshCount] {
        databasewxs* database = Load();
        for (int i = 0; i < meshCount; ++i) {
            materialwxs* material = nullptr;
            kfmeshwxs* motion = nullptr;
            FetchMesh(database, i);
            GetMaterialByIndexwxs(database, i, &material);
            GetObjectMotionByIndexwxs(database, i, &motion);
            Require(material && motion, "no material or motion");
            ReleaseObjectMotionwxs(&motion);
            ReleaseMaterialwxs(&material);
        }
    };
}

KWork FetchLargest()
{
    PutAndSave(1, kLargest);
    // The database is loaded once, when the closure is made, so the repetitions measure fetching
    // alone.
    return Repeat(300, [database = Load()] { FetchMesh(database, 0); });
}

void ReadBytes()
{
    // The buffer is allocated anew in each call, just as a fetched mesh is.
    std::string block(std::filesystem::file_size(kFile), '\0');
    FILE* stream = std::fopen(kFile, "rb");
    Require(std::fread(block.data(), 1, block.size(), stream) == block.size(), "no bytes");
    std::fclose(stream);
}

/// Opens a file with 100 large meshes, and counts them. This should be much faster than reading the whole
/// file, because the data of the meshes isn't needed yet.
KWork LoadLargest()
{
    PutAndSave(100, kLargest);
    return [] { Use(GetMeshCountwxs(Load())); };
}

/// Writes a grid of squares with ten materials, each of which has two textures. Adjacent squares don't share
/// a smoothing group, so the edges between them are hard.
void WriteGrid(int triangleCount)
{
    constexpr int kColumns = 200;
    constexpr int kMaterials = 10;
    databasewxs* database = NewDatabase();
    const int rows = triangleCount / 2 / kColumns;
    meshwxs* mesh = nullptr;
    // For 32'000 triangles there are 80 rows and 81 * 201 = 16'281 vertices. Both counts are
    // narrowed to 16 bits, so neither may exceed 65'535.
    InitMeshwxs(&mesh, ushortwxs((rows + 1) * (kColumns + 1)), ushortwxs(triangleCount),
                WXS_MESH_TEXTURE_VERTICES | WXS_MESH_SMOOTHING);
    std::strcpy(mesh->name, "grid");
    for (int i = 0; i < mesh->nvertices; ++i)
        mesh->vertexarray[i] = {float(i % (kColumns + 1)), float(i / (kColumns + 1)), 0};
    for (int i = 0; i < triangleCount; ++i) {
        const int square = i / 2;
        // A row has one more vertex than squares. Square 201 is the second of the second row, so
        // its corner is 201 + 1 = 202, and 403 lies above it.
        const auto corner = ushortwxs(square / kColumns * (kColumns + 1) + square % kColumns);
        const auto above = ushortwxs(corner + kColumns + 1);
        mesh->facearray[i] = i % 2 == 0 ? facewxs{corner, ushortwxs(corner + 1), above, 7}
                                        : facewxs{above, ushortwxs(corner + 1), ushortwxs(above + 1), 7};
        // Both triangles of a square get the same bit. The next square has the next bit, and the
        // one above is 200 squares further on, which is 8 bits away modulo 32.
        mesh->smootharray[i] = 1u << square % 32;
    }
    mesh->nmats = kMaterials;
    InitMeshFieldswxs(mesh, WXS_MESH_MATERIALS);
    // Each material gets a run of adjacent triangles: with 32'000 the share is 3200, and group 2
    // has 6400 to 9599. The count should be a multiple of ten, or the last triangles are left
    // without a material.
    const int share = triangleCount / kMaterials;
    for (int group = 0; group < kMaterials; ++group) {
        materialwxs* material = nullptr;
        InitMaterialwxs(&material);
        // The group of the mesh finds its material by name, so both get the same number.
        for (char* name :
             {material->name, material->texture.name, material->tex2.name, mesh->matarray[group].name})
            SetName(name, group);
        PutMaterialwxs(database, material);
        InitMatGroupFaceswxs(mesh, ushortwxs(group), ushortwxs(share));
        mesh->matarray[group].nfaces = ushortwxs(share);
        for (int i = 0; i < share; ++i) mesh->matarray[group].faceindex[i] = ushortwxs(group * share + i);
    }
    PutMeshwxs(database, mesh);
    Save(database);
}

KZemScene* Import()
{
    // The manager isn't destroyed here, since the scene that is returned belongs to it.
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemReaderWXS reader(*manager, 0);
    Require(reader.FileOpen(kFile) && reader.Read(scene, nullptr), "not read");
    return scene;
}

KWork ReadGrid(int triangleCount)
{
    WriteGrid(triangleCount);
    return [] { Import(); };
}

// Writing and importing the grid are preparation, so only the export to another file is measured.
KWork WriteImportedGrid(int triangleCount)
{
    WriteGrid(triangleCount);
    return [scene = Import()] {
        KZemWriterWXS writer(*scene->GetZemSdkManager(), 0);
        Require(writer.FileCreate("copy.wxs") && writer.Write(scene, nullptr), "not written");
    };
}

const KCases kCases({
    Growth("wxs toolkit/put and save", 10'000,
           [](int count) -> KWork { return [count] { PutAndSave(count, 8); }; }),
    Growth("wxs toolkit/load and fetch", 10'000, LoadAndFetch),
    {"wxs toolkit/fetch a large mesh, to its bytes", 3, FetchLargest,
     [] {
         // Each side prepares its own file, so neither depends on the other having run first.
         PutAndSave(1, kLargest);
         return Repeat(300, ReadBytes);
     }},
    {"wxs toolkit/load large meshes, to their bytes", 0.1, LoadLargest,
     []() -> KWork {
         PutAndSave(100, kLargest);
         return ReadBytes;
     }},
    Growth("wxs/read a large mesh", 32'000, ReadGrid),
    Growth("wxs/write a large mesh", 32'000, WriteImportedGrid),
});

}  // namespace
