#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// What holds for a whole scene. An init or a get makes the structure when the holder is null, and starts
// from the defaults. A copy replaces what the source has, its choice of the setting in use included, and
// leaves the rest.

/// `atmospherewxs::active`
enum : ulongwxs { WXS_NO_ATMOSPHERE, WXS_FOG, WXS_LAYER_FOG, WXS_DISTANCE_CUE };

/// The settings of fog, layered fog and distance cue, and which of them is in use.
struct atmospherewxs {
    struct {
        float nearplane, neardensity, farplane, fardensity;
        fcolorwxs color;
        ubytewxs background;
    } fog;
    struct {
        float zmin, zmax, density;
        fcolorwxs color;
        ulongwxs falloff;  ///< 0 for none, 1 or 2.
        ubytewxs background;
    } layerfog;
    struct {
        float nearplane, neardimming, farplane, fardimming;
        ubytewxs background;
    } distancecue;
    ulongwxs active;
};

/// `backgroundwxs::active`
enum : ulongwxs { WXS_NO_BACKGROUND, WXS_SOLID_BACKGROUND, WXS_GRADIENT_BACKGROUND, WXS_BITMAP_BACKGROUND };

/// The settings of the background, and which kind of background is in use.
struct backgroundwxs {
    char* bitmap;  ///< Owned; may be null. A put refuses more than 12 characters.
    fcolorwxs solid;
    struct {
        float midpoint;
        fcolorwxs top, middle, bottom;
    } gradient;
    ulongwxs active;
};

/// The scale of the scene, its shadow settings and its ambient light.
struct meshsetwxs {
    float masterscale;
    float shadowbias, raybias;
    shortwxs shadowmapsize;
    float shadowfilter;
    fcolorwxs ambientlight;
    pointwxs oconsts;  ///< The construction plane.
};

/// `viewportwxs::type`
enum : ulongwxs {
    WXS_NO_VIEW,
    WXS_TOP_VIEW,
    WXS_BOTTOM_VIEW,
    WXS_LEFT_VIEW,
    WXS_RIGHT_VIEW,
    WXS_FRONT_VIEW,
    WXS_BACK_VIEW,
    WXS_USER_VIEW,
    WXS_CAMERA_VIEW,
    WXS_VIEW_18,  ///< What the file calls view 18.
};

/// A viewport and its view of the scene.
struct viewportwxs {
    ulongwxs type;
    viewportsizewxs size;
    struct {
        pointwxs center;
        float zoom;
    } ortho;
    struct {
        pointwxs center;
        float zoom, horangle, verangle;
    } user;
    char camera[11];
};

ZEMSDK_API void InitAtmospherewxs(atmospherewxs** atmosphere);
ZEMSDK_API void ReleaseAtmospherewxs(atmospherewxs** atmosphere);
ZEMSDK_API void GetAtmospherewxs(databasewxs* database, atmospherewxs** atmosphere);
ZEMSDK_API void PutAtmospherewxs(databasewxs* database, const atmospherewxs* atmosphere);
ZEMSDK_API void CopyAtmospherewxs(databasewxs* target, databasewxs* source);

/// Frees nothing, and neither does a get: the name of a structure that is used again is the caller's.
ZEMSDK_API void InitBackgroundwxs(backgroundwxs** background);
ZEMSDK_API void ReleaseBackgroundwxs(backgroundwxs** background);
ZEMSDK_API void GetBackgroundwxs(databasewxs* database, backgroundwxs** background);
ZEMSDK_API void PutBackgroundwxs(databasewxs* database, const backgroundwxs* background);
ZEMSDK_API void CopyBackgroundwxs(databasewxs* target, databasewxs* source);

ZEMSDK_API void InitMeshSettingswxs(meshsetwxs** settings);
ZEMSDK_API void ReleaseMeshSettingswxs(meshsetwxs** settings);
ZEMSDK_API void GetMeshSettingswxs(databasewxs* database, meshsetwxs** settings);
ZEMSDK_API void PutMeshSettingswxs(databasewxs* database, const meshsetwxs* settings);
/// All but the ambient light.
ZEMSDK_API void CopyMeshSettingswxs(databasewxs* target, databasewxs* source);

ZEMSDK_API void InitViewportwxs(viewportwxs** viewport);
ZEMSDK_API void ReleaseViewportwxs(viewportwxs** viewport);
/// The layout of KFDATA, or that of MDATA in a database without KFDATA. When there is none, the holder
/// is null afterwards, and what it held is still the caller's.
ZEMSDK_API void GetViewportwxs(databasewxs* database, viewportwxs** viewport);
ZEMSDK_API void PutViewportwxs(databasewxs* database, const viewportwxs* viewport);
ZEMSDK_API void CopyViewportwxs(databasewxs* target, databasewxs* source);
ZEMSDK_API void PutViewportLayoutwxs(chunkwxs* parent, const viewportwxs* viewport);
/// The file holds the width of the view, which is that of the viewport divided by the zoom.
ZEMSDK_API void GetDefaultViewwxs(chunkwxs* mdata, viewportwxs* viewport);
ZEMSDK_API void PutDefaultViewwxs(chunkwxs* mdata, const viewportwxs* viewport);

}  // namespace zemsdk_vq_infra
