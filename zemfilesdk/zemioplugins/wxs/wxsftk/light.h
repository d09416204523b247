#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

/// What a spotlight has in addition to an omni light.
struct spotlightwxs {
    pointwxs target;
    float hotspot, falloff, roll, aspect;
    ubytewxs shadowed;
    ulongwxs shadowtype;   ///< 1: ray-traced.
    ubytewxs localshadow;  ///< Whether the next three are used.
    float shadowbias, shadowfilter;
    ushortwxs shadowsize;
    float raybias;
    ulongwxs conetype;  ///< 1: rectangular.
    ubytewxs seecone, overshoot, projector;
    char* projectorname;
};

/// A light owns all that it points to. Its flags count as set only when they are 1.
struct lightwxs {
    char name[11];
    pointwxs pos;
    fcolorwxs color;
    float multiplier;
    ubytewxs dloff, attenuate;
    float innerrange, outerrange;
    namelistwxs* exclude;
    spotlightwxs* spot;  ///< Null in an omni light.
};

/// Leaves `spot` as it is.
ZEMSDK_API void InitLightwxs(lightwxs** light);
ZEMSDK_API void InitSpotlightwxs(lightwxs** light);
ZEMSDK_API void ReleaseLightwxs(lightwxs** light);

ZEMSDK_API ulongwxs GetOmnilightCountwxs(databasewxs* database);
ZEMSDK_API ulongwxs GetSpotlightCountwxs(databasewxs* database);
/// An index or a name that isn't there, or a light of the other kind, changes nothing and is no error.
ZEMSDK_API void GetOmnilightByIndexwxs(databasewxs* database, ulongwxs index, lightwxs** light);
ZEMSDK_API void GetSpotlightByIndexwxs(databasewxs* database, ulongwxs index, lightwxs** light);
ZEMSDK_API void GetOmnilightByNamewxs(databasewxs* database, const char* name, lightwxs** light);
ZEMSDK_API void GetSpotlightByNamewxs(databasewxs* database, const char* name, lightwxs** light);
ZEMSDK_API void GetOmnilightNameListwxs(databasewxs* database, namelistwxs** names);
ZEMSDK_API void GetSpotlightNameListwxs(databasewxs* database, namelistwxs** names);
ZEMSDK_API void GetLightFromChunkwxs(chunkwxs* object, lightwxs** light);

/// All three go by `spot`. They replace an object of that name in its place and keep its extended data.
/// An excluded name of more than 10 characters, or a projector's of more than 12, is ERR_STRING_TOO_LONG.
ZEMSDK_API void PutLightwxs(databasewxs* database, const lightwxs* light);
ZEMSDK_API void PutOmnilightwxs(databasewxs* database, const lightwxs* light);
ZEMSDK_API void PutSpotlightwxs(databasewxs* database, const lightwxs* light);

/// The value is any four bytes.
ZEMSDK_API void AddFloatChunkwxs(chunkwxs* parent, ulongwxs tag, const void* value);

}  // namespace zemsdk_vq_infra
