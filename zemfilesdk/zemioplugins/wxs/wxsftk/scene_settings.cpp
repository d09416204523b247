/*
 * Converts the atmosphere, background, mesh settings and viewport of a scene between plain
 * structures and chunks of the database. The getters for the first three fill a structure with
 * defaults and then overwrite what the MDATA section contains, so missing chunks leave usable
 * values. The put functions replace the chunks, and the copy functions transfer chunks between
 * databases without a structure. Which atmosphere or background is active is expressed by empty
 * selector chunks, whose precedence the getters, put and copy functions take from the same tables.
 * Viewport layouts are stored in KFDATA as well as in MDATA.
 */
#include "zemfilesdk/zemioplugins/wxs/wxsftk/scene_settings.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/object_fields_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

constexpr float kDefaultAmbient = 0.39216f;
// Also stands in for a zoom or view width of 0, which `ViewWidth` and `Zoom` can't divide by.
constexpr float kDefaultZoom = 0.7395f;
// `PutViewportLayoutwxs` also writes the two default angles for views other than the user view.
constexpr float kDefaultHorizontalAngle = 20;
constexpr float kDefaultVerticalAngle = 30;

// The values that a getter returns for parts without a chunk. The background flags are set here,
// but if the chunk exists, the presence of its child or its flag bit decides.
constexpr atmospherewxs kDefaultAtmosphere = {
    {0, 0, 1000, 100, {}, true}, {0, 100, 50, {}, 0, true}, {0, 0, 1000, 100, false}, WXS_NO_ATMOSPHERE};
constexpr backgroundwxs kDefaultBackground = {nullptr, {}, {0.5f, {}, {}, {}}, WXS_NO_BACKGROUND};
constexpr meshsetwxs kDefaultMeshSettings = {
    1, 1, 1, 512, 3, {kDefaultAmbient, kDefaultAmbient, kDefaultAmbient}, {}};
constexpr viewportwxs kDefaultViewport = {WXS_TOP_VIEW,
                                          {0, 0, 1000, 1000},
                                          {{}, kDefaultZoom},
                                          {{}, kDefaultZoom, kDefaultHorizontalAngle, kDefaultVerticalAngle},
                                          ""};

/// The bits of `layerfogdatawxs::flags`.
enum : ulongwxs { kFalloff2 = 0x1, kFalloff1 = 0x2, kLayerFogBackground = 0x100000 };

/// A table row with the tag of an empty chunk such as USE_FOG, and the atmosphere or background that this
/// chunk makes active. If a file contains several of these chunks, the one whose row comes first in the table
/// takes precedence.
struct Selector {
    // The presence of a chunk with this tag is the whole information; it needs no data.
    ulongwxs tag;
    ulongwxs active;
};
using Selectors = Selector[3];

// The order is significant: if a file contains both USE_LAYER_FOG and USE_DISTANCE_CUE, the layer
// fog is active.
constexpr Selectors kAtmosphereSelectors = {
    {USE_FOG, WXS_FOG}, {USE_LAYER_FOG, WXS_LAYER_FOG}, {USE_DISTANCE_CUE, WXS_DISTANCE_CUE}};
constexpr Selectors kBackgroundSelectors = {{USE_BIT_MAP, WXS_BITMAP_BACKGROUND},
                                            {USE_SOLID_BGND, WXS_SOLID_BACKGROUND},
                                            {USE_V_GRADIENT, WXS_GRADIENT_BACKGROUND}};

// Relates the three ways to identify a view: the constant in `viewportwxs::type`, the number in a
// layout, and the tag in a default view.
struct View {
    ulongwxs type;
    shortwxs number;  ///< The number of the view in a VIEWPORT_LAYOUT.
    ulongwxs tag;     ///< The tag of the view in a DEFAULT_VIEW, or NULL_CHUNK.
};

