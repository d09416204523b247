#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

#include <iterator>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/hierarchy.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

/// The tag of the top chunk for each kind of database, from WXS_UNKNOWN_FILE to WXS_MATERIAL_FILE.
constexpr ulongwxs kTopTags[] = {NULL_CHUNK, M3DMAGIC, CMAGIC, MLIBMAGIC};

/// The version numbers for each release, from WXS_RELEASE_0 to WXS_RELEASE_3. M3D_VERSION and MESH_VERSION
/// contain a number from `kVersions`, and KFHDR one from `kKfRevisions`.
constexpr longwxs kVersions[] = {1, 2, 3, 4};
constexpr shortwxs kKfRevisions[] = {1, 2, 5, 6};

ulongwxs KindOf(const databasewxs& database)
{
    for (ulongwxs kind = WXS_SCENE_FILE; kind < std::size(kTopTags); ++kind) {
        if (database.topchunk->tag == kTopTags[kind]) return kind;
    }
    return WXS_UNKNOWN_FILE;
}

bool HoldsScene(const databasewxs& database)
{
    const ulongwxs kind = KindOf(database);
    return kind == WXS_SCENE_FILE || kind == WXS_PROJECT_FILE;
}

void Clear(databasewxs* database)
{
    ReleaseLists(database);
    if (database->topchunk != nullptr) ReleaseChunkwxs(&database->topchunk);
}

template <class T, size_t N>
ulongwxs ReleaseOf(const T (&numbers)[N], const T* number)
{
    for (ulongwxs release = 0; number != nullptr && release < N; ++release) {
        if (numbers[release] == *number) return release;
    }
    return WXS_RELEASE_3;
}

bool CheckRelease(const databasewxs* database, ulongwxs release)
{
    return CheckTopChunk(database) && Require(release <= WXS_RELEASE_3);
}

void Load(filewxs* file, databasewxs* database)
{
    InitChunkwxs(&database->topchunk);
    if (ftkerrwxs) return;
    chunkwxs* top = database->topchunk;
    top->readindex = file->index;
    top->readserial = file->serial;

    SetCurrentFilewxs(file);
    FileSeekwxs(0);
    if (!ftkerrwxs) ReadChunkHeaderwxs(top, &top->size);
    if (ftkerrwxs || KindOf(*database) == WXS_UNKNOWN_FILE) return;

    ReadChunkTreewxs(top);
    if (!ftkerrwxs) MakeParentNameswxs(database);
}

}  // namespace

bool wxsftk::CheckTopChunk(const databasewxs* database)
{
    return Require(database != nullptr) && Require(database->topchunk != nullptr, ERR_INVALID_DATABASE) &&
           !ftkerrwxs;
}

bool wxsftk::CheckDatabase(const databasewxs* database)
{
    return CheckTopChunk(database) && Require(HoldsScene(*database), ERR_WRONG_DATABASE);
}

bool wxsftk::CheckMaterialDatabase(const databasewxs* database)
{
    return CheckTopChunk(database) && Require(KindOf(*database) != WXS_UNKNOWN_FILE, ERR_WRONG_DATABASE);
}

kfhdrdatawxs* wxsftk::EditKfHeader(chunkwxs* top)
{
    chunkwxs* kfdata = FindOrAddSection(top, KFDATA);
    chunkwxs* header = FindChild(kfdata, KFHDR);
    if (header == nullptr) {
        char noName[] = "";
        header = AddRecord(kfdata, KFHDR,
                           kfhdrdatawxs{kKfRevisions[WXS_RELEASE_2], noName, kDefaultAnimationLength});
    }
    return EditRecord<kfhdrdatawxs>(header);
}

void InitDatabasewxs(databasewxs** database)
{
    if (GetOrAllocate(database) == nullptr) return;
    **database = {};
    ReleaseLists(*database);
}

void ConnectDatabasewxs(filewxs* file, databasewxs* database)
{
    if (!Require(file != nullptr && database != nullptr) || ftkerrwxs || file->state != WXS_READING) return;
    Clear(database);
    Load(file, database);
    if (ftkerrwxs) PushErrListwxs(ERR_CREATING_DATABASE);
}

