#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// Settings of a whole scene. The `Init` and `Get` functions allocate the structure if the pointer to it is
// null. The `Get` functions return default values for settings that the database doesn't contain. The `Copy`
// functions replace only the settings that the source contains. For example, if no background is active in
// the source, the target keeps its active background.

/// The values of `atmospherewxs::active`.
enum : ulongwxs { WXS_NO_ATMOSPHERE, WXS_FOG, WXS_LAYER_FOG, WXS_DISTANCE_CUE };

/// The settings of fog, layered fog and distance cue. The scene uses only the effect that `active` selects.
struct atmospherewxs {
    struct {
        float nearplane, neardensity, farplane, fardensity;
        fcolorwxs color;
        ubytewxs background;
    } fog;
    struct {
        float zmin, zmax, density;
        fcolorwxs color;
        ulongwxs falloff;  ///< The type of the falloff: 1, 2, or 0 for none.
        ubytewxs background;
    } layerfog;
    struct {
        float nearplane, neardimming, farplane, fardimming;
        ubytewxs background;
    } distancecue;
    ulongwxs active;
};

/// The values of `backgroundwxs::active`.
enum : ulongwxs { WXS_NO_BACKGROUND, WXS_SOLID_BACKGROUND, WXS_GRADIENT_BACKGROUND, WXS_BITMAP_BACKGROUND };

/// The settings of all kinds of background. The scene uses only the background that `active` selects.
struct backgroundwxs {
    char* bitmap;  ///< The name of an image file, or null. `ReleaseBackgroundwxs` frees it.
                   ///< `PutBackgroundwxs` rejects names with more than 12 characters.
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
    pointwxs oconsts;  ///< The position of the construction plane.
};

/// The values of `viewportwxs::type`.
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
    WXS_VIEW_18,  ///< The view that has the number 18 in files.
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

/// `InitBackgroundwxs` and `GetBackgroundwxs` overwrite `bitmap` without freeing it. If you use a structure
/// again, free the old name first.
ZEMSDK_API void InitBackgroundwxs(backgroundwxs** background);
ZEMSDK_API void ReleaseBackgroundwxs(backgroundwxs** background);
ZEMSDK_API void GetBackgroundwxs(databasewxs* database, backgroundwxs** background);
ZEMSDK_API void PutBackgroundwxs(databasewxs* database, const backgroundwxs* background);
ZEMSDK_API void CopyBackgroundwxs(databasewxs* target, databasewxs* source);

ZEMSDK_API void InitMeshSettingswxs(meshsetwxs** settings);
ZEMSDK_API void ReleaseMeshSettingswxs(meshsetwxs** settings);
ZEMSDK_API void GetMeshSettingswxs(databasewxs* database, meshsetwxs** settings);
ZEMSDK_API void PutMeshSettingswxs(databasewxs* database, const meshsetwxs* settings);
/// Copies all settings in `meshsetwxs` except the ambient light.
ZEMSDK_API void CopyMeshSettingswxs(databasewxs* target, databasewxs* source);

ZEMSDK_API void InitViewportwxs(viewportwxs** viewport);
ZEMSDK_API void ReleaseViewportwxs(viewportwxs** viewport);
/// Reads the VIEWPORT_LAYOUT in the KFDATA section, or the one in the MDATA section if the database has no
/// KFDATA. If there is no layout, sets `*viewport` to null without freeing the old structure.
ZEMSDK_API void GetViewportwxs(databasewxs* database, viewportwxs** viewport);
ZEMSDK_API void PutViewportwxs(databasewxs* database, const viewportwxs* viewport);
ZEMSDK_API void CopyViewportwxs(databasewxs* target, databasewxs* source);
ZEMSDK_API void PutViewportLayoutwxs(chunkwxs* parent, const viewportwxs* viewport);
/// Reads the DEFAULT_VIEW. Set `viewport->size` first: the file contains the width of the view instead of the
/// zoom, so the zoom is calculated as the width of the viewport divided by the width of the view.
ZEMSDK_API void GetDefaultViewwxs(chunkwxs* mdata, viewportwxs* viewport);
ZEMSDK_API void PutDefaultViewwxs(chunkwxs* mdata, const viewportwxs* viewport);

}  // namespace zemsdk_vq_infra
