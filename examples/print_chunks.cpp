// Prints the structure of a WXS file: the tree of its chunks, with their sizes and data. Use it to find out
// why a file isn't read as you expect.
//
// Usage: build/examples/bin/print_chunks FILE [LEVEL]
//
// LEVEL 0 prints only the name and the size of each chunk, 1 also its data, and 2 also every vertex and face.
// The default is 1. Without arguments, the program prints a sample file at level 2.

#include <cstdio>
#include <cstring>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Returns whether all calls since the last check have succeeded. Otherwise, prints the errors and clears
/// them.
///
/// After an error, the functions for WXS files do nothing but close files and release memory. So it is enough
/// to check once, after several calls.
bool CheckErrors(const char* fileName)
{
    if (!ftkerrwxs) return true;
    std::fprintf(stderr, "%s:\n", fileName);
    DumpErrListwxs(stderr);
    ClearErrListwxs();
    return false;
}

bool Print(const char* fileName, ulongwxs level)
{
    filewxs* file = OpenFilewxs(fileName, "rb");
    if (file == nullptr) return CheckErrors(fileName);

    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    ConnectDatabasewxs(file, database);
    if (GetDatabaseTypewxs(database) == WXS_UNKNOWN_FILE && !ftkerrwxs) PushErrListwxs(ERR_WRONG_DATABASE);

    // Print the chunks before closing the file, because `DumpChunkDatawxs` reads their data from it.
    SetDumpLevelwxs(level);
    if (!ftkerrwxs) DumpChunkDatawxs(stdout, database->topchunk, 0);
    if (!ftkerrwxs && std::fflush(stdout) != 0) PushErrListwxs(ERR_WRITING_FILE);

    ReleaseDatabasewxs(&database);
    CloseFilewxs(file);
    return CheckErrors(fileName);
}

bool SaveTriangle(const char* fileName)
{
    filewxs* file = OpenFilewxs(fileName, "wb");
    if (file == nullptr) return CheckErrors(fileName);

    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);

    pointwxs vertices[] = {{0, 0, 0}, {2, 0, 0}, {0, 0, 5}};
    facewxs face = {0, 1, 2, 0};
    meshwxs mesh = {};
    std::strcpy(mesh.name, "Triangle");
    mesh.nvertices = 3;
    mesh.vertexarray = vertices;
    mesh.nfaces = 1;
    mesh.facearray = &face;
    CentreMeshMatrixwxs(&mesh);
    PutMeshwxs(database, &mesh);  // copies the mesh

    SaveDatabasewxs(file, database);
    ReleaseDatabasewxs(&database);
    CloseFilewxs(file);
    return CheckErrors(fileName);
}

bool PrintSample()
{
    const KString fileName = GetTempNameInDir(nullptr, "chunks");
    std::printf("Chunks of a sample file with one triangle:\n");
    const bool isDone = SaveTriangle(fileName) && Print(fileName, WXS_DUMP_ELEMENTS);
    KFile::Remove(fileName);
    return isDone;
}

}  // namespace

int main(int argc, char** argv)
{
    const char* level = argc > 2 ? argv[2] : "1";
    if (argc > 3 || level[0] < '0' || level[0] > '2' || level[1] != '\0') {
        std::fprintf(stderr, "Usage: print_chunks FILE [0|1|2]\n");
        return 1;
    }
    const bool isDone = argc == 1 ? PrintSample() : Print(argv[1], level[0] - '0');
    ReleaseAllFileswxs();
    return isDone ? 0 : 1;
}