// The row of WXS_NO_VIEW has to be first, because `FindView` falls back to it. It also makes a
// search for NULL_CHUNK find WXS_NO_VIEW rather than WXS_VIEW_18, which has no tag of its own.
constexpr View kViews[] = {
    {WXS_NO_VIEW, 0, NULL_CHUNK},  {WXS_TOP_VIEW, 1, VIEW_TOP},     {WXS_BOTTOM_VIEW, 2, VIEW_BOTTOM},
    {WXS_LEFT_VIEW, 3, VIEW_LEFT}, {WXS_RIGHT_VIEW, 4, VIEW_RIGHT}, {WXS_FRONT_VIEW, 5, VIEW_FRONT},
    {WXS_BACK_VIEW, 6, VIEW_BACK}, {WXS_USER_VIEW, 7, VIEW_USER},   {WXS_CAMERA_VIEW, -1, VIEW_CAMERA},
    {WXS_VIEW_18, 18, NULL_CHUNK},
};

// `PutViewportLayoutwxs` writes this number of records for each of its two data tags.
constexpr int kViewportsInLayout = 5;

/// Returns the first row of `kViews` that has this value in `column`. If there is none, returns the row of
/// WXS_NO_VIEW.
template <class T>
const View& FindView(T View::*column, T value)
{
    // The member pointer selects the column, so one table serves conversions in each direction.
    // The number 3 gives the row of WXS_LEFT_VIEW; the number 12 is in no row and gives
    // WXS_NO_VIEW.
    for (const View& view : kViews) {
        if (view.*column == value) return view;
    }
    return kViews[0];
}

// Assigns the whole structure. This also overwrites pointers in it, such as the bitmap name of a
// background, without freeing what they point to.
template <class T>
void Reset(T** holder, const T& defaults)
{
    if (T* settings = GetOrAllocate(holder)) *settings = defaults;
}

/// Sets the structure to its defaults, and returns the MDATA section from which the caller reads the
/// settings. Returns null if there is no such section or an error occurs.
template <class T>
chunkwxs* BeginGet(databasewxs* database, T** holder, const T& defaults)
{
    // The arguments are checked before the reset, so an invalid database leaves the caller's
    // structure unchanged.
    if (!Require(holder != nullptr) || !CheckDatabase(database)) return nullptr;
    Reset(holder, defaults);
    // If the section is missing, the caller gets null and returns, and the defaults remain as the
    // result.
    return ftkerrwxs ? nullptr : FindSection(database->topchunk, MDATA);
}

/// Checks the arguments, and returns the MDATA section to which the caller writes the settings. Adds the
/// section if it is missing. Returns null if an error occurs.
chunkwxs* BeginPut(databasewxs* database, const void* settings)
{
    if (!Require(settings != nullptr) || !CheckDatabase(database)) return nullptr;
    return FindOrAddSection(database->topchunk, MDATA);
}

/// Copies the data of a chunk to `value`, and then frees the data if it can be read from the file again.
/// Returns false if there is no data.
template <class T>
bool ExtractValue(chunkwxs* chunk, T& value)
{
    // A pending error prevents further reads, so a getter can call this repeatedly without testing
    // for errors in between. `value` may be uninitialized after a failure, so callers with a local
    // variable use it only if this returns true.
    if (ftkerrwxs || !GetValue(chunk, value)) return false;
    FreeFileChunkDatawxs(chunk);
    return true;
}

ulongwxs GetActiveSetting(const chunkwxs* mdata, const Selectors& selectors)
{
    // Searches in the order of the table, not of the file, which gives the first row its
    // precedence.
    for (const Selector& selector : selectors) {
        if (!ftkerrwxs && FindChild(mdata, selector.tag) != nullptr) return selector.active;
    }
    // Zero means that no selector was found or that an error is pending. `DeleteOtherSelectors`
    // relies on it.
    return 0;
}

bool IsSelector(const chunkwxs& chunk, const Selectors& selectors)
{
    return std::any_of(std::begin(selectors), std::end(selectors),
                       [&chunk](const Selector& selector) { return selector.tag == chunk.tag; });
}

