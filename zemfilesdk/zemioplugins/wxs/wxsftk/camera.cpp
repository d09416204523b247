#include "zemfilesdk/zemioplugins/wxs/wxsftk/camera.h"

#include "zemfilesdk/zemioplugins/wxs/wxsftk/object_fields_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

constexpr camerawxs kDefaultCamera = {"", {0, 0, 0}, {1, 1, 1}, 0, 45, 0, 10, 1000};
constexpr float kLensTimesFieldOfView = 2400;

}  // namespace

void InitCamerawxs(camerawxs** holder)
{
    if (camerawxs* camera = GetOrAllocate(holder)) *camera = kDefaultCamera;
}

void ReleaseCamerawxs(camerawxs** camera)
{
    if (camera != nullptr) Release(*camera);
}

ulongwxs GetCameraCountwxs(databasewxs* database)
{
    return CountObjects(database, ObjectKind::kCamera);
}

void GetCameraByIndexwxs(databasewxs* database, ulongwxs index, camerawxs** camera)
{
    if (!Require(camera != nullptr)) return;
    if (chunkwxs* object = FindObject(database, ObjectKind::kCamera, index))
        GetCameraFromChunkwxs(object, camera);
}

void GetCameraByNamewxs(databasewxs* database, const char* name, camerawxs** camera)
{
    if (!Require(camera != nullptr)) return;
    if (chunkwxs* object = ObjectOfName(database, name)) GetCameraFromChunkwxs(object, camera);
}

void GetCameraNameListwxs(databasewxs* database, namelistwxs** names)
{
    if (Require(names != nullptr)) GetObjectNames(database, ObjectKind::kCamera, names);
}

void GetCameraFromChunkwxs(chunkwxs* object, camerawxs** holder)
{
    if (!Require(object != nullptr && holder != nullptr) || ftkerrwxs) return;
    if (!Require(object->tag == NAMED_OBJECT && FindChild(object, N_CAMERA) != nullptr, ERR_WRONG_OBJECT))
        return;
    InitCamerawxs(holder);
    if (ftkerrwxs) return;
    camerawxs& camera = **holder;

    const ChunkPtr copy = CopyOf(object);
    CopyText(camera.name, GetText(copy.get()));
    if (ftkerrwxs) return;
    chunkwxs* chunk = FindChild(copy.get(), N_CAMERA);
    if (const cameradatawxs* record = Record<cameradatawxs>(chunk)) {
        camera.position = record->position;
        camera.target = record->target;
        camera.roll = record->bank;
        camera.fov = kLensTimesFieldOfView / record->lens;
    }
    for (chunkwxs* child : Children(chunk)) {
        if (ftkerrwxs) return;
        if (child->tag == CAM_SEE_CONE) camera.showcone = 1;
        if (rangesdatawxs ranges; child->tag == CAM_RANGES && GetValue(child, ranges)) {
            camera.nearrange = ranges.nearrange;
            camera.farrange = ranges.farrange;
        }
    }
}

void PutCamerawxs(databasewxs* database, const camerawxs* camera)
{
    if (!Require(camera != nullptr) || !CheckDatabase(database)) return;
    if (!Require(database->topchunk->tag == M3DMAGIC, ERR_WRONG_DATABASE)) return;
    ChunkPtr extendedData;
    chunkwxs* object = BeginObject(database, Terminated(camera->name).text, Replace::kAtTheEnd, extendedData);
    const float lens = kLensTimesFieldOfView / camera->fov;
    chunkwxs* chunk =
        AddRecord(object, N_CAMERA, cameradatawxs{camera->position, camera->target, camera->roll, lens});
    if (camera->showcone != 0) AddChunk(chunk, CAM_SEE_CONE);
    AddRecord(chunk, CAM_RANGES, rangesdatawxs{camera->nearrange, camera->farrange});
    FinishPut(chunk, std::move(extendedData));
}

}  // namespace zemsdk_vq_infra
