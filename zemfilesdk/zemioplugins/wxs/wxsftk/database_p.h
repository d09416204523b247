#pragma once

#include <string>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra::wxsftk {

// Functions that find, add, copy and delete the named objects, materials and animation nodes of a database.
//
// For each of its three lists, the database also has a hash table, which finds chunks by their name. The
// functions in this header update the hash table, so adding many objects is fast. They only mark the list
// itself as stale. The list is rebuilt when a chunk is looked up by its index.
//
// `MarkObjectListStalewxs`, `MarkMaterialListStalewxs` and `MarkNodeListStalewxs` invalidate the hash table
// too. Call them only after changes that were made without the functions in this header.

/// Whether the database has a top chunk and no error is pending. Records ERR_INVALID_ARG if `database` is
/// null, and ERR_INVALID_DATABASE if it has no top chunk.
bool CheckTopChunk(const databasewxs* database);
/// Whether `CheckTopChunk` succeeds and the database is a scene or a project. Records ERR_WRONG_DATABASE if
/// it is of another kind.
bool CheckDatabase(const databasewxs* database);
/// Whether `CheckTopChunk` succeeds and the database is a scene, a project or a material library. Records
/// ERR_WRONG_DATABASE if it is of another kind.
bool CheckMaterialDatabase(const databasewxs* database);

/// The kinds of named objects. An omni light shines in all directions. Both kinds of lights are stored in an
/// N_DIRECT_LIGHT chunk, but only a spotlight has a DL_SPOTLIGHT chunk inside it.
enum class ObjectKind { kMesh, kCamera, kOmnilight, kSpotlight };

/// `CountObjects`, `FindObject` and `GetObjectNames` call `CheckDatabase` first. If it fails, they find no
/// objects.
ulongwxs CountObjects(databasewxs* database, ObjectKind kind);
/// Returns a NAMED_OBJECT chunk by its index among the objects of this kind, or null if there are fewer
/// objects.
chunkwxs* FindObject(databasewxs* database, ObjectKind kind, ulongwxs index);
void GetObjectNames(databasewxs* database, ObjectKind kind, namelistwxs** names);

/// Where `BeginObject` adds an object that replaces an existing one: at the position of the old object in the
/// file, or after all other objects.
enum class Replace { kInPlace, kAtTheEnd };

/// Adds a NAMED_OBJECT with the name, and returns it. The caller then adds its children. Returns null after a
/// failure. Call `CheckDatabase` first.
///
/// Replaces an existing object with the same name. Sets `extendedData` to a copy of the first XDATA_SECTION
/// in the old object, so that the caller can add it to the new one.
chunkwxs* BeginObject(databasewxs* database, const char* name, Replace replace, ChunkPtr& extendedData);
/// Adds a MAT_ENTRY that contains only its MAT_NAME, and returns it. The caller then adds the other children.
/// Returns null after a failure. Call `CheckMaterialDatabase` first.
///
/// Replaces an existing material with the same name, at the same position in the file. Sets `extendedData` to
/// a copy of the first XDATA_SECTION in the old material, so that the caller can add it to the new one.
chunkwxs* BeginMaterial(databasewxs* database, const char* name, ChunkPtr& extendedData);

/// Marks the list of nodes as stale, and adds `node` to its hash table. Call this after you have added a node
/// to KFDATA, together with the NODE_HDR and INSTANCE_NAME that contain its name. Does nothing if `node` is
/// null.
void AddNodeToIndex(databasewxs* database, chunkwxs* node);
/// Returns the target node of a camera or spotlight node, or null if there is none.
chunkwxs* FindTargetOf(databasewxs* database, const chunkwxs* node);
/// Deletes a named object, material or node of the database. Does nothing if `chunk` is null.
void DeleteListed(databasewxs* database, chunkwxs* chunk);
/// Copies a named object, material or node into `target`. The copy replaces a chunk with the same name there.
/// `chunk` can belong to any database, including `target`. Does nothing if `chunk` is null.
void CopyListed(databasewxs* target, chunkwxs* chunk);

/// Returns the name that a named object, material or node has in the lists of its database. For an instance
/// of a mesh, this is the name of the mesh, a dot, and the name of the instance.
std::string ListName(chunkwxs* chunk);
/// Frees the lists and hash tables of the database, and marks the lists as stale.
void ReleaseLists(databasewxs* database);

/// Returns the tag of the target node that belongs to a camera or spotlight node with the tag `nodeTag`.
/// Returns NULL_CHUNK for other nodes, which have no target.
constexpr ulongwxs TargetTag(ulongwxs nodeTag)
{
    if (nodeTag == CAMERA_NODE_TAG) return TARGET_NODE_TAG;
    return nodeTag == SPOTLIGHT_NODE_TAG ? L_TARGET_NODE_TAG : NULL_CHUNK;
}

/// The length of the animation in frames if the file doesn't specify it.
constexpr ulongwxs kDefaultAnimationLength = 30;
/// Returns the record of the KFHDR chunk, the header of the animation data, so that you can change it.
/// Creates the chunk and its parent KFDATA if they are missing. Returns null after a failure.
kfhdrdatawxs* EditKfHeader(chunkwxs* top);

}  // namespace zemsdk_vq_infra::wxsftk