/// Stores which atmosphere or background is active. Removes all old chunks with this information, because
/// they could take precedence over the new chunk. The new chunk gets the position of the first old one.
void PutActiveSetting(chunkwxs* mdata, const Selectors& selectors, ulongwxs active)
{
    if (ftkerrwxs) return;
    chunkwxs* replaced = nullptr;
    for (chunkwxs* child : Children(mdata)) {
        if (!IsSelector(*child, selectors)) continue;
        DeleteChunkwxs(child);
        // Remembers the first old chunk, whose place in the list is used again below. This relies
        // on `DeleteChunkwxs` leaving the chunk in the list while the loop continues.
        if (replaced == nullptr) replaced = child;
    }
    for (const Selector& selector : selectors) {
        // If `active` is in no row, nothing is added and the old selectors stay deleted, so no
        // setting is active.
        if (selector.active != active) continue;
        if (replaced != nullptr) {
            // The new tag puts the deleted chunk back into use. If the children were
            // USE_DISTANCE_CUE, FOG and USE_FOG, and the layer fog becomes active, the first one
            // turns into USE_LAYER_FOG and the last one stays deleted.
            replaced->tag = selector.tag;
        } else {
            AddChunk(mdata, selector.tag);
        }
    }
}

/// Reads the colors from the children of `parent`, in the order of the file. If there are also linear colors
/// (LIN_COLOR_F), they replace the others.
void GetColors(const chunkwxs* parent, std::initializer_list<fcolorwxs*> colors)
{
    // The linear colors come second, so that they overwrite the others.
    for (const ulongwxs tag : {COLOR_F, LIN_COLOR_F}) {
        // Each pass starts again at the first color. If a gradient has three COLOR_F chunks but
        // one LIN_COLOR_F, the linear color replaces the top color and the other two remain.
        auto color = colors.begin();
        for (chunkwxs* child : Children(parent)) {
            // Chunks beyond the expected number of colors are ignored.
            if (child->tag == tag && color != colors.end()) ExtractValue(child, **color++);
        }
    }
}

// Writes each color under both tags with the same value, so a gradient gets six chunks. Appending
// them at the end keeps the order from which `GetColors` tells top, middle and bottom apart.
void AddColors(chunkwxs* parent, std::initializer_list<fcolorwxs> colors)
{
    for (const fcolorwxs& color : colors) {
        for (const ulongwxs tag : {COLOR_F, LIN_COLOR_F}) AddRecord(parent, tag, color, ChildPosition::kLast);
    }
}

/// Reads the ambient color from the child with the tag `floatTag` or, if there is none, from the child with
/// the tag `byteTag`. Divides bytes by 256, although the bytes of material colors are divided by 255.
void GetAmbientColor(const chunkwxs* ambient, ulongwxs floatTag, ulongwxs byteTag, fcolorwxs& color)
{
    if (ExtractValue(FindChild(ambient, floatTag), color)) return;
    // A byte of 128 becomes 0.5, and 255 becomes about 0.996. If this chunk is missing too, the
    // color doesn't change.
    if (color24wxs bytes; ExtractValue(FindChild(ambient, byteTag), bytes))
        color = {bytes.r / 256.0f, bytes.g / 256.0f, bytes.b / 256.0f};
}

void CopySettings(databasewxs* target, databasewxs* source, ulongwxs section,
                  std::initializer_list<ulongwxs> tags)
{
    if (!Require(target != nullptr && source != nullptr)) return;
    // Copying a database to itself would replace children of the list that the loop walks through.
    if (!CheckDatabase(target) || !CheckDatabase(source) || target == source) return;
    const chunkwxs* from = FindSection(source->topchunk, section);
    // Returns before the section is added to the target, so a source without this section doesn't
    // create an empty one there.
    if (from == nullptr) return;
    chunkwxs* to = FindOrAddSection(target->topchunk, section);
    for (chunkwxs* child : Children(from)) {
        // Replaces only what the source contains. If it has FOG but no LAYER_FOG, the target keeps
        // its own LAYER_FOG.
        if (std::count(tags.begin(), tags.end(), child->tag) > 0) ReplaceChildByCopy(to, child);
    }
}

