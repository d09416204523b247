// print_chunks FILE [LEVEL]: prints the chunk tree of a WXS file.
//
// LEVEL is 0 for the headers alone, 1 for their data too (the default), 2 for every vertex and face. Without
// arguments, a small file of the program's own is printed.

#include <cstdio>
#include <cstring>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// The toolkit stops at its first error, so a run of calls needs one test, at its end.
bool Succeeded(const char* fileName)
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
    if (file == nullptr) return Succeeded(fileName);

    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    ConnectDatabasewxs(file, database);
    if (GetDatabaseTypewxs(database) == WXS_UNKNOWN_FILE && !ftkerrwxs) PushErrListwxs(ERR_WRONG_DATABASE);

    // Only the headers are in memory: the data of each chunk is read from the open file as it is printed.
    SetDumpLevelwxs(level);
    if (!ftkerrwxs) DumpChunkDatawxs(stdout, database->topchunk, 0);
    if (!ftkerrwxs && std::fflush(stdout) != 0) PushErrListwxs(ERR_WRITING_FILE);

    ReleaseDatabasewxs(&database);
    CloseFilewxs(file);
    return Succeeded(fileName);
}

bool SaveTriangle(const char* fileName)
{
    filewxs* file = OpenFilewxs(fileName, "wb");
    if (file == nullptr) return Succeeded(fileName);

    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);

    // A put copies what it needs, so the arrays may be anywhere.
    pointwxs corners[] = {{0, 0, 0}, {2, 0, 0}, {0, 0, 5}};
    facewxs face = {0, 1, 2, 0};
    meshwxs mesh = {};
    std::strcpy(mesh.name, "Sail");
    mesh.nvertices = 3;
    mesh.vertexarray = corners;
    mesh.nfaces = 1;
    mesh.facearray = &face;
    CentreMeshMatrixwxs(&mesh);
    PutMeshwxs(database, &mesh);

    SaveDatabasewxs(file, database);
    ReleaseDatabasewxs(&database);
    CloseFilewxs(file);
    return Succeeded(fileName);
}

bool PrintOwnFile()
{
    const KString fileName = GetTempNameInDir(nullptr, "chunks");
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
    const bool isDone = argc == 1 ? PrintOwnFile() : Print(argv[1], level[0] - '0');
    ReleaseAllFileswxs();
    return isDone ? 0 : 1;
}
