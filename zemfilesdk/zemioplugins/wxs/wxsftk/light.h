#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

/// The additional settings of a spotlight.
struct spotlightwxs {
    pointwxs target;
    float hotspot, falloff, roll, aspect;
    ubytewxs shadowed;
    ulongwxs shadowtype;   ///< 1 for ray-traced shadows.
    ubytewxs localshadow;  ///< Whether `shadowbias`, `shadowfilter` and `shadowsize` are used.
    float shadowbias, shadowfilter;
    ushortwxs shadowsize;
    float raybias;
    ulongwxs conetype;  ///< 1 for a rectangular cone.
    ubytewxs seecone, overshoot, projector;
    char* projectorname;
};

/// An omni light or a spotlight. It owns everything that its members point to. A flag such as `dloff` is on
/// only if its value is exactly 1.
struct lightwxs {
    char name[11];
    pointwxs pos;
    fcolorwxs color;
    float multiplier;
    ubytewxs dloff, attenuate;
    float innerrange, outerrange;
    namelistwxs* exclude;
    spotlightwxs* spot;  ///< Null for an omni light.
};

/// Sets all members except `spot` to their defaults. Allocates the light first if `*light` is null.
ZEMSDK_API void InitLightwxs(lightwxs** light);
ZEMSDK_API void InitSpotlightwxs(lightwxs** light);
ZEMSDK_API void ReleaseLightwxs(lightwxs** light);

ZEMSDK_API ulongwxs GetOmnilightCountwxs(databasewxs* database);
ZEMSDK_API ulongwxs GetSpotlightCountwxs(databasewxs* database);
/// `GetOmnilightByIndexwxs`, `GetSpotlightByIndexwxs`, `GetOmnilightByNamewxs` and `GetSpotlightByNamewxs`
/// leave `*light` unchanged if there is no light of the requested kind with this index or name. This is not
/// an error. However, `GetOmnilightByNamewxs` records ERR_WRONG_OBJECT if the name belongs to an object that
/// is not a light.
ZEMSDK_API void GetOmnilightByIndexwxs(databasewxs* database, ulongwxs index, lightwxs** light);
ZEMSDK_API void GetSpotlightByIndexwxs(databasewxs* database, ulongwxs index, lightwxs** light);
ZEMSDK_API void GetOmnilightByNamewxs(databasewxs* database, const char* name, lightwxs** light);
ZEMSDK_API void GetSpotlightByNamewxs(databasewxs* database, const char* name, lightwxs** light);
ZEMSDK_API void GetOmnilightNameListwxs(databasewxs* database, namelistwxs** names);
ZEMSDK_API void GetSpotlightNameListwxs(databasewxs* database, namelistwxs** names);
ZEMSDK_API void GetLightFromChunkwxs(chunkwxs* object, lightwxs** light);

/// Stores a spotlight if `light->spot` is set, otherwise an omni light. `PutOmnilightwxs` and
/// `PutSpotlightwxs` do exactly the same.
///
/// If an object with the same name exists, it is replaced. Its position in the file and its extended data are
/// kept.
///
/// If the name of an excluded object has more than 10 characters, or the name of the projector has more than
/// 12, the function records ERR_STRING_TOO_LONG and stores nothing.
ZEMSDK_API void PutLightwxs(databasewxs* database, const lightwxs* light);
ZEMSDK_API void PutOmnilightwxs(databasewxs* database, const lightwxs* light);
ZEMSDK_API void PutSpotlightwxs(databasewxs* database, const lightwxs* light);

/// Adds a chunk that contains the four bytes to which `value` points. They can be a `float` or an integer.
ZEMSDK_API void AddFloatChunkwxs(chunkwxs* parent, ulongwxs tag, const void* value);

}  // namespace zemsdk_vq_infra
