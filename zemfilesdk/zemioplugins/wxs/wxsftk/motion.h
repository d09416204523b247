#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

struct meshwxs;

// The animation of nodes. Each structure describes a node and its animation tracks, and owns the arrays of
// the tracks.
//
// Each track has members such as `npkeys`, `npflag`, `pkeys` and `pos`: the number of keys, flags, the
// headers of the keys, and their values. Only the track that hides and shows a mesh has no values.
//
// `parent` contains the name of the node's parent, and `tparent` that of the target's parent. If the parent
// is an instance of a mesh, a dot and the name of the instance follow.

/// The bits of `flags1` and `tflags1` in the structures that describe nodes.
enum : ushortwxs {
    NODE_RENDOB_HIDE = 0x0004,
    NODE_OFF = 0x0008,
    ATKEY1 = 0x0010,
    ATKEY2 = 0x0020,
    ATKEY3 = 0x0040,
    ATKEY4 = 0x0080,
    ATKEY5 = 0x0100,
    ATKEYFLAGS = 0x01F0,
    MARK_NODE = 0x0200,
    DISABLE_NODE = 0x0400,
    HIDE_NODE = 0x0800,
    FAST_NODE = 0x1000,
    PRIMARY_NODE = 0x4000,
    NODE_CALC_PATH = 0x8000,
};

/// The bits of `flags2` and `tflags2` in the structures that describe nodes.
enum : ushortwxs {
    NODE_HAS_PATH = 0x01,
    NODE_AUTO_SMOOTH = 0x02,
    NODE_FROZEN = 0x04,
    NODE_ANI_HIDDEN = 0x08,
    NODE_MOTION_BLUR = 0x10,
    NODE_BLUR_BRANCH = 0x20,
    NODE_MORPH_MTL = 0x40,
    NODE_MORPH_OB = 0x80,
};

/// The animation of a mesh or of a dummy, which is a node without geometry.
struct kfmeshwxs {
    char name[11];  ///< The name of the mesh, or "$$$DUMMY" for a dummy.
    char parent[23];
    ushortwxs flags1, flags2;
    pointwxs pivot;
    char instance[11];
    pointwxs bmin, bmax;  ///< The bounding box. Only written for dummies.

    ulongwxs npkeys;
    ushortwxs npflag;
    keyheaderwxs* pkeys;
    pointwxs* pos;

    ulongwxs nrkeys;
    ushortwxs nrflag;
    keyheaderwxs* rkeys;
    kfrotkeywxs* rot;

    ulongwxs nskeys;
    ushortwxs nsflag;
    keyheaderwxs* skeys;
    pointwxs* scale;

    ulongwxs nmkeys;
    ushortwxs nmflag;
    keyheaderwxs* mkeys;
    kfmorphkeywxs* morph;  ///< `PutObjectMotionwxs` rejects names with more than 10 characters.

    ulongwxs nhkeys;
    ushortwxs nhflag;
    keyheaderwxs* hkeys;

    float msangle;  ///< The smoothing angle for morphing. Only written if `flags2` has NODE_HAS_PATH.
};

/// The animation of a camera and its target.
struct kfcamerawxs {
    char name[11];
    char parent[23];
    ushortwxs flags1, flags2;

    ulongwxs npkeys;
    ushortwxs npflag;
    keyheaderwxs* pkeys;
    pointwxs* pos;

    ulongwxs nfkeys;
    ushortwxs nfflag;
    keyheaderwxs* fkeys;
    float* fov;

    ulongwxs nrkeys;
    ushortwxs nrflag;
    keyheaderwxs* rkeys;
    float* roll;

    char tparent[23];
    ulongwxs ntkeys;
    ushortwxs ntflag;
    keyheaderwxs* tkeys;
    pointwxs* tpos;
    ushortwxs tflags1, tflags2;
};

/// The animation of an omni light.
struct kfomniwxs {
    char name[11];
    char parent[23];
    ushortwxs flags1, flags2;

    ulongwxs npkeys;
    ushortwxs npflag;
    keyheaderwxs* pkeys;
    pointwxs* pos;

    ulongwxs nckeys;
    ushortwxs ncflag;
    keyheaderwxs* ckeys;
    fcolorwxs* color;
};

/// The animation of a spotlight and its target.
struct kfspotwxs {
    char name[11];
    char parent[23];
    ushortwxs flags1, flags2;

    ulongwxs npkeys;
    ushortwxs npflag;
    keyheaderwxs* pkeys;
    pointwxs* pos;

    ulongwxs nckeys;
    ushortwxs ncflag;
    keyheaderwxs* ckeys;
    fcolorwxs* color;

    ulongwxs nhkeys;
    ushortwxs nhflag;
    keyheaderwxs* hkeys;
    float* hotspot;

    ulongwxs nfkeys;
    ushortwxs nfflag;
    keyheaderwxs* fkeys;
    float* falloff;

    ulongwxs nrkeys;
    ushortwxs nrflag;
    keyheaderwxs* rkeys;
    float* roll;

    char tparent[23];
    ulongwxs ntkeys;
    ushortwxs ntflag;
    keyheaderwxs* tkeys;
    pointwxs* tpos;
    ushortwxs tflags1, tflags2;
};

