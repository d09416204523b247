#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra::wxsftk {

/// What the object modules need of a database, each in constant time on average.
///
/// Beside each list the database keeps a hash from name to chunk. The changes here keep it current, so a run
/// of puts rebuilds nothing; the lists in tree order follow at the next lookup by index.
/// `MarkObjectListStalewxs` and its like throw the hash away too, and are for changes that were made by hand.

/// Records ERR_INVALID_ARG for null, ERR_INVALID_DATABASE without a top chunk, ERR_WRONG_DATABASE for what is
/// neither a scene nor a project. False also while an earlier error is pending.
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
/// `DeleteChunkwxs` for a named object, material or node of the database. Null does nothing.
void DeleteListed(databasewxs* database, chunkwxs* chunk);

}  // namespace zemsdk_vq_infra::wxsftk
