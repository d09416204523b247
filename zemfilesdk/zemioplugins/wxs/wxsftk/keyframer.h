#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// The settings of the keyframer, and the chunks that its nodes are built from.

/// The length of the animation, and the current frame.
struct kfanimwxs {
    ulongwxs length;  ///< In frames.
    ulongwxs curframe;
};

/// The active segment of the animation, if `use` is set.
struct kfsegmentwxs {
    ubytewxs use;
    ulongwxs begin, end;
};

/// The settings of the keyframer.
struct kfsetswxs {
    kfanimwxs anim;
    kfsegmentwxs seg;
};

ZEMSDK_API void InitKfSettingswxs(kfsetswxs** settings);
ZEMSDK_API void InitKfAnimwxs(kfanimwxs* anim);
ZEMSDK_API void InitKfSegmentwxs(kfsegmentwxs* segment);
ZEMSDK_API void ReleaseKfSettingswxs(kfsetswxs** settings);
/// Adds an empty KFDATA to a database that has none.
ZEMSDK_API void GetKfSettingswxs(databasewxs* database, kfsetswxs** settings);
ZEMSDK_API void GetKfAnimwxs(databasewxs* database, kfanimwxs* anim);
ZEMSDK_API void GetKfSegmentwxs(databasewxs* database, kfsegmentwxs* segment);
ZEMSDK_API void PutKfSettingswxs(databasewxs* database, const kfsetswxs* settings);
ZEMSDK_API void PutKfAnimwxs(databasewxs* database, const kfanimwxs* anim);
/// A segment that isn't in use removes the one in the database.
ZEMSDK_API void PutKfSegmentwxs(databasewxs* database, const kfsegmentwxs* segment);
ZEMSDK_API void CopyKfSettingswxs(databasewxs* target, databasewxs* source);

/// Both make the child of the top chunk when it is missing.
ZEMSDK_API void GetKfDatawxs(chunkwxs* top, chunkwxs** kfdata);
ZEMSDK_API void FindOrAddMdatawxs(chunkwxs* top, chunkwxs** mdata);

/// By the name in NODE_HDR alone, so the first of several instances.
ZEMSDK_API void FindNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag, chunkwxs** found);
ZEMSDK_API ulongwxs CountNodesOfTagwxs(databasewxs* database, ulongwxs tag);
ZEMSDK_API void GetNodeNameListwxs(databasewxs* database, ulongwxs tag, namelistwxs** names);
/// By the name in the node list. The caller owns the copy of the node's extended data.
ZEMSDK_API void DeleteNodeKeepXDatawxs(databasewxs* database, const char* name, ulongwxs tag,
                                       chunkwxs** extendedData);

/// The builders insert by rank and copy what they are given.
ZEMSDK_API chunkwxs* AddChunkOrderedwxs(ulongwxs tag, chunkwxs* parent);
/// With the id -1: ids are given when the database is saved.
ZEMSDK_API void AddNodeIdwxs(chunkwxs* parent);
/// `parentName` may be null.
ZEMSDK_API void AddNodeHeaderwxs(const char* name, ushortwxs flags1, ushortwxs flags2, const char* parentName,
                                 chunkwxs* parent);
/// A track without keys, or without one of its arrays, adds nothing.
ZEMSDK_API void AddPosTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                               const pointwxs* points, chunkwxs* parent);
ZEMSDK_API void AddRollTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                                const float* angles, chunkwxs* parent);
ZEMSDK_API void AddColorTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                                 const fcolorwxs* colors, chunkwxs* parent);
/// The target of a camera, or else of a spotlight.
ZEMSDK_API chunkwxs* AddTargetNodewxs(const char* parentName, ulongwxs count, ushortwxs flags,
                                      const keyheaderwxs* keys, const pointwxs* points, const char* name,
                                      ushortwxs flags1, ushortwxs flags2, int ofCamera, chunkwxs* kfdata);

}  // namespace zemsdk_vq_infra