/// The animation of the ambient light.
struct kfambientwxs {
    ushortwxs flags1, flags2;

    ulongwxs nckeys;
    ushortwxs ncflag;
    keyheaderwxs* ckeys;
    fcolorwxs* color;
};

/// Functions such as `InitObjectMotionwxs` allocate the structure if `*motion` is null. They also allocate
/// new arrays for each track whose number of keys isn't 0, and free its old arrays.
///
/// Functions such as `GetObjectMotionByIndexwxs` overwrite the structure without freeing its old arrays. If
/// there is no node with this index or name, they leave the structure unchanged.
///
/// Functions such as `PutObjectMotionwxs` replace an existing node with the same name and instance, and keep
/// its extended data.
ZEMSDK_API void InitObjectMotionwxs(kfmeshwxs** motion, ulongwxs positionKeys, ulongwxs rotationKeys,
                                    ulongwxs scaleKeys, ulongwxs morphKeys, ulongwxs hideKeys);
ZEMSDK_API void GetObjectMotionFromChunkwxs(chunkwxs* node, kfmeshwxs** motion);
ZEMSDK_API void GetObjectMotionByIndexwxs(databasewxs* database, ulongwxs index, kfmeshwxs** motion);
ZEMSDK_API void GetObjectMotionByNamewxs(databasewxs* database, const char* name, kfmeshwxs** motion);
ZEMSDK_API ulongwxs GetObjectNodeCountwxs(databasewxs* database);
ZEMSDK_API void PutObjectMotionwxs(databasewxs* database, const kfmeshwxs* motion);
ZEMSDK_API void ReleaseObjectMotionwxs(kfmeshwxs** motion);
/// Sets `bmin` and `bmax` to the bounding box of the mesh.
ZEMSDK_API void ComputeMeshBoundswxs(const meshwxs* mesh, kfmeshwxs* motion);

ZEMSDK_API void InitCameraMotionwxs(kfcamerawxs** motion, ulongwxs positionKeys, ulongwxs fovKeys,
                                    ulongwxs rollKeys, ulongwxs targetKeys);
/// Reads the animation of a camera and of its target. `target` can be null.
ZEMSDK_API void GetCameraMotionFromChunkwxs(chunkwxs* node, chunkwxs* target, kfcamerawxs** motion);
ZEMSDK_API void GetCameraMotionByIndexwxs(databasewxs* database, ulongwxs index, kfcamerawxs** motion);
ZEMSDK_API void GetCameraMotionByNamewxs(databasewxs* database, const char* name, kfcamerawxs** motion);
ZEMSDK_API ulongwxs GetCameraNodeCountwxs(databasewxs* database);
ZEMSDK_API void PutCameraMotionwxs(databasewxs* database, const kfcamerawxs* motion);
ZEMSDK_API void ReleaseCameraMotionwxs(kfcamerawxs** motion);

ZEMSDK_API void InitOmnilightMotionwxs(kfomniwxs** motion, ulongwxs positionKeys, ulongwxs colorKeys);
ZEMSDK_API void GetOmnilightMotionFromChunkwxs(chunkwxs* node, kfomniwxs** motion);
ZEMSDK_API void GetOmnilightMotionByIndexwxs(databasewxs* database, ulongwxs index, kfomniwxs** motion);
ZEMSDK_API void GetOmnilightMotionByNamewxs(databasewxs* database, const char* name, kfomniwxs** motion);
ZEMSDK_API ulongwxs GetOmnilightNodeCountwxs(databasewxs* database);
ZEMSDK_API void PutOmnilightMotionwxs(databasewxs* database, const kfomniwxs* motion);
ZEMSDK_API void ReleaseOmnilightMotionwxs(kfomniwxs** motion);

ZEMSDK_API void InitSpotlightMotionwxs(kfspotwxs** motion, ulongwxs positionKeys, ulongwxs colorKeys,
                                       ulongwxs hotspotKeys, ulongwxs falloffKeys, ulongwxs rollKeys,
                                       ulongwxs targetKeys);
/// Reads the animation of a spotlight and of its target. `target` can be null.
ZEMSDK_API void GetSpotlightMotionFromChunkwxs(chunkwxs* node, chunkwxs* target, kfspotwxs** motion);
ZEMSDK_API void GetSpotlightMotionByIndexwxs(databasewxs* database, ulongwxs index, kfspotwxs** motion);
ZEMSDK_API void GetSpotlightMotionByNamewxs(databasewxs* database, const char* name, kfspotwxs** motion);
ZEMSDK_API void PutSpotlightMotionwxs(databasewxs* database, const kfspotwxs* motion);
ZEMSDK_API void ReleaseSpotlightMotionwxs(kfspotwxs** motion);

ZEMSDK_API void InitAmbientMotionwxs(kfambientwxs** motion, ulongwxs colorKeys);
ZEMSDK_API void GetAmbientMotionFromChunkwxs(chunkwxs* node, kfambientwxs** motion);
ZEMSDK_API void GetAmbientMotionwxs(databasewxs* database, kfambientwxs** motion);
ZEMSDK_API void PutAmbientMotionwxs(databasewxs* database, const kfambientwxs* motion);
ZEMSDK_API void ReleaseAmbientMotionwxs(kfambientwxs** motion);

}  // namespace zemsdk_vq_infra
