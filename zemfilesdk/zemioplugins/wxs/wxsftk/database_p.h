#pragma once

#include <string>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra::wxsftk {

/// What the object modules need of a database, each in constant time on average.
///
/// Beside each list the database keeps a hash from name to chunk. The changes here keep it current, so a run
/// of puts rebuilds nothing; the lists in tree order follow at the next lookup by index.
/// `MarkObjectListStalewxs` and its like throw the hash away too, and are for changes that were made by hand.

/// Records ERR_INVALID_ARG for null and ERR_INVALID_DATABASE without a top chunk. False also while an earlier
/// error is pending.
bool CheckTopChunk(const databasewxs* database);
/// The same, and ERR_WRONG_DATABASE for what is neither a scene nor a project.
bool CheckDatabase(const databasewxs* database);
/// The same, but a material library passes too.
bool CheckMaterialDatabase(const databasewxs* database);

/// What a named object holds. An omni light is a light without DL_SPOTLIGHT.
enum class ObjectKind { kMesh, kCamera, kOmnilight, kSpotlight };

/// These three check the database as `UpdateObjectListwxs` does.
ulongwxs CountObjects(databasewxs* database, ObjectKind kind);
/// The NAMED_OBJECT; null past the end.
chunkwxs* FindObject(databasewxs* database, ObjectKind kind, ulongwxs index);
void GetObjectNames(databasewxs* database, ObjectKind kind, namelistwxs** names);

/// What becomes of an object that has the name already.
enum class Replace { kInPlace, kAtTheEnd };

/// The start of a put into a database that has passed its check: a NAMED_OBJECT with its name and no
/// children, for the caller to fill. `extendedData` gets a copy of the first XDATA_SECTION of what it
/// replaces. Null after a failure.
chunkwxs* BeginObject(databasewxs* database, const char* name, Replace replace, ChunkPtr& extendedData);
/// The same for a MAT_ENTRY, which has its MAT_NAME already and is replaced in place.
chunkwxs* BeginMaterial(databasewxs* database, const char* name, ChunkPtr& extendedData);

/// Enters a node that was added to KFDATA, once it has its NODE_HDR and INSTANCE_NAME. Null does nothing.
void NoteNode(databasewxs* database, chunkwxs* node);
/// The target that belongs to the node of a camera or spotlight; null for any other.
chunkwxs* FindTargetOf(databasewxs* database, const chunkwxs* node);
/// `DeleteChunkwxs` for a named object, material or node of the database. Null does nothing.
void DeleteListed(databasewxs* database, chunkwxs* chunk);
/// Copies a named object, material or node of any database, in place of what has its name in the target. Null
/// does nothing.
void CopyListed(databasewxs* target, chunkwxs* chunk);

/// The name under which a named object, material or node is listed.
std::string ListName(chunkwxs* chunk);
/// Frees the lists and their hashes, and marks them stale.
void ReleaseLists(databasewxs* database);

/// The tag of the target that goes with the node of a camera or spotlight; NULL_CHUNK for any other.
constexpr ulongwxs TargetTag(ulongwxs nodeTag)
{
    if (nodeTag == CAMERA_NODE_TAG) return TARGET_NODE_TAG;
    return nodeTag == SPOTLIGHT_NODE_TAG ? L_TARGET_NODE_TAG : NULL_CHUNK;
}

/// In frames, of a database that doesn't say.
constexpr ulongwxs kDefaultAnimationLength = 30;
/// The record of KFHDR, for changing. It is made, and KFDATA too, when it is missing. Null after a failure.
kfhdrdatawxs* EditKfHeader(chunkwxs* top);

}  // namespace zemsdk_vq_infra::wxsftk
