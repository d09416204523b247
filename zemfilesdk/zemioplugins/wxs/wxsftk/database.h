#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"

namespace zemsdk_vq_infra {

struct databaseindexwxs;

/// The content of one file: its tree of chunks, and lists of what is looked up by name. The lists are caches;
/// whoever changes the tree by hand marks them stale.
struct databasewxs {
    chunkwxs* topchunk;  ///< Null until the database is loaded or created.
    bool objectliststale, materialliststale, nodeliststale;
    chunklistwxs* objectlist;
    chunklistwxs* materiallist;
    chunklistwxs* nodelist;   ///< An instance is listed as the name of its node, a point and its own name.
    databaseindexwxs* index;  ///< The database's own.
};

/// The kinds of database.
enum : ulongwxs { WXS_UNKNOWN_FILE, WXS_SCENE_FILE, WXS_PROJECT_FILE, WXS_MATERIAL_FILE };

/// The releases, which stand for the numbers in M3D_VERSION, MESH_VERSION and KFHDR. Files are written as
/// release 2; a number that isn't known reads as release 3.
enum : ulongwxs { WXS_RELEASE_0, WXS_RELEASE_1, WXS_RELEASE_2, WXS_RELEASE_3 };

/// Makes the database when the holder is null. One that held something is released first, or it is lost.
ZEMSDK_API void InitDatabasewxs(databasewxs** database);
/// Reads the headers of a file, which has to stay open until the database is disconnected or released.
ZEMSDK_API void ConnectDatabasewxs(filewxs* file, databasewxs* database);
ZEMSDK_API void CreateNewDatabasewxs(databasewxs* database, ulongwxs kind);
ZEMSDK_API void SaveDatabasewxs(filewxs* file, databasewxs* database);
/// Reads everything, so that the file may be closed.
ZEMSDK_API void DisconnectDatabasewxs(databasewxs* database);
ZEMSDK_API void ReleaseDatabasewxs(databasewxs** database);
ZEMSDK_API ulongwxs GetDatabaseTypewxs(databasewxs* database);

/// Each rebuilds its list when it is stale.
ZEMSDK_API void UpdateObjectListwxs(databasewxs* database);
ZEMSDK_API void UpdateMaterialListwxs(databasewxs* database);
ZEMSDK_API void UpdateNodeListwxs(databasewxs* database);
ZEMSDK_API void MarkObjectListStalewxs(databasewxs* database);
ZEMSDK_API void MarkMaterialListStalewxs(databasewxs* database);
ZEMSDK_API void MarkNodeListStalewxs(databasewxs* database);

/// Names compare byte by byte. What isn't there is null, and no error.
ZEMSDK_API void FindNamedObjectwxs(databasewxs* database, const char* name, chunkwxs** found);
/// Counts the objects that hold a chunk of that tag.
ZEMSDK_API chunkwxs* FindNamedObjectByIndexwxs(databasewxs* database, ulongwxs tag, ulongwxs index);
ZEMSDK_API void FindMaterialByNamewxs(databasewxs* database, const char* name, chunkwxs** found);
ZEMSDK_API chunkwxs* GetMaterialChunkByIndexwxs(databasewxs* database, ulongwxs index);
ZEMSDK_API chunkwxs* FindKfNodeByIndexwxs(databasewxs* database, ulongwxs index, ulongwxs tag);
ZEMSDK_API chunkwxs* FindKfNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag);

ZEMSDK_API void DeleteObjectByIndexwxs(databasewxs* database, ulongwxs tag, ulongwxs index);
ZEMSDK_API void DeleteObjectByNamewxs(databasewxs* database, const char* name);
/// The node of a camera or spotlight takes that of its target along, here and in a copy.
ZEMSDK_API void DeleteKfNodeByIndexwxs(databasewxs* database, ulongwxs index, ulongwxs tag);
ZEMSDK_API void DeleteKfNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag);

/// A copy replaces what has its name in the target, and goes on reading from the source's file.
ZEMSDK_API void CopyObjectByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs tag, ulongwxs index);
ZEMSDK_API void CopyObjectByNamewxs(databasewxs* target, databasewxs* source, const char* name);
ZEMSDK_API void CopyKfNodeByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs index, ulongwxs tag);
ZEMSDK_API void CopyKfNodeByNamewxs(databasewxs* target, databasewxs* source, const char* name, ulongwxs tag);

ZEMSDK_API ulongwxs GetDatabaseReleasewxs(databasewxs* database);
ZEMSDK_API ulongwxs GetM3dReleasewxs(databasewxs* database);
ZEMSDK_API ulongwxs GetMeshReleasewxs(databasewxs* database);
ZEMSDK_API ulongwxs GetKfReleasewxs(databasewxs* database);
ZEMSDK_API void PutDatabaseReleasewxs(databasewxs* database, ulongwxs release);
ZEMSDK_API void PutM3dReleasewxs(databasewxs* database, ulongwxs release);
ZEMSDK_API void PutMeshReleasewxs(databasewxs* database, ulongwxs release);
ZEMSDK_API void PutKfReleasewxs(databasewxs* database, ulongwxs release);

}  // namespace zemsdk_vq_infra