void CreateNewDatabasewxs(databasewxs* database, ulongwxs kind)
{
    if (!Require(database != nullptr && kind != WXS_UNKNOWN_FILE && kind < std::size(kTopTags))) return;
    if (ftkerrwxs) return;
    Clear(database);
    InitChunkAswxs(&database->topchunk, kTopTags[kind]);
    if (!ftkerrwxs) PutDatabaseReleasewxs(database, WXS_RELEASE_2);
}

void SaveDatabasewxs(filewxs* file, databasewxs* database)
{
    if (!Require(file != nullptr)) return;
    PutDatabaseReleasewxs(database, WXS_RELEASE_2);
    if (ftkerrwxs || file->state != WXS_WRITING) return;

    AssignNodeIdswxs(database);
    if (!ftkerrwxs) {
        SetCurrentFilewxs(file);
        FileSeekwxs(0);
    }
    if (!ftkerrwxs) WriteChunkwxs(database->topchunk, file->index);
    if (ftkerrwxs) PushErrListwxs(ERR_WRITING_DATABASE);
}

void DisconnectDatabasewxs(databasewxs* database)
{
    if (CheckTopChunk(database)) LoadChunkTreeDatawxs(database->topchunk);
}

void ReleaseDatabasewxs(databasewxs** database)
{
    if (!Require(database != nullptr) || *database == nullptr) return;
    Clear(*database);
    Release(*database);
}

ulongwxs GetDatabaseTypewxs(databasewxs* database)
{
    return CheckTopChunk(database) ? KindOf(*database) : WXS_UNKNOWN_FILE;
}

ulongwxs GetDatabaseReleasewxs(databasewxs* database)
{
    switch (GetDatabaseTypewxs(database)) {
        case WXS_SCENE_FILE:
            return GetM3dReleasewxs(database);
        case WXS_PROJECT_FILE:
            return GetMeshReleasewxs(database);
        case WXS_MATERIAL_FILE:
            return WXS_RELEASE_2;
        default:
            return WXS_RELEASE_3;
    }
}

ulongwxs GetM3dReleasewxs(databasewxs* database)
{
    if (GetDatabaseTypewxs(database) != WXS_SCENE_FILE) return WXS_RELEASE_3;
    return ReleaseOf(kVersions, Record<longwxs>(FindChild(database->topchunk, M3D_VERSION)));
}

ulongwxs GetMeshReleasewxs(databasewxs* database)
{
    if (!CheckTopChunk(database)) return WXS_RELEASE_3;
    return ReleaseOf(kVersions,
                     Record<longwxs>(FindChild(FindSection(database->topchunk, MDATA), MESH_VERSION)));
}

ulongwxs GetKfReleasewxs(databasewxs* database)
{
    if (!CheckTopChunk(database)) return WXS_RELEASE_3;
    const auto* header = Record<kfhdrdatawxs>(FindChild(FindSection(database->topchunk, KFDATA), KFHDR));
    return ReleaseOf(kKfRevisions, header != nullptr ? &header->revision : nullptr);
}

void PutDatabaseReleasewxs(databasewxs* database, ulongwxs release)
{
    PutM3dReleasewxs(database, release);
    if (!ftkerrwxs) PutMeshReleasewxs(database, release);
    if (!ftkerrwxs) PutKfReleasewxs(database, release);
}

void PutM3dReleasewxs(databasewxs* database, ulongwxs release)
{
    if (!CheckRelease(database, release) || KindOf(*database) != WXS_SCENE_FILE) return;
    SetRecord(ReplaceChild(database->topchunk, M3D_VERSION), kVersions[release]);
}

void PutMeshReleasewxs(databasewxs* database, ulongwxs release)
{
    if (!CheckRelease(database, release) || !HoldsScene(*database)) return;
    SetRecord(ReplaceChild(FindOrAddSection(database->topchunk, MDATA), MESH_VERSION), kVersions[release]);
}

void PutKfReleasewxs(databasewxs* database, ulongwxs release)
{
    if (!CheckRelease(database, release) || !HoldsScene(*database)) return;
    if (kfhdrdatawxs* header = EditKfHeader(database->topchunk)) header->revision = kKfRevisions[release];
}

}  // namespace zemsdk_vq_infra