/// Makes the active atmosphere or background of the source active in the target too. Call this after copying
/// the chunks of the source. Old chunks of the target, such as USE_FOG, could take precedence over the copied
/// ones, so this function deletes them.
void DeleteOtherSelectors(databasewxs* target, databasewxs* source, const Selectors& selectors)
{
    // An invalid argument has already caused an error in `CopySettings`, so this also protects the
    // access to `source` and `target` below.
    if (ftkerrwxs) return;
    const chunkwxs* from = FindSection(source->topchunk, MDATA);
    const ulongwxs active = GetActiveSetting(from, selectors);
    const chunkwxs* to = FindSection(target->topchunk, MDATA);
    // If the source has no active setting, the selectors of the target remain as they are.
    if (active == 0 || GetActiveSetting(to, selectors) == active) return;
    for (chunkwxs* child : Children(to)) {
        // Deletes just the selectors that the source lacks. If the source has USE_DISTANCE_CUE and
        // the target had USE_FOG, the target now has both and the fog would win. Deleting USE_FOG
        // leaves the distance cue active.
        if (IsSelector(*child, selectors) && FindChild(from, child->tag) == nullptr) DeleteChunkwxs(child);
    }
}

void GetActiveView(chunkwxs* chunk, viewportwxs& viewport)
{
    const viewportdatawxs* data = Record<viewportdatawxs>(chunk);
    if (data == nullptr) return;
    // An unknown number gives WXS_NO_VIEW.
    viewport.type = FindView(&View::number, data->view).type;
    // The record has one center and one zoom for the different kinds of view, so both structures
    // get them, whatever the type is.
    viewport.ortho = {data->center, data->zoom};
    viewport.user = {data->center, data->zoom, data->horangle, data->verangle};
    CopyText(viewport.camera, data->camera);
}

void GetLayout(chunkwxs* chunk, viewportwxs& viewport)
{
    // If the layout has no data, `top` stays 0 and the first viewport is used.
    viewportlayoutwxs layout = {};
    ExtractValue(chunk, layout);
    int count = 0;
    bool hasNewerData = false;
    for (chunkwxs* child : Children(chunk)) {
        if (ftkerrwxs) return;
        if (child->tag == VIEWPORT_SIZE) ExtractValue(child, viewport.size);
        // As soon as a VIEWPORT_DATA_3 has been found, VIEWPORT_DATA chunks are no longer counted.
        // `PutViewportLayoutwxs` writes the newer ones first, so with a `top` of 2 the third
        // VIEWPORT_DATA_3 is read.
        hasNewerData = hasNewerData || child->tag == VIEWPORT_DATA_3;
        if (child->tag == (hasNewerData ? VIEWPORT_DATA_3 : VIEWPORT_DATA) && count++ == layout.top)
            GetActiveView(child, viewport);
    }
}

// Layouts store a zoom, but default views store the width of the visible area. A viewport with a
// width of 1000 and a zoom of 0.5 shows a width of 2000.
float ViewWidth(const viewportwxs& viewport, float zoom)
{
    return viewport.size.width / (zoom != 0 ? zoom : kDefaultZoom);
}

// The inverse of `ViewWidth`: 1000 / 2000 gives 0.5 again. The result is meaningful only if
// `viewport.size` is already set.
float Zoom(const viewportwxs& viewport, float viewWidth)
{
    return viewWidth != 0 ? viewport.size.width / viewWidth : kDefaultZoom;
}

}  // namespace

void InitAtmospherewxs(atmospherewxs** atmosphere)
{
    Reset(atmosphere, kDefaultAtmosphere);
}

void ReleaseAtmospherewxs(atmospherewxs** atmosphere)
{
    if (atmosphere != nullptr) Release(*atmosphere);
}

