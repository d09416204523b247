#pragma once

#include <string>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra::wxsftk {

// Functions that find, add, copy and delete the named objects, materials and animation nodes of a database.
//
// For each of its three lists, the database also has a hash table, which finds chunks by their name. The
// functions in this header update the hash table, so adding many objects is fast. The list itself is only
// marked as stale, and is rebuilt when a chunk is searched by its index.
//
// `MarkObjectListStalewxs`, `MarkMaterialListStalewxs` and `MarkNodeListStalewxs` invalidate the hash table
// too. They are only necessary after changes that these functions haven't made.

/// Whether the database has a top chunk and no error is pending. Records ERR_INVALID_ARG if `database` is
/// null, and ERR_INVALID_DATABASE if it has no top chunk.
bool CheckTopChunk(const databasewxs* database);
/// Whether `CheckTopChunk` succeeds and the database is a scene or a project. Records ERR_WRONG_DATABASE if
/// it is of another kind.
bool CheckDatabase(const databasewxs* database);
/// Whether `CheckTopChunk` succeeds and the database is a scene, a project or a material library. Records
/// ERR_WRONG_DATABASE if it is of another kind.
bool CheckMaterialDatabase(const databasewxs* database);

/// The kinds of named objects. An omni light shines in all directions. It has no DL_SPOTLIGHT chunk.
enum class ObjectKind { kMesh, kCamera, kOmnilight, kSpotlight };

/// `CountObjects`, `FindObject` and `GetObjectNames` call `CheckDatabase` first. If it fails, they find no
/// objects.
ulongwxs CountObjects(databasewxs* database, ObjectKind kind);
/// Returns a NAMED_OBJECT chunk by its index among the objects of this kind, or null if there are fewer
/// objects.
chunkwxs* FindObject(databasewxs* database, ObjectKind kind, ulongwxs index);
void GetObjectNames(databasewxs* database, ObjectKind kind, namelistwxs** names);

/// The position of an object that replaces another one with the same name: the position of the replaced
/// object, or after all other objects.
enum class Replace { kInPlace, kAtTheEnd };

/// Adds a NAMED_OBJECT with the name, and returns it. The caller then adds its children. Returns null after a
/// failure. Call `CheckDatabase` first.
///
/// Replaces an existing object with the same name, and sets `extendedData` to a copy of the first
/// XDATA_SECTION in this object.
chunkwxs* BeginObject(databasewxs* database, const char* name, Replace replace, ChunkPtr& extendedData);
/// Adds a MAT_ENTRY that contains only its MAT_NAME, and returns it. The caller then adds the other children.
/// Returns null after a failure. Call `CheckMaterialDatabase` first.
///
/// Replaces an existing material with the same name at its position, and sets `extendedData` to a copy of the
/// first XDATA_SECTION in this material.
chunkwxs* BeginMaterial(databasewxs* database, const char* name, ChunkPtr& extendedData);

/// Updates the list and the hash table after a node was added to KFDATA. The node must already have its
/// NODE_HDR and INSTANCE_NAME, which contain its name. Does nothing if `node` is null.
void NoteNode(databasewxs* database, chunkwxs* node);
/// Returns the target node of a camera or spotlight node, or null if there is none.
chunkwxs* FindTargetOf(databasewxs* database, const chunkwxs* node);
/// Deletes a named object, material or node of the database. Does nothing if `chunk` is null.
void DeleteListed(databasewxs* database, chunkwxs* chunk);
/// Copies a named object, material or node into `target`. The copy replaces a chunk with the same name there.
/// `chunk` can belong to any database, including `target`. Does nothing if `chunk` is null.
void CopyListed(databasewxs* target, chunkwxs* chunk);

/// Returns the name that a named object, material or node has in the lists of its database.
std::string ListName(chunkwxs* chunk);
/// Frees the lists and hash tables of the database, and marks the lists as stale.
void ReleaseLists(databasewxs* database);

/// Returns the tag of the target node if `nodeTag` is the tag of a camera or spotlight node. Otherwise
/// returns NULL_CHUNK, since other nodes have no target.
constexpr ulongwxs TargetTag(ulongwxs nodeTag)
{
    if (nodeTag == CAMERA_NODE_TAG) return TARGET_NODE_TAG;
    return nodeTag == SPOTLIGHT_NODE_TAG ? L_TARGET_NODE_TAG : NULL_CHUNK;
}

/// The length of the animation in frames, if the file doesn't contain it.
constexpr ulongwxs kDefaultAnimationLength = 30;
/// Returns the record of KFHDR so that you can change it. Creates KFDATA and KFHDR if they are missing.
/// Returns null after a failure.
kfhdrdatawxs* EditKfHeader(chunkwxs* top);

}  // namespace zemsdk_vq_infra::wxsftk
