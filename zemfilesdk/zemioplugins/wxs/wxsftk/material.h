#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

/// The bits of the value in a MAT_MAP_TILING chunk.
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

/// The values of `texmapwxs::tiling`.
enum : ulongwxs { WXS_TILE = 1, WXS_DECAL, WXS_TILE_AND_DECAL };
/// The values of `texmapwxs::filter`.
enum : ulongwxs { WXS_FILTER_PYRAMIDAL, WXS_FILTER_SUMMED_AREA };
/// The values of `texmapwxs::source`.
enum : ulongwxs {
    WXS_SOURCE_RGB,
    WXS_SOURCE_ALPHA,
    WXS_SOURCE_LUMINANCE_TINT,
    WXS_SOURCE_ALPHA_TINT,
    WXS_SOURCE_RGB_TINT,
};
/// The values of `materialwxs::shading`.
enum : ulongwxs {
    WXS_SHADING_WIRE,
    WXS_SHADING_FLAT,
    WXS_SHADING_GOURAUD,
    WXS_SHADING_PHONG,
    WXS_SHADING_METAL,
};

/// A map of a material, such as a texture or its mask.
struct texmapwxs {
    char name[13];  ///< The file name of the bitmap. Empty if the material doesn't use this map.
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

/// A material. Percentages are stored as fractions, so 1 means 100 percent. `PutMaterialwxs` converts them to
/// whole percentages, and colors to 8 bits per channel.
struct materialwxs {
    char name[17];
    fcolorwxs ambient, diffuse, specular;
    float shininess, shinstrength, blur, transparency;
    float transfalloff;  ///< Negative if the transparency falls off inward.
    float selfillumpct, wiresize;
    ulongwxs shading;
    ubytewxs useblur, usefall, twosided, selfillum, additive, usewire, usewireabs, facemap, soften;
    texmapwxs texture, texmask, tex2, tex2mask, opacity, opacitymask, bump, bumpmask;
    texmapwxs specularmap, specularmask, shinmap, shinmask, selfimap, selfimask, reflect;
    ulongwxs useauto;  ///< Whether reflections use an automatic cube map. The members from `firstframe` to
                       ///< `nthframe` are its settings.
    ubytewxs firstframe, flatmirror;
    ulongwxs automapsize, nthframe;
    texmapwxs reflmask;
};

/// Sets all members to their defaults, without freeing old data. Allocates the material first if `*material`
/// is null. Always returns 0.
ZEMSDK_API int InitMaterialwxs(materialwxs** material);
ZEMSDK_API void InitTexMapwxs(texmapwxs* map);
ZEMSDK_API void ReleaseMaterialwxs(materialwxs** material);

ZEMSDK_API ulongwxs GetMaterialCountwxs(databasewxs* database);
/// `GetMaterialByIndexwxs` and `GetMaterialByNamewxs` leave `*material` unchanged if there is no such
/// material. This is not an error.
ZEMSDK_API void GetMaterialByIndexwxs(databasewxs* database, ulongwxs index, materialwxs** material);
ZEMSDK_API void GetMaterialByNamewxs(databasewxs* database, const char* name, materialwxs** material);
ZEMSDK_API void GetMaterialNameListwxs(databasewxs* database, namelistwxs** names);
/// Reads a material from a MAT_ENTRY chunk. Ignores extended data, but records ERR_INVALID_CHUNK for any
/// other child that isn't part of a material.
ZEMSDK_API void GetMaterialFromChunkwxs(chunkwxs* entry, materialwxs** material);
/// Stores a material. If a material with the same name exists, it is replaced. Its position in the file and
/// its extended data are kept.
ZEMSDK_API void PutMaterialwxs(databasewxs* database, const materialwxs* material);

ZEMSDK_API void GetTexMapFromChunkwxs(chunkwxs* slot, texmapwxs* map);
ZEMSDK_API void PutTexMapwxs(chunkwxs* slot, const texmapwxs* map);
/// Returns the percentage that the chunk contains, as a fraction. Returns 0 if there is none.
ZEMSDK_API float GetPercentagewxs(chunkwxs* chunk);

ZEMSDK_API void CopyMaterialByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs index);
ZEMSDK_API void CopyMaterialByNamewxs(databasewxs* target, databasewxs* source, const char* name);
ZEMSDK_API void DeleteMaterialByIndexwxs(databasewxs* database, ulongwxs index);
ZEMSDK_API void DeleteMaterialByNamewxs(databasewxs* database, const char* name);

}  // namespace zemsdk_vq_infra
