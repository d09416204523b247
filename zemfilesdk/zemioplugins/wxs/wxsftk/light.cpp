#include "zemfilesdk/zemioplugins/wxs/wxsftk/light.h"

#include "zemfilesdk/zemioplugins/wxs/wxsftk/object_fields_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

constexpr float kDefaultBrightness = 0.708852f;

void ReleaseSpot(lightwxs& light)
{
    if (light.spot != nullptr) Release(light.spot->projectorname);
    Release(light.spot);
}

void ReadLightSetting(chunkwxs* chunk, lightwxs& light)
{
    switch (chunk->tag) {
        case COLOR_F:
            GetValue(chunk, light.color);
            break;
        case COLOR_24:
            GetColor24(chunk, light.color);
            break;
        case DL_OFF:
            light.dloff = 1;
            break;
        case DL_ATTENUATE:
            light.attenuate = 1;
            break;
        case DL_INNER_RANGE:
            GetValue(chunk, light.innerrange);
            break;
        case DL_OUTER_RANGE:
            GetValue(chunk, light.outerrange);
            break;
        case DL_MULTIPLIER:
            GetValue(chunk, light.multiplier);
            break;
        case DL_EXCLUDE:
            if (const char* name = GetText(chunk); !ftkerrwxs) AddToNameListwxs(&light.exclude, name);
            break;
        default:
            break;
    }
}

void ReadSpotSetting(chunkwxs* chunk, spotlightwxs& spot)
{
    switch (chunk->tag) {
        case DL_RAYSHAD:
            spot.shadowtype = 1;
            break;
        case DL_SHADOWED:
        case DL_LOCAL_SHADOW:
            spot.shadowed = 1;
            break;
        case DL_SEE_CONE:
            spot.seecone = 1;
            break;
        case DL_SPOT_RECTANGULAR:
            spot.conetype = 1;
            break;
        case DL_SPOT_OVERSHOOT:
            spot.overshoot = 1;
            break;
        case DL_SPOT_ROLL:
            GetValue(chunk, spot.roll);
            break;
        case DL_SPOT_ASPECT:
            GetValue(chunk, spot.aspect);
            break;
        case DL_RAY_BIAS:
            GetValue(chunk, spot.raybias);
            break;
        case DL_LOCAL_SHADOW2:
            if (const localshadowdatawxs* record = Record<localshadowdatawxs>(chunk)) {
                spot.shadowbias = record->bias;
                spot.shadowfilter = record->filter;
                spot.shadowsize = static_cast<ushortwxs>(record->mapsize);
                spot.localshadow = 1;
            }
            break;
        case DL_SPOT_PROJECTOR:
            if (textdatawxs* record = Record<textdatawxs>(chunk)) {
                std::swap(spot.projectorname, record->text);
                spot.projector = 1;
            }
            break;
        default:
            break;
    }
}

void ReadSpot(chunkwxs* chunk, spotlightwxs& spot)
{
    if (const spotlightdatawxs* record = Record<spotlightdatawxs>(chunk)) {
        spot.target = record->target;
        spot.hotspot = record->hotspot;
        spot.falloff = record->falloff;
    }
    for (chunkwxs* child : Children(chunk)) {
        if (!ftkerrwxs) ReadSpotSetting(child, spot);
    }
}

