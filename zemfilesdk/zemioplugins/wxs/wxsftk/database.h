#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"

namespace zemsdk_vq_infra {

struct databaseindexwxs;

/// The content of a WXS file: its tree of chunks, and lists of the named objects, materials and animation
/// nodes in the tree. An animation node is a child of KFDATA, and contains the animation of an object.
///
/// The lists are caches. If you add, rename or delete chunks with the functions in `chunk.h`, call the
/// `Mark...ListStalewxs` function for the affected list. The list is then rebuilt before its next use.
struct databasewxs {
    chunkwxs* topchunk;  ///< Null until you call `ConnectDatabasewxs` or `CreateNewDatabasewxs`.
    bool objectliststale, materialliststale, nodeliststale;
    chunklistwxs* objectlist;
    chunklistwxs* materiallist;
    chunklistwxs* nodelist;   ///< A node with an INSTANCE_NAME is listed as "node.instance".
    databaseindexwxs* index;  ///< For internal use.
};

/// The kinds of databases. `GetDatabaseTypewxs` returns one of these values.
enum : ulongwxs { WXS_UNKNOWN_FILE, WXS_SCENE_FILE, WXS_PROJECT_FILE, WXS_MATERIAL_FILE };

/// The releases of the WXS format. The chunks M3D_VERSION, MESH_VERSION and KFHDR contain version numbers
/// that correspond to a release. An unknown or missing number counts as release 3. Files are always written
/// as release 2.
enum : ulongwxs { WXS_RELEASE_0, WXS_RELEASE_1, WXS_RELEASE_2, WXS_RELEASE_3 };

/// Creates a database if `*database` is null. Otherwise clears the existing one without freeing its content,
/// so call `ReleaseDatabasewxs` first.
ZEMSDK_API void InitDatabasewxs(databasewxs** database);
/// Replaces the content of the database by the content of a file. Does nothing if the file isn't open for
/// reading.
///
/// Most of the data is read later, when it is needed. So keep the file open until you call
/// `DisconnectDatabasewxs` or `ReleaseDatabasewxs`.
ZEMSDK_API void ConnectDatabasewxs(filewxs* file, databasewxs* database);
/// Replaces the content of the database by an empty scene, project or material library, depending on `kind`.
ZEMSDK_API void CreateNewDatabasewxs(databasewxs* database, ulongwxs kind);
/// Writes the database to a file. Writes nothing if the file isn't open for writing.
ZEMSDK_API void SaveDatabasewxs(filewxs* file, databasewxs* database);
/// Reads all data of the database into memory. You can then close its file.
ZEMSDK_API void DisconnectDatabasewxs(databasewxs* database);
ZEMSDK_API void ReleaseDatabasewxs(databasewxs** database);
ZEMSDK_API ulongwxs GetDatabaseTypewxs(databasewxs* database);

/// The `Update...Listwxs` functions rebuild a list if it is marked as stale. Call them before you read a list
/// of `databasewxs` directly.
ZEMSDK_API void UpdateObjectListwxs(databasewxs* database);
ZEMSDK_API void UpdateMaterialListwxs(databasewxs* database);
ZEMSDK_API void UpdateNodeListwxs(databasewxs* database);
/// The `Mark...ListStalewxs` functions cause a list to be rebuilt before its next use.
ZEMSDK_API void MarkObjectListStalewxs(databasewxs* database);
ZEMSDK_API void MarkMaterialListStalewxs(databasewxs* database);
ZEMSDK_API void MarkNodeListStalewxs(databasewxs* database);

/// Finds the NAMED_OBJECT chunk of the object with the name. Names are case-sensitive.
///
/// If there is no such object, sets `*found` to null and records no error. The other functions that find
/// objects, materials and nodes do the same, or return null.
ZEMSDK_API void FindNamedObjectwxs(databasewxs* database, const char* name, chunkwxs** found);
/// Returns a NAMED_OBJECT chunk by its index among the objects that contain a chunk with the tag. For
/// example, the tag N_CAMERA and the index 0 return the first camera.
ZEMSDK_API chunkwxs* FindNamedObjectByIndexwxs(databasewxs* database, ulongwxs tag, ulongwxs index);
/// Finds the MAT_ENTRY chunk of the material with the name.
ZEMSDK_API void FindMaterialByNamewxs(databasewxs* database, const char* name, chunkwxs** found);
ZEMSDK_API chunkwxs* GetMaterialChunkByIndexwxs(databasewxs* database, ulongwxs index);
/// Returns an animation node by its index among the nodes with the tag, such as CAMERA_NODE_TAG.
ZEMSDK_API chunkwxs* FindKfNodeByIndexwxs(databasewxs* database, ulongwxs index, ulongwxs tag);
/// Returns the animation node with the name and the tag. If the node has an INSTANCE_NAME, the name has to be
/// "node.instance".
ZEMSDK_API chunkwxs* FindKfNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag);

ZEMSDK_API void DeleteObjectByIndexwxs(databasewxs* database, ulongwxs tag, ulongwxs index);
ZEMSDK_API void DeleteObjectByNamewxs(databasewxs* database, const char* name);
/// `DeleteKfNodeByIndexwxs` and `DeleteKfNodeByNamewxs` delete an animation node. If it belongs to a camera
/// or spotlight, they also delete the node of its target.
ZEMSDK_API void DeleteKfNodeByIndexwxs(databasewxs* database, ulongwxs index, ulongwxs tag);
ZEMSDK_API void DeleteKfNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag);

/// `CopyObjectByIndexwxs` and `CopyObjectByNamewxs` copy a named object to another database. The copy
/// replaces an object with the same name there.
///
/// The data of the copy can still be in the file of `source`. Before you close this file, call
/// `DisconnectDatabasewxs` for `target`.
ZEMSDK_API void CopyObjectByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs tag, ulongwxs index);
ZEMSDK_API void CopyObjectByNamewxs(databasewxs* target, databasewxs* source, const char* name);
/// `CopyKfNodeByIndexwxs` and `CopyKfNodeByNamewxs` copy an animation node in the same way as
/// `CopyObjectByNamewxs` copies an object. If the node belongs to a camera or spotlight, they also copy the
/// node of its target.
ZEMSDK_API void CopyKfNodeByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs index, ulongwxs tag);
ZEMSDK_API void CopyKfNodeByNamewxs(databasewxs* target, databasewxs* source, const char* name, ulongwxs tag);

/// Returns the release of the database. M3D_VERSION specifies the release of a scene, and MESH_VERSION that
/// of a project. A material library always has release 2.
ZEMSDK_API ulongwxs GetDatabaseReleasewxs(databasewxs* database);
ZEMSDK_API ulongwxs GetM3dReleasewxs(databasewxs* database);
ZEMSDK_API ulongwxs GetMeshReleasewxs(databasewxs* database);
ZEMSDK_API ulongwxs GetKfReleasewxs(databasewxs* database);
/// Sets the version numbers of a scene or project to those of the release. Doesn't change material libraries.
ZEMSDK_API void PutDatabaseReleasewxs(databasewxs* database, ulongwxs release);
ZEMSDK_API void PutM3dReleasewxs(databasewxs* database, ulongwxs release);
ZEMSDK_API void PutMeshReleasewxs(databasewxs* database, ulongwxs release);
ZEMSDK_API void PutKfReleasewxs(databasewxs* database, ulongwxs release);

}  // namespace zemsdk_vq_infra