void GetAtmospherewxs(databasewxs* database, atmospherewxs** atmosphere)
{
    const chunkwxs* mdata = BeginGet(database, atmosphere, kDefaultAtmosphere);
    if (mdata == nullptr) return;
    // These are references, so assignments to them change the caller's structure.
    auto& [fog, layer, cue, active] = **atmosphere;

    chunkwxs* chunk = FindChild(mdata, FOG);
    if (fogdatawxs data; ExtractValue(chunk, data)) {
        // The flag has no value in the file; the presence of the empty chunk sets it.
        const bool background = FindChild(chunk, FOG_BGND) != nullptr;
        // Replaces the defaults completely. The color becomes zero here and stays so if the chunk
        // has no COLOR_F.
        fog = {data.nearplane, data.neardensity, data.farplane, data.fardensity, {}, background};
        ExtractValue(FindChild(chunk, COLOR_F), fog.color);
    }

    chunk = FindChild(mdata, LAYER_FOG);
    if (layerfogdatawxs data; ExtractValue(chunk, data)) {
        // If both bits are set, `kFalloff1` takes precedence. Flags of 0x100002 give a falloff of
        // 1 with the background included.
        const ulongwxs falloff = (data.flags & kFalloff1) != 0 ? 1 : (data.flags & kFalloff2) != 0 ? 2 : 0;
        layer = {data.zmin, data.zmax, data.density, {}, falloff, (data.flags & kLayerFogBackground) != 0};
        ExtractValue(FindChild(chunk, COLOR_F), layer.color);
    }

    chunk = FindChild(mdata, DISTANCE_CUE);
    if (fogdatawxs data; ExtractValue(chunk, data)) {
        const bool background = FindChild(chunk, DCUE_BGND) != nullptr;
        cue = {data.nearplane, data.neardensity, data.farplane, data.fardensity, background};
    }

    active = GetActiveSetting(mdata, kAtmosphereSelectors);
}

void PutAtmospherewxs(databasewxs* database, const atmospherewxs* atmosphere)
{
    chunkwxs* mdata = BeginPut(database, atmosphere);
    if (mdata == nullptr) return;
    const auto& [fog, layer, cue, active] = *atmosphere;

    // The data of the three atmospheres is written regardless of which one is active, so inactive
    // settings aren't lost.
    chunkwxs* chunk = ReplaceChild(mdata, FOG);
    SetRecord(chunk, fogdatawxs{fog.nearplane, fog.neardensity, fog.farplane, fog.fardensity});
    AddRecord(chunk, COLOR_F, fog.color);
    if (fog.background != 0) AddChunk(chunk, FOG_BGND);

    // A falloff other than 1 or 2 sets neither bit and is read back as 0.
    ulongwxs flags = 0;
    if (layer.falloff == 1) flags |= kFalloff1;
    if (layer.falloff == 2) flags |= kFalloff2;
    if (layer.background != 0) flags |= kLayerFogBackground;
    chunk = ReplaceChild(mdata, LAYER_FOG);
    SetRecord(chunk, layerfogdatawxs{layer.zmin, layer.zmax, layer.density, flags});
    AddRecord(chunk, COLOR_F, layer.color);

    chunk = ReplaceChild(mdata, DISTANCE_CUE);
    SetRecord(chunk, fogdatawxs{cue.nearplane, cue.neardimming, cue.farplane, cue.fardimming});
    if (cue.background != 0) AddChunk(chunk, DCUE_BGND);

    PutActiveSetting(mdata, kAtmosphereSelectors, active);
}

void CopyAtmospherewxs(databasewxs* target, databasewxs* source)
{
    CopySettings(target, source, MDATA,
                 {FOG, USE_FOG, DISTANCE_CUE, USE_DISTANCE_CUE, LAYER_FOG, USE_LAYER_FOG});
    // Has to follow the copy, because it compares the selectors that the target has afterwards.
    DeleteOtherSelectors(target, source, kAtmosphereSelectors);
}

void InitBackgroundwxs(backgroundwxs** background)
{
    Reset(background, kDefaultBackground);
}

void ReleaseBackgroundwxs(backgroundwxs** background)
{
    if (background == nullptr || *background == nullptr) return;
    // The structure owns the name, which has to be freed while the structure still exists.
    Freewxs((*background)->bitmap);
    Release(*background);
}

