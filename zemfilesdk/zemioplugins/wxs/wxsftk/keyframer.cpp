#include "zemfilesdk/zemioplugins/wxs/wxsftk/keyframer.h"

#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/hierarchy.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

/// Calls `use` with the data of the chunk that has this tag in KFDATA. Then frees the data if it can be read
/// from the file again.
template <class T, class Use>
void ReadSetting(databasewxs* database, ulongwxs tag, Use use)
{
    chunkwxs* chunk = FindChild(FindOrAddSection(database->topchunk, KFDATA), tag);
    if (const T* record = Record<T>(chunk)) {
        use(*record);
        FreeFileChunkDatawxs(chunk);
    }
}

void GetSection(chunkwxs* top, ulongwxs tag, chunkwxs** section)
{
    if (!Require(section != nullptr)) return;
    *section = Require(top != nullptr) && !ftkerrwxs ? FindOrAddSection(top, tag) : nullptr;
}

}  // namespace

void InitKfSettingswxs(kfsetswxs** settings)
{
    if (GetOrAllocate(settings) == nullptr) return;
    InitKfAnimwxs(&(*settings)->anim);
    InitKfSegmentwxs(&(*settings)->seg);
}

void InitKfAnimwxs(kfanimwxs* anim)
{
    if (Require(anim != nullptr)) *anim = {kDefaultAnimationLength, 0};
}

void InitKfSegmentwxs(kfsegmentwxs* segment)
{
    if (Require(segment != nullptr)) *segment = {0, 0, kDefaultAnimationLength};
}

void ReleaseKfSettingswxs(kfsetswxs** settings)
{
    if (Require(settings != nullptr)) Release(*settings);
}

void GetKfSettingswxs(databasewxs* database, kfsetswxs** settings)
{
    if (!Require(settings != nullptr) || !CheckDatabase(database)) return;
    InitKfSettingswxs(settings);
    if (!ftkerrwxs) GetKfAnimwxs(database, &(*settings)->anim);
    if (!ftkerrwxs) GetKfSegmentwxs(database, &(*settings)->seg);
}

void GetKfAnimwxs(databasewxs* database, kfanimwxs* anim)
{
    if (!Require(anim != nullptr) || !CheckTopChunk(database)) return;
    InitKfAnimwxs(anim);
    ReadSetting<kfhdrdatawxs>(database, KFHDR,
                              [=](const kfhdrdatawxs& header) { anim->length = header.length; });
    if (ftkerrwxs) return;
    ReadSetting<longwxs>(database, KFCURTIME, [=](longwxs frame) { anim->curframe = frame; });
}

void GetKfSegmentwxs(databasewxs* database, kfsegmentwxs* segment)
{
    if (!Require(segment != nullptr) || !CheckTopChunk(database)) return;
    InitKfSegmentwxs(segment);
    ReadSetting<kfsegdatawxs>(database, KFSEG, [=](const kfsegdatawxs& frames) {
        *segment = {1, static_cast<ulongwxs>(frames.first), static_cast<ulongwxs>(frames.last)};
    });
}

void PutKfSettingswxs(databasewxs* database, const kfsetswxs* settings)
{
    if (!Require(settings != nullptr) || !CheckDatabase(database)) return;
    PutKfAnimwxs(database, &settings->anim);
    PutKfSegmentwxs(database, &settings->seg);
}

void PutKfAnimwxs(databasewxs* database, const kfanimwxs* anim)
{
    if (!Require(anim != nullptr) || !CheckTopChunk(database)) return;
    kfhdrdatawxs* header = EditKfHeader(database->topchunk);
    if (header == nullptr) return;
    header->length = static_cast<longwxs>(anim->length);
    chunkwxs* time = FindOrAddChild(FindSection(database->topchunk, KFDATA), KFCURTIME);
    SetRecord(time, static_cast<longwxs>(anim->curframe));
}

void PutKfSegmentwxs(databasewxs* database, const kfsegmentwxs* segment)
{
    if (!Require(segment != nullptr) || !CheckTopChunk(database)) return;
    chunkwxs* kfdata = FindOrAddSection(database->topchunk, KFDATA);
    if (segment->use) {
        SetRecord(ReplaceChild(kfdata, KFSEG),
                  kfsegdatawxs{static_cast<longwxs>(segment->begin), static_cast<longwxs>(segment->end)});
    } else if (chunkwxs* old = FindChild(kfdata, KFSEG)) {
        DeleteChunkwxs(old);
    }
}