void AddSpot(chunkwxs* light, const spotlightwxs& spot)
{
    chunkwxs* chunk =
        AddRecord(light, DL_SPOTLIGHT, spotlightdatawxs{spot.target, spot.hotspot, spot.falloff});
    AddRecord(chunk, DL_SPOT_ROLL, spot.roll);
    if (spot.aspect != 1) AddRecord(chunk, DL_SPOT_ASPECT, spot.aspect);
    if (spot.shadowed == 1) AddChunk(chunk, DL_SHADOWED);
    if (spot.shadowtype == 1) AddChunk(chunk, DL_RAYSHAD);
    AddRecord(chunk, DL_RAY_BIAS, spot.raybias);
    if (spot.localshadow == 1) {
        AddChunk(chunk, DL_LOCAL_SHADOW);
        AddRecord(
            chunk, DL_LOCAL_SHADOW2,
            localshadowdatawxs{spot.shadowbias, spot.shadowfilter, static_cast<shortwxs>(spot.shadowsize)});
    }
    if (spot.conetype == 1) AddChunk(chunk, DL_SPOT_RECTANGULAR);
    if (spot.seecone == 1) AddChunk(chunk, DL_SEE_CONE);
    if (spot.overshoot == 1) AddChunk(chunk, DL_SPOT_OVERSHOOT);
    if (spot.projector == 1 && spot.projectorname != nullptr)
        AddText(chunk, DL_SPOT_PROJECTOR, spot.projectorname);
}

bool CheckNames(const lightwxs& light)
{
    for (ulongwxs i = 0; light.exclude != nullptr && i < light.exclude->count; ++i) {
        if (!CheckTextFits(DL_EXCLUDE, light.exclude->list[i])) return false;
    }
    const bool projects = light.spot != nullptr && light.spot->projector == 1;
    return !projects || CheckTextFits(DL_SPOT_PROJECTOR, light.spot->projectorname);
}

void GetLightByIndex(databasewxs* database, ObjectKind kind, ulongwxs index, lightwxs** light)
{
    if (!Require(light != nullptr)) return;
    if (chunkwxs* object = FindObject(database, kind, index)) GetLightFromChunkwxs(object, light);
}

/// Reads the object with this name if it is a light of this kind. Objects that aren't lights count as omni
/// lights here, so that `GetLightFromChunkwxs` reports them as an error.
void GetLightByName(databasewxs* database, ObjectKind kind, const char* name, lightwxs** light)
{
    if (!Require(light != nullptr)) return;
    chunkwxs* object = ObjectOfName(database, name);
    const bool isSpot = FindInside(FindInside(object, N_DIRECT_LIGHT), DL_SPOTLIGHT) != nullptr;
    if (object != nullptr && isSpot == (kind == ObjectKind::kSpotlight)) GetLightFromChunkwxs(object, light);
}

}  // namespace

void InitLightwxs(lightwxs** holder)
{
    lightwxs* light = GetOrAllocate(holder);
    if (light == nullptr) return;
    ReleaseNameListwxs(&light->exclude);
    spotlightwxs* spot = light->spot;
    *light = {};
    light->color = {kDefaultBrightness, kDefaultBrightness, kDefaultBrightness};
    light->multiplier = 1;
    light->innerrange = 10;
    light->outerrange = 100;
    light->spot = spot;
    InitNameListwxs(&light->exclude, 0);
}

void InitSpotlightwxs(lightwxs** holder)
{
    InitLightwxs(holder);
    if (ftkerrwxs) return;
    ReleaseSpot(**holder);
    spotlightwxs* spot = GetOrAllocate(&(*holder)->spot);
    if (spot == nullptr) return;
    spot->target = {1, 1, 1};
    spot->hotspot = 44;
    spot->falloff = 45;
    spot->aspect = 1;
    spot->shadowbias = 1;
    spot->shadowfilter = 3;
    spot->shadowsize = 512;
    spot->raybias = 1;
}

void ReleaseLightwxs(lightwxs** light)
{
    if (!Require(light != nullptr && *light != nullptr)) return;
    ReleaseNameListwxs(&(*light)->exclude);
    ReleaseSpot(**light);
    Release(*light);
}

ulongwxs GetOmnilightCountwxs(databasewxs* database)
{
    return CountObjects(database, ObjectKind::kOmnilight);
}

ulongwxs GetSpotlightCountwxs(databasewxs* database)
{
    return CountObjects(database, ObjectKind::kSpotlight);
}

void GetOmnilightByIndexwxs(databasewxs* database, ulongwxs index, lightwxs** light)
{
    GetLightByIndex(database, ObjectKind::kOmnilight, index, light);
}