void GetBackgroundwxs(databasewxs* database, backgroundwxs** background)
{
    const chunkwxs* mdata = BeginGet(database, background, kDefaultBackground);
    if (mdata == nullptr) return;
    auto& [bitmap, solid, gradient, active] = **background;

    if (chunkwxs* chunk = FindChild(mdata, BIT_MAP)) {
        const char* name = GetText(chunk);
        // The structure gets its own copy, which `ReleaseBackgroundwxs` frees.
        if (!ftkerrwxs) bitmap = DuplicateText(name);
    }
    GetColors(FindChild(mdata, SOLID_BGND), {&solid});

    chunkwxs* chunk = FindChild(mdata, V_GRADIENT);
    // The midpoint is the data of the chunk itself, whereas the colors are its children.
    ExtractValue(chunk, gradient.midpoint);
    GetColors(chunk, {&gradient.top, &gradient.middle, &gradient.bottom});

    active = GetActiveSetting(mdata, kBackgroundSelectors);
}

void PutBackgroundwxs(databasewxs* database, const backgroundwxs* background)
{
    chunkwxs* mdata = BeginPut(database, background);
    // The name is checked before a chunk is replaced, so a name that is too long leaves the old
    // background in the database.
    if (mdata == nullptr || !CheckTextFits(BIT_MAP, background->bitmap)) return;
    const auto& [bitmap, solid, gradient, active] = *background;

    SetText(ReplaceChild(mdata, BIT_MAP), bitmap);
    AddColors(ReplaceChild(mdata, SOLID_BGND), {solid});
    // `SetRecord` returns the chunk, so the colors become children of the chunk that stores the
    // midpoint.
    AddColors(SetRecord(ReplaceChild(mdata, V_GRADIENT), gradient.midpoint),
              {gradient.top, gradient.middle, gradient.bottom});
    PutActiveSetting(mdata, kBackgroundSelectors, active);
}

void CopyBackgroundwxs(databasewxs* target, databasewxs* source)
{
    CopySettings(target, source, MDATA,
                 {BIT_MAP, USE_BIT_MAP, SOLID_BGND, USE_SOLID_BGND, V_GRADIENT, USE_V_GRADIENT});
    DeleteOtherSelectors(target, source, kBackgroundSelectors);
}

void InitMeshSettingswxs(meshsetwxs** settings)
{
    Reset(settings, kDefaultMeshSettings);
}

void ReleaseMeshSettingswxs(meshsetwxs** settings)
{
    if (settings != nullptr) Release(*settings);
}

void GetMeshSettingswxs(databasewxs* database, meshsetwxs** holder)
{
    const chunkwxs* mdata = BeginGet(database, holder, kDefaultMeshSettings);
    if (mdata == nullptr) return;
    meshsetwxs& settings = **holder;

    ExtractValue(FindChild(mdata, MASTER_SCALE), settings.masterscale);
    ExtractValue(FindChild(mdata, LO_SHADOW_BIAS), settings.shadowbias);
    ExtractValue(FindChild(mdata, RAY_BIAS), settings.raybias);
    ExtractValue(FindChild(mdata, SHADOW_MAP_SIZE), settings.shadowmapsize);
    ExtractValue(FindChild(mdata, SHADOW_FILTER), settings.shadowfilter);
    ExtractValue(FindChild(mdata, O_CONSTS), settings.oconsts);

    const chunkwxs* ambient = FindChild(mdata, AMBIENT_LIGHT);
    GetAmbientColor(ambient, COLOR_F, COLOR_24, settings.ambientlight);
    // Has to be the second call, so that a linear ambient color replaces the other one.
    GetAmbientColor(ambient, LIN_COLOR_F, LIN_COLOR_24, settings.ambientlight);
}

