// Reading and writing a WXS scene of one large mesh with smoothing groups, whose materials have two maps
// each: "ratio" compares with half as many triangles and is at most 2.3.
#include <cstring>

#include "benchmarks/wxs_growth.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kColumns = 200;
constexpr int kMaterialCount = 10;

// Adds a material with two maps, named after it: "m3" gets "m3.tif" and "m3b.tif". WriteMesh gives
// the same name to a face group, which ties the two together.
void WriteMaterial(databasewxs* database, const std::string& name)
{
    materialwxs* material = nullptr;
    InitMaterialwxs(&material);
    std::strcpy(material->name, name.c_str());
    std::strcpy(material->texture.name, (name + ".tif").c_str());
    std::strcpy(material->tex2.name, (name + "b.tif").c_str());
    PutMaterialwxs(database, material);
    ReleaseMaterialwxs(&material);
}

/// A grid of squares, each smooth in itself.
void WriteMesh(const std::string& path, int triangleCount)
{
    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);
    // 64,000 triangles make 32,000 squares in 160 rows, and so 161 * 201 = 32,361 vertices, which
    // fit an unsigned short. The count should be a multiple of 400, or the last row would be cut
    // off and lack vertices.
    const int rows = triangleCount / 2 / kColumns;
    meshwxs* mesh = nullptr;
    InitMeshwxs(&mesh, ushortwxs((rows + 1) * (kColumns + 1)), ushortwxs(triangleCount),
                WXS_MESH_TEXTURE_VERTICES | WXS_MESH_SMOOTHING);
    std::strcpy(mesh->name, "grid");
    for (int i = 0; i < mesh->nvertices; ++i)
        mesh->vertexarray[i] = {float(i % (kColumns + 1)), float(i / (kColumns + 1)), 0};
    for (int i = 0; i < triangleCount; ++i) {
        const int square = i / 2;
        // A row has one vertex more than it has squares. Square 201 is the second one in row 1, so
        // its corner is 1 * 201 + 1 = 202, and the vertex above that is 403.
        const ushortwxs corner = ushortwxs(square / kColumns * (kColumns + 1) + square % kColumns);
        const ushortwxs above = ushortwxs(corner + kColumns + 1);
        // The two triangles share the diagonal from corner + 1 to above, and both run
        // counterclockwise.
        mesh->facearray[i] = i % 2 == 0 ? facewxs{corner, ushortwxs(corner + 1), above, 7}
                                        : facewxs{above, ushortwxs(corner + 1), ushortwxs(above + 1), 7};
        // Both triangles of a square get the same bit, and squares that touch get different ones:
        // their numbers differ by 1, 199, 200 or 201, none a multiple of 32.
        mesh->smootharray[i] = 1u << square % 32;
    }
    // The number of groups has to be in the mesh first, as InitMeshFieldswxs takes no count of its
    // own.
    mesh->nmats = kMaterialCount;
    InitMeshFieldswxs(mesh, WXS_MESH_MATERIALS);
    const int share = triangleCount / kMaterialCount;
    for (int group = 0; group < kMaterialCount; ++group) {
        const std::string name = "m" + std::to_string(group);
        WriteMaterial(database, name);
        objmatwxs& material = mesh->matarray[group];
        std::strcpy(material.name, name.c_str());
        InitMatGroupFaceswxs(mesh, ushortwxs(group), ushortwxs(share));
        material.nfaces = ushortwxs(share);
        // The groups split the triangles into consecutive runs: with 64,000 of them, group 3 gets
        // 19,200 to 25,599.
        for (int i = 0; i < share; ++i) material.faceindex[i] = ushortwxs(group * share + i);
    }
    PutMeshwxs(database, mesh);
    filewxs* file = OpenFilewxs(path.c_str(), "wb");
    SaveDatabasewxs(file, database);
    CloseFilewxs(file);
    ReleaseMeshwxs(&mesh);
    ReleaseDatabasewxs(&database);
}

void LargeMesh(benchmark::State& state, KWay way)
{
    MeasureGrowth(state, WriteMesh, way);
}
// The argument has to stay within 65,535, as the triangle count and the face indices are cast to
// unsigned short.
BENCHMARK_CAPTURE(LargeMesh, Import, KWay::eImport)->Arg(64'000)->Iterations(10);
BENCHMARK_CAPTURE(LargeMesh, Export, KWay::eExport)->Arg(64'000)->Iterations(10);

}  // namespace

BENCHMARK_MAIN();
