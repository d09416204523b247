#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

/// The bits of MAT_MAP_TILING.
enum : ushortwxs {
    TEX_DECAL = 0x1,
    TEX_MIRROR = 0x2,
    TEX_UNUSED1 = 0x4,
    TEX_INVERT = 0x8,
    TEX_NOWRAP = 0x10,
    TEX_SAT = 0x20,
    TEX_ALPHA_SOURCE = 0x40,
    TEX_TINT = 0x80,
    TEX_DONT_USE_ALPHA = 0x100,
    TEX_RGB_TINT = 0x200,
};

/// `texmapwxs::tiling`
enum : ulongwxs { WXS_TILE = 1, WXS_DECAL, WXS_TILE_AND_DECAL };
/// `texmapwxs::filter`
enum : ulongwxs { WXS_FILTER_PYRAMIDAL, WXS_FILTER_SUMMED_AREA };
/// `texmapwxs::source`
enum : ulongwxs {
    WXS_SOURCE_RGB,
    WXS_SOURCE_ALPHA,
    WXS_SOURCE_LUMINANCE_TINT,
    WXS_SOURCE_ALPHA_TINT,
    WXS_SOURCE_RGB_TINT,
};
/// `materialwxs::shading`
enum : ulongwxs {
    WXS_SHADING_WIRE,
    WXS_SHADING_FLAT,
    WXS_SHADING_GOURAUD,
    WXS_SHADING_PHONG,
    WXS_SHADING_METAL,
};

/// One map slot of a material.
struct texmapwxs {
    char name[13];  ///< Of the bitmap; empty in a slot that isn't used.
    float percent;
    ulongwxs tiling;
    ubytewxs ignorealpha;
    ulongwxs filter;
    float blur;
    ubytewxs mirror, negative;
    float uscale, vscale, uoffset, voffset, rotation;
    ulongwxs source;
    fcolorwxs tint1, tint2, redtint, greentint, bluetint;
    ulongwxs datasize;
    ubytewxs* data;  ///< The parameters of a procedural texture, owned by the material.
};

/// Percentages are fractions here, 1 being all; the file holds whole percents, and colours as bytes.
struct materialwxs {
    char name[17];
    fcolorwxs ambient, diffuse, specular;
    float shininess, shinstrength, blur, transparency;
    float transfalloff;  ///< Negative for a falloff inward.
    float selfillumpct, wiresize;
    ulongwxs shading;
    ubytewxs useblur, usefall, twosided, selfillum, additive, usewire, usewireabs, facemap, soften;
    texmapwxs texture, texmask, tex2, tex2mask, opacity, opacitymask, bump, bumpmask;
    texmapwxs specularmap, specularmask, shinmap, shinmask, selfimap, selfimask, reflect;
    ulongwxs useauto;  ///< An automatic cubic reflection map, which the next four describe.
    ubytewxs firstframe, flatmirror;
    ulongwxs automapsize, nthframe;
    texmapwxs reflmask;
};

/// Frees nothing. Answers 0.
ZEMSDK_API int InitMaterialwxs(materialwxs** material);
ZEMSDK_API void InitTexMapwxs(texmapwxs* map);
ZEMSDK_API void ReleaseMaterialwxs(materialwxs** material);

ZEMSDK_API ulongwxs GetMaterialCountwxs(databasewxs* database);
/// An index or a name that isn't there changes nothing and is no error.
ZEMSDK_API void GetMaterialByIndexwxs(databasewxs* database, ulongwxs index, materialwxs** material);
ZEMSDK_API void GetMaterialByNamewxs(databasewxs* database, const char* name, materialwxs** material);
ZEMSDK_API void GetMaterialNameListwxs(databasewxs* database, namelistwxs** names);
/// A child that is neither of a material nor extended data is ERR_INVALID_CHUNK.
ZEMSDK_API void GetMaterialFromChunkwxs(chunkwxs* entry, materialwxs** material);
/// Replaces a material of that name in its place and keeps its extended data.
ZEMSDK_API void PutMaterialwxs(databasewxs* database, const materialwxs* material);

ZEMSDK_API void GetTexMapFromChunkwxs(chunkwxs* slot, texmapwxs* map);
ZEMSDK_API void PutTexMapwxs(chunkwxs* slot, const texmapwxs* map);
/// The percentage below the chunk, as a fraction; 0 when there is none.
ZEMSDK_API float GetPercentagewxs(chunkwxs* chunk);

ZEMSDK_API void CopyMaterialByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs index);
ZEMSDK_API void CopyMaterialByNamewxs(databasewxs* target, databasewxs* source, const char* name);
ZEMSDK_API void DeleteMaterialByIndexwxs(databasewxs* database, ulongwxs index);
ZEMSDK_API void DeleteMaterialByNamewxs(databasewxs* database, const char* name);

}  // namespace zemsdk_vq_infra