void PutMeshSettingswxs(databasewxs* database, const meshsetwxs* settings)
{
    chunkwxs* mdata = BeginPut(database, settings);
    if (mdata == nullptr) return;
    // `SaveDatabasewxs` replaces this 0 with the actual version.
    SetRecord(ReplaceChild(mdata, MESH_VERSION), longwxs{0});
    SetRecord(ReplaceChild(mdata, MASTER_SCALE), settings->masterscale);
    SetRecord(ReplaceChild(mdata, LO_SHADOW_BIAS), settings->shadowbias);
    SetRecord(ReplaceChild(mdata, SHADOW_MAP_SIZE), settings->shadowmapsize);
    SetRecord(ReplaceChild(mdata, SHADOW_FILTER), settings->shadowfilter);
    SetRecord(ReplaceChild(mdata, RAY_BIAS), settings->raybias);
    AddColors(ReplaceChild(mdata, AMBIENT_LIGHT), {settings->ambientlight});
    SetRecord(ReplaceChild(mdata, O_CONSTS), settings->oconsts);
}

void CopyMeshSettingswxs(databasewxs* target, databasewxs* source)
{
    // AMBIENT_LIGHT isn't in the list, so the target keeps its own ambient color.
    CopySettings(
        target, source, MDATA,
        {MASTER_SCALE, LO_SHADOW_BIAS, SHADOW_MAP_SIZE, SHADOW_FILTER, RAY_BIAS, O_CONSTS, MESH_VERSION});
}

void InitViewportwxs(viewportwxs** viewport)
{
    Reset(viewport, kDefaultViewport);
}

void ReleaseViewportwxs(viewportwxs** viewport)
{
    if (viewport != nullptr) Release(*viewport);
}

void GetViewportwxs(databasewxs* database, viewportwxs** viewport)
{
    if (!Require(viewport != nullptr) || !CheckDatabase(database)) return;
    const chunkwxs* section = FindSection(database->topchunk, KFDATA);
    // MDATA is used only if there is no KFDATA section. A KFDATA section without a layout counts
    // as having no viewport.
    if (section == nullptr) section = FindSection(database->topchunk, MDATA);
    chunkwxs* layout = FindChild(section, VIEWPORT_LAYOUT);
    // Unlike the other getters, this returns null instead of defaults, so callers can tell that
    // the layout is missing.
    if (layout == nullptr) {
        *viewport = nullptr;
        return;
    }

    InitViewportwxs(viewport);
    if (!ftkerrwxs) GetLayout(layout, **viewport);
    // Adds a second error to the one that has occurred, to record that the whole operation failed.
    Require(!ftkerrwxs, ERR_GET_FAILED);
}

void PutViewportwxs(databasewxs* database, const viewportwxs* viewport)
{
    chunkwxs* mdata = BeginPut(database, viewport);
    if (mdata == nullptr) return;
    PutViewportLayoutwxs(mdata, viewport);
    PutDefaultViewwxs(mdata, viewport);
    // `GetViewportwxs` prefers KFDATA, so a layout written to MDATA alone could be hidden by an
    // older one there.
    if (chunkwxs* kfdata = FindOrAddSection(database->topchunk, KFDATA))
        PutViewportLayoutwxs(kfdata, viewport);
}

void CopyViewportwxs(databasewxs* target, databasewxs* source)
{
    CopySettings(target, source, MDATA, {VIEWPORT_LAYOUT, DEFAULT_VIEW});
    if (!ftkerrwxs) CopySettings(target, source, KFDATA, {VIEWPORT_LAYOUT});
}