void GetSpotlightByIndexwxs(databasewxs* database, ulongwxs index, lightwxs** light)
{
    GetLightByIndex(database, ObjectKind::kSpotlight, index, light);
}

void GetOmnilightByNamewxs(databasewxs* database, const char* name, lightwxs** light)
{
    GetLightByName(database, ObjectKind::kOmnilight, name, light);
}

void GetSpotlightByNamewxs(databasewxs* database, const char* name, lightwxs** light)
{
    GetLightByName(database, ObjectKind::kSpotlight, name, light);
}

void GetOmnilightNameListwxs(databasewxs* database, namelistwxs** names)
{
    if (Require(names != nullptr)) GetObjectNames(database, ObjectKind::kOmnilight, names);
}

void GetSpotlightNameListwxs(databasewxs* database, namelistwxs** names)
{
    if (Require(names != nullptr)) GetObjectNames(database, ObjectKind::kSpotlight, names);
}

void GetLightFromChunkwxs(chunkwxs* object, lightwxs** holder)
{
    if (!Require(object != nullptr && holder != nullptr) || ftkerrwxs) return;
    if (!Require(object->tag == NAMED_OBJECT && FindChild(object, N_DIRECT_LIGHT) != nullptr,
                 ERR_WRONG_OBJECT)) {
        return;
    }
    const ChunkPtr copy = CopyOf(object);
    if (ftkerrwxs) return;
    chunkwxs* spot = FindInside(copy.get(), DL_SPOTLIGHT);
    if (spot != nullptr) {
        InitSpotlightwxs(holder);
    } else {
        // Free `spot`, because `InitLightwxs` doesn't reset it. If the structure contained a spotlight
        // before, this omni light would otherwise become a spotlight.
        if (*holder != nullptr) ReleaseSpot(**holder);
        InitLightwxs(holder);
    }
    if (ftkerrwxs) return;
    lightwxs& light = **holder;

    CopyText(light.name, GetText(copy.get()));
    if (ftkerrwxs) return;
    chunkwxs* chunk = FindChild(copy.get(), N_DIRECT_LIGHT);
    GetValue(chunk, light.pos);
    for (chunkwxs* child : Children(chunk)) {
        if (!ftkerrwxs) ReadLightSetting(child, light);
    }
    if (spot != nullptr && !ftkerrwxs) ReadSpot(spot, *light.spot);
}

void PutLightwxs(databasewxs* database, const lightwxs* light)
{
    if (!Require(light != nullptr) || !CheckDatabase(database) || !CheckNames(*light)) return;
    ChunkPtr extendedData;
    chunkwxs* object = BeginObject(database, Terminated(light->name).text, Replace::kInPlace, extendedData);
    chunkwxs* chunk = AddRecord(object, N_DIRECT_LIGHT, light->pos);
    AddRecord(chunk, COLOR_F, light->color);
    AddRecord(chunk, DL_OUTER_RANGE, light->outerrange);
    AddRecord(chunk, DL_INNER_RANGE, light->innerrange);
    AddRecord(chunk, DL_MULTIPLIER, light->multiplier);
    if (light->dloff == 1) AddChunk(chunk, DL_OFF);
    if (light->attenuate == 1) AddChunk(chunk, DL_ATTENUATE);
    for (ulongwxs i = 0; light->exclude != nullptr && i < light->exclude->count; ++i) {
        AddText(chunk, DL_EXCLUDE, light->exclude->list[i]);
    }
    if (light->spot != nullptr) AddSpot(chunk, *light->spot);
    FinishPut(chunk, std::move(extendedData));
}

void PutOmnilightwxs(databasewxs* database, const lightwxs* light)
{
    PutLightwxs(database, light);
}

void PutSpotlightwxs(databasewxs* database, const lightwxs* light)
{
    PutLightwxs(database, light);
}

void AddFloatChunkwxs(chunkwxs* parent, ulongwxs tag, const void* value)
{
    if (Require(parent != nullptr && value != nullptr))
        SetRecordOf(AddChunk(parent, tag), value, sizeof(float));
}

}  // namespace zemsdk_vq_infra
