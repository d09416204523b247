#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// The settings of the animation, and its nodes. Both are in the KFDATA section of a file.

/// The length of the animation, and the current frame.
struct kfanimwxs {
    ulongwxs length;  ///< In frames.
    ulongwxs curframe;
};

/// The active segment of the animation: the frames from `begin` to `end`. Ignored if `use` is 0.
struct kfsegmentwxs {
    ubytewxs use;
    ulongwxs begin, end;
};

/// The settings of the animation.
struct kfsetswxs {
    kfanimwxs anim;
    kfsegmentwxs seg;
};

ZEMSDK_API void InitKfSettingswxs(kfsetswxs** settings);
ZEMSDK_API void InitKfAnimwxs(kfanimwxs* anim);
ZEMSDK_API void InitKfSegmentwxs(kfsegmentwxs* segment);
ZEMSDK_API void ReleaseKfSettingswxs(kfsetswxs** settings);
/// `GetKfSettingswxs`, `GetKfAnimwxs` and `GetKfSegmentwxs` return default values for settings that the
/// database doesn't contain. If it has no KFDATA section, they add an empty one.
ZEMSDK_API void GetKfSettingswxs(databasewxs* database, kfsetswxs** settings);
ZEMSDK_API void GetKfAnimwxs(databasewxs* database, kfanimwxs* anim);
ZEMSDK_API void GetKfSegmentwxs(databasewxs* database, kfsegmentwxs* segment);
ZEMSDK_API void PutKfSettingswxs(databasewxs* database, const kfsetswxs* settings);
ZEMSDK_API void PutKfAnimwxs(databasewxs* database, const kfanimwxs* anim);
/// Stores the active segment. If `segment->use` is 0, removes the segment from the database instead.
ZEMSDK_API void PutKfSegmentwxs(databasewxs* database, const kfsegmentwxs* segment);
ZEMSDK_API void CopyKfSettingswxs(databasewxs* target, databasewxs* source);

/// `GetKfDatawxs` returns the KFDATA section of a file, and `FindOrAddMdatawxs` the MDATA section. Both
/// functions add the section if it is missing.
ZEMSDK_API void GetKfDatawxs(chunkwxs* top, chunkwxs** kfdata);
ZEMSDK_API void FindOrAddMdatawxs(chunkwxs* top, chunkwxs** mdata);

/// Finds the first node with this tag whose NODE_HDR contains this name. All instances of a mesh have the
/// same name there, so this finds only the first instance.
ZEMSDK_API void FindNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag, chunkwxs** found);
ZEMSDK_API ulongwxs CountNodesOfTagwxs(databasewxs* database, ulongwxs tag);
ZEMSDK_API void GetNodeNameListwxs(databasewxs* database, ulongwxs tag, namelistwxs** names);
/// Deletes the node that has this name in `databasewxs::nodelist`. Stores a copy of its extended data in
/// `*extendedData`, or null if the node has none. The caller owns the copy. If there is no such node,
/// `*extendedData` doesn't change.
ZEMSDK_API void DeleteNodeKeepXDatawxs(databasewxs* database, const char* name, ulongwxs tag,
                                       chunkwxs** extendedData);

/// Adds an empty chunk to `parent` and returns it. The tag determines the position of the chunk, as in
/// `AddChildOrderedwxs`. The functions from `AddNodeIdwxs` to `AddTargetNodewxs` insert chunks in the same
/// way, and copy their arguments.
ZEMSDK_API chunkwxs* AddChunkOrderedwxs(ulongwxs tag, chunkwxs* parent);
/// Adds a NODE_ID chunk with the id -1. `SaveDatabasewxs` replaces it with the final id.
ZEMSDK_API void AddNodeIdwxs(chunkwxs* parent);
/// Adds a NODE_HDR chunk. `parentName` is null if the node has no parent.
ZEMSDK_API void AddNodeHeaderwxs(const char* name, ushortwxs flags1, ushortwxs flags2, const char* parentName,
                                 chunkwxs* parent);
/// `AddPosTrackwxs`, `AddRollTrackwxs` and `AddColorTrackwxs` add an animation track. They do nothing if
/// `count` is 0 or an array is null.
ZEMSDK_API void AddPosTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                               const pointwxs* points, chunkwxs* parent);
ZEMSDK_API void AddRollTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                                const float* angles, chunkwxs* parent);
ZEMSDK_API void AddColorTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                                 const fcolorwxs* colors, chunkwxs* parent);
/// Adds a node for the target of a camera or, if `ofCamera` is 0, of a spotlight. Returns the new node.
ZEMSDK_API chunkwxs* AddTargetNodewxs(const char* parentName, ulongwxs count, ushortwxs flags,
                                      const keyheaderwxs* keys, const pointwxs* points, const char* name,
                                      ushortwxs flags1, ushortwxs flags2, int ofCamera, chunkwxs* kfdata);

}  // namespace zemsdk_vq_infra