void PutViewportLayoutwxs(chunkwxs* parent, const viewportwxs* viewport)
{
    if (!Require(parent != nullptr && viewport != nullptr)) return;
    const auto& [type, size, ortho, user, cameraField] = *viewport;

    // `top` stays 0, which makes `GetLayout` choose the first record.
    viewportlayoutwxs record = {};
    record.ready = 1;
    chunkwxs* layout = SetRecord(ReplaceChild(parent, VIEWPORT_LAYOUT), record);
    AddRecord(layout, VIEWPORT_SIZE, size);

    viewportdatawxs data = {};
    data.flags = 1;
    // The fields of the record are narrower and may not hold large values. The VIEWPORT_SIZE chunk
    // above stores the size without this conversion.
    data.x = static_cast<shortwxs>(size.x);
    data.y = static_cast<shortwxs>(size.y);
    data.width = static_cast<shortwxs>(size.width);
    data.height = static_cast<shortwxs>(size.height);
    data.view = FindView(&View::type, type).number;
    data.horangle = type == WXS_USER_VIEW ? user.horangle : kDefaultHorizontalAngle;
    data.verangle = type == WXS_USER_VIEW ? user.verangle : kDefaultVerticalAngle;
    // For a camera view, the zoom and the center stay 0.
    if (type != WXS_CAMERA_VIEW) {
        data.zoom = type == WXS_USER_VIEW ? user.zoom : ortho.zoom;
        data.center = type == WXS_USER_VIEW ? user.center : ortho.center;
    }
    Terminated camera(cameraField);
    // The camera name is kept just for the two view types that use it; for others an old name in
    // the structure isn't written.
    if (type != WXS_CAMERA_VIEW && type != WXS_VIEW_18) camera.text[0] = '\0';
    // `data` points into the local copy, which therefore has to exist until the last record has
    // been added.
    data.camera = camera.text;

    // The order of the tags matters, because `GetLayout` ignores VIEWPORT_DATA after it has found
    // VIEWPORT_DATA_3. The records are identical, so each index gives the same view.
    for (const ulongwxs tag : {VIEWPORT_DATA_3, VIEWPORT_DATA}) {
        for (int i = 0; i < kViewportsInLayout; ++i) AddRecord(layout, tag, data, ChildPosition::kLast);
    }
}

void GetDefaultViewwxs(chunkwxs* mdata, viewportwxs* viewport)
{
    if (!Require(mdata != nullptr && viewport != nullptr) || ftkerrwxs) return;
    // Only the first child counts, because its tag tells the type of the view.
    chunkwxs* chunk = *Children(FindChild(mdata, DEFAULT_VIEW));
    const ulongwxs type = chunk != nullptr ? FindView(&View::tag, chunk->tag).type : WXS_NO_VIEW;
    // Without a known view, the viewport keeps its previous contents.
    if (type == WXS_NO_VIEW) return;

    if (type == WXS_CAMERA_VIEW) {
        const char* name = GetText(chunk);
        if (!ftkerrwxs) CopyText(viewport->camera, name);
    } else if (type == WXS_USER_VIEW) {
        // The conversion to a zoom uses `viewport->size`, which the caller has to set beforehand.
        if (userviewdatawxs view; ExtractValue(chunk, view))
            viewport->user = {view.target, Zoom(*viewport, view.width), view.horangle, view.verangle};
    } else if (viewdatawxs view; ExtractValue(chunk, view)) {
        viewport->ortho = {view.target, Zoom(*viewport, view.width)};
    }
    // The type is set last, so it doesn't change if reading the view causes an error.
    if (!ftkerrwxs) viewport->type = type;
}

void PutDefaultViewwxs(chunkwxs* mdata, const viewportwxs* viewport)
{
    if (!Require(mdata != nullptr && viewport != nullptr)) return;
    const auto& [type, size, ortho, user, camera] = *viewport;
    // The old view is replaced even if the new type has no tag. WXS_NO_VIEW and WXS_VIEW_18 leave
    // an empty DEFAULT_VIEW, which `GetDefaultViewwxs` treats as no view.
    chunkwxs* parent = ReplaceChild(mdata, DEFAULT_VIEW);
    const ulongwxs tag = FindView(&View::type, type).tag;
    if (tag == VIEW_CAMERA) {
        // `cameraField` characters can fill the field completely, so a terminated copy is passed
        // on.
        AddText(parent, tag, Terminated(camera).text);
    } else if (tag == VIEW_USER) {
        const float width = ViewWidth(*viewport, user.zoom);
        AddRecord(parent, tag, userviewdatawxs{user.center, width, user.horangle, user.verangle, 0});
    } else if (tag != NULL_CHUNK) {
        AddRecord(parent, tag, viewdatawxs{ortho.center, ViewWidth(*viewport, ortho.zoom)});
    }
}

}  // namespace zemsdk_vq_infra