void CopyKfSettingswxs(databasewxs* target, databasewxs* source)
{
    if (!Require(target != nullptr && source != nullptr) || !CheckTopChunk(target) ||
        !CheckDatabase(source) || !CheckDatabase(target)) {
        return;
    }
    const chunkwxs* from = FindSection(source->topchunk, KFDATA);
    if (from == nullptr || target == source) return;
    chunkwxs* to = FindOrAddSection(target->topchunk, KFDATA);
    for (const ulongwxs tag : {KFHDR, KFCURTIME, KFSEG}) ReplaceChildByCopy(to, FindChild(from, tag));
}

void GetKfDatawxs(chunkwxs* top, chunkwxs** kfdata)
{
    GetSection(top, KFDATA, kfdata);
}

void FindOrAddMdatawxs(chunkwxs* top, chunkwxs** mdata)
{
    GetSection(top, MDATA, mdata);
}

void FindNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag, chunkwxs** found)
{
    if (!Require(found != nullptr)) return;
    *found = nullptr;
    if (!Require(name != nullptr) || !CheckTopChunk(database)) return;
    for (chunkwxs* node : Children(FindSection(database->topchunk, KFDATA))) {
        if (node->tag != tag) continue;
        const auto* header = Record<nodehdrdatawxs>(FindInside(node, NODE_HDR));
        if (header != nullptr && header->name != nullptr && std::strcmp(header->name, name) == 0)
            *found = node;
        if (*found != nullptr || ftkerrwxs) return;
    }
}

void DeleteNodeKeepXDatawxs(databasewxs* database, const char* name, ulongwxs tag, chunkwxs** extendedData)
{
    if (!Require(extendedData != nullptr)) return;
    chunkwxs* node = FindKfNodeByNamewxs(database, name, tag);
    if (node == nullptr) return;
    *extendedData = CopyOf(FindInside(node, XDATA_SECTION)).release();
    if (!ftkerrwxs) DeleteListed(database, node);
}

chunkwxs* AddChunkOrderedwxs(ulongwxs tag, chunkwxs* parent)
{
    return Require(parent != nullptr) ? AddChunk(parent, tag) : nullptr;
}

void AddNodeIdwxs(chunkwxs* parent)
{
    SetRecord(AddChunkOrderedwxs(NODE_ID, parent), static_cast<shortwxs>(WXS_NO_NODE));
}

void AddNodeHeaderwxs(const char* name, ushortwxs flags1, ushortwxs flags2, const char* parentName,
                      chunkwxs* parent)
{
    if (!Require(name != nullptr)) return;
    const nodehdrdatawxs record = {const_cast<char*>(name), flags1, flags2,
                                   static_cast<shortwxs>(WXS_NO_NODE)};
    if (chunkwxs* header = SetRecord(AddChunkOrderedwxs(NODE_HDR, parent), record)) {
        AddParentNamewxs(header, parentName);
    }
}

void AddPosTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys, const pointwxs* points,
                    chunkwxs* parent)
{
    if (Require(parent != nullptr)) AddTrack(parent, POS_TRACK_TAG, count, flags, keys, points);
}

void AddRollTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys, const float* angles,
                     chunkwxs* parent)
{
    if (Require(parent != nullptr)) AddTrack(parent, ROLL_TRACK_TAG, count, flags, keys, angles);
}

void AddColorTrackwxs(ulongwxs count, ushortwxs flags, const keyheaderwxs* keys, const fcolorwxs* colors,
                      chunkwxs* parent)
{
    if (Require(parent != nullptr)) AddTrack(parent, COL_TRACK_TAG, count, flags, keys, colors);
}

chunkwxs* AddTargetNodewxs(const char* parentName, ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
                           const pointwxs* points, const char* name, ushortwxs flags1, ushortwxs flags2,
                           int ofCamera, chunkwxs* kfdata)
{
    if (!Require(name != nullptr)) return nullptr;
    chunkwxs* node = AddChunkOrderedwxs(ofCamera != 0 ? TARGET_NODE_TAG : L_TARGET_NODE_TAG, kfdata);
    if (node == nullptr) return nullptr;
    AddNodeIdwxs(node);
    AddNodeHeaderwxs(name, flags1, flags2, parentName, node);
    AddPosTrackwxs(count, flags, keys, points, node);
    return node;
}

}  // namespace zemsdk_vq_infra
