#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/object_fields_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

constexpr ushortwxs kAllArrays = WXS_MESH_VERTICES | WXS_MESH_TEXTURE_VERTICES | WXS_MESH_FACES |
                                 WXS_MESH_MATERIALS | WXS_MESH_SMOOTHING | WXS_MESH_PROCEDURE |
                                 WXS_MESH_VERTEX_FLAGS;
constexpr size_t kMaxGroups = std::numeric_limits<ushortwxs>::max();
constexpr meshmapwxs kDefaultMap = {0, 1, 1, 0, 0, 0, 1, {1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0}, 1, 1, 1};

/// The flags of a mesh, in the order in which they are written.
constexpr TaggedField<meshwxs, ubytewxs> kFlags[] = {
    {OBJ_HIDDEN, &meshwxs::ishidden}, {OBJ_VIS_LOFTER, &meshwxs::isvislofter},
    {OBJ_MATTE, &meshwxs::ismatte},   {OBJ_DOESNT_CAST, &meshwxs::isnocast},
    {OBJ_FAST, &meshwxs::isfast},     {OBJ_DONT_RCVSHADOW, &meshwxs::isnorcvshad},
    {OBJ_FROZEN, &meshwxs::isfrozen},
};

/// Resizes an array. `count` must not be 0. If there is no memory, returns false and keeps the old array.
template <class T>
bool Resize(T*& array, size_t count)
{
    void* block = Reallocwxs(array, count * sizeof(T));
    if (block != nullptr) array = static_cast<T*>(block);
    return Require(block != nullptr, ERR_NO_MEM);
}

/// Changes the size of an array, or frees it if `count` is 0. If `array` is null, allocates an array and
/// fills it with `value`. If an existing array grows, its additional items are not initialized. Returns false
/// if there is no memory.
template <class T>
bool FitArray(T*& array, size_t count, const T& value = {})
{
    if (count == 0) {
        Release(array);
        return true;
    }
    if (array != nullptr) return Resize(array, count);
    array = Allocate<T>(count);
    if (array != nullptr) std::fill_n(array, count, value);
    return array != nullptr;
}

bool HasSizedGroups(const meshwxs& mesh)
{
    return mesh.matarray != nullptr && mesh.matarray == mesh.sized.array;
}

/// Returns the number of groups in `matarray`. This can be less than `nmats`, because callers increase
/// `nmats` before they resize the array.
size_t CountHeldGroups(const meshwxs& mesh)
{
    if (mesh.matarray == nullptr) return 0;
    return HasSizedGroups(mesh) ? std::min(mesh.nmats, mesh.sized.count) : mesh.nmats;
}

void ReleaseGroups(meshwxs& mesh)
{
    for (size_t i = CountHeldGroups(mesh); i-- > 0;) Release(mesh.matarray[i].faceindex);
    Release(mesh.matarray);
    mesh.sized = {};
}

bool FitGroups(meshwxs& mesh)
{
    size_t kept = CountHeldGroups(mesh);
    if (HasSizedGroups(mesh)) {
        for (size_t i = kept; i < mesh.sized.count; ++i) Release(mesh.matarray[i].faceindex);
    } else if (mesh.matarray != nullptr) {
        // The caller has allocated this array, and may have changed `nmats` since. So get the size of the
        // array from the heap.
        kept = std::min(kept, ZemSdkMsize(mesh.matarray) / sizeof(objmatwxs));
    }
    const bool fits = FitArray(mesh.matarray, mesh.nmats);
    if (fits) std::fill(mesh.matarray + kept, mesh.matarray + mesh.nmats, objmatwxs{});
    if (!fits) mesh.nmats = static_cast<ushortwxs>(kept);
    mesh.sized = {mesh.matarray, mesh.nmats};
    return fits;
}

size_t CountGroups(chunkwxs* first)
{
    size_t count = 0;
    for (; first != nullptr; first = first->next) count += first->tag == MSH_MAT_GROUP;
    return count;
}

/// Moves the array of a record to `items`, and frees the old array there.
template <class T>
void MoveArray(arraydatawxs<T>* record, ushortwxs& count, T*& items)
{
    if (record == nullptr) return;
    Release(items);
    items = std::exchange(record->items, nullptr);
    count = items != nullptr ? record->count : 0;
}

template <class T>
void MoveArray(chunkwxs* chunk, ushortwxs& count, T*& items)
{
    MoveArray(Record<arraydatawxs<T>>(chunk), count, items);
}

void MoveGroups(chunkwxs* faces, meshwxs& mesh)
{
    chunkwxs* chunk = FindInside(faces, MSH_MAT_GROUP);
    const size_t count = CountGroups(chunk);
    if (!Require(count <= kMaxGroups, ERR_INVALID_CHUNK)) return;
    mesh.nmats = static_cast<ushortwxs>(count);
    if (!FitGroups(mesh)) return;
    for (objmatwxs* group = mesh.matarray; chunk != nullptr && !ftkerrwxs; chunk = chunk->next) {
        if (chunk->tag != MSH_MAT_GROUP) continue;
        if (matgroupdatawxs* record = Record<matgroupdatawxs>(chunk)) {
            CopyText(group->name, record->name);
            MoveArray(&record->faces, group->nfaces, group->faceindex);
        }
        ++group;
    }
}

/// Moves the smoothing groups of the faces into the mesh. If the file contains fewer values than faces,
/// appends zeros, because code that uses the mesh reads one value for each face.
void MoveSmoothing(chunkwxs* chunk, meshwxs& mesh)
{
    if (chunk == nullptr) return;
    ushortwxs count = 0;
    MoveArray(chunk, count, mesh.smootharray);
    if (ftkerrwxs || count >= mesh.nfaces) return;
    ulongwxs* words = Allocate<ulongwxs>(mesh.nfaces);
    if (words != nullptr) std::copy_n(mesh.smootharray, count, words);
    Release(mesh.smootharray);
    mesh.smootharray = words;
}

void MoveFaces(chunkwxs* faces, meshwxs& mesh)
{
    // A mesh in a file can have several FACE_ARRAY chunks. Each replaces the faces of the previous one, so
    // remove the material and smoothing groups of these faces as well.
    ReleaseMeshFieldswxs(&mesh, WXS_MESH_MATERIALS | WXS_MESH_SMOOTHING);
    mesh.nmats = 0;

    MoveArray(faces, mesh.nfaces, mesh.facearray);
    if (!ftkerrwxs) MoveGroups(faces, mesh);
    if (!ftkerrwxs) MoveSmoothing(FindChild(faces, SMOOTH_GROUP), mesh);
    if (ftkerrwxs) return;
    if (const boxmapdatawxs* box = Record<boxmapdatawxs>(FindChild(faces, MSH_BOXMAP))) {
        for (size_t side = 0; side < std::size(box->names); ++side)
            CopyText(mesh.boxmap[side], box->names[side]);
        mesh.useboxmap = 1;
    }
}

void MoveGeometry(chunkwxs* chunk, meshwxs& mesh)
{
    switch (chunk->tag) {
        case POINT_ARRAY:
            MoveArray(chunk, mesh.nvertices, mesh.vertexarray);
            break;
        case POINT_FLAG_ARRAY:
            MoveArray(chunk, mesh.nvflags, mesh.vflagarray);
            break;
        case TEX_VERTS:
            MoveArray(chunk, mesh.ntextverts, mesh.textarray);
            break;
        case FACE_ARRAY:
            MoveFaces(chunk, mesh);
            break;
        case MESH_COLOR:
            GetValue(chunk, mesh.meshcolor);
            break;
        case PROC_NAME:
            CopyText(mesh.procname, GetText(chunk));
            break;
        case PROC_DATA:
            MoveBlock(chunk, mesh.procsize, mesh.procdata);
            break;
        case MESH_TEXTURE_INFO:
            if (GetValue(chunk, mesh.map)) mesh.usemapinfo = 1;
            break;
        case MESH_MATRIX:
            if (const matrixdatawxs* record = Record<matrixdatawxs>(chunk)) {
                std::copy(std::begin(record->matrix), std::end(record->matrix), mesh.locmatrix);
            }
            break;
        default:
            break;
    }
}

/// Adds a chunk that contains the array. If the array is empty, adds nothing and returns null.
template <class T>
chunkwxs* AddArray(chunkwxs* parent, ulongwxs tag, ushortwxs count, T* items)
{
    return count > 0 && items != nullptr ? AddRecord(parent, tag, arraydatawxs<T>{count, items}) : nullptr;
}

void AddFaces(chunkwxs* geometry, const meshwxs& mesh)
{
    chunkwxs* faces = AddArray(geometry, FACE_ARRAY, mesh.nfaces, mesh.facearray);
    if (faces == nullptr) return;

    for (size_t i = 0; mesh.matarray != nullptr && i < mesh.nmats; ++i) {
        const objmatwxs& group = mesh.matarray[i];
        Terminated name(group.name);
        matgroupdatawxs record = {name.text, {}};
        if (group.nfaces > 0 && group.faceindex != nullptr) record.faces = {group.nfaces, group.faceindex};
        AddRecord(faces, MSH_MAT_GROUP, record);
    }
    AddArray(faces, SMOOTH_GROUP, mesh.nfaces, mesh.smootharray);
    if (mesh.useboxmap != 0) {
        decltype(meshwxs::boxmap) names;
        boxmapdatawxs record;
        for (size_t side = 0; side < std::size(names); ++side) {
            CopyText(names[side], mesh.boxmap[side]);
            record.names[side] = names[side];
        }
        AddRecord(faces, MSH_BOXMAP, record);
    }
}

}  // namespace

void InitMeshwxs(meshwxs** holder, ushortwxs vertexCount, ushortwxs faceCount, ushortwxs mask)
{
    meshwxs* mesh = GetOrAllocate(holder);
    if (mesh == nullptr) return;

    mask &= WXS_MESH_TEXTURE_VERTICES | WXS_MESH_SMOOTHING | WXS_MESH_VERTEX_FLAGS;
    mask |= WXS_MESH_VERTICES | WXS_MESH_FACES;
    // Free the arrays that aren't resized below. They would otherwise leak, or have a size that doesn't match
    // the new counts.
    ReleaseMeshFieldswxs(mesh, kAllArrays & ~mask);

    const meshwxs old = std::exchange(*mesh, {});
    mesh->vertexarray = old.vertexarray;
    mesh->vflagarray = old.vflagarray;
    mesh->textarray = old.textarray;
    mesh->facearray = old.facearray;
    mesh->smootharray = old.smootharray;

    mesh->map = kDefaultMap;
    mesh->nvertices = vertexCount;
    mesh->nfaces = faceCount;
    if (mask & WXS_MESH_TEXTURE_VERTICES) mesh->ntextverts = vertexCount;
    if (mask & WXS_MESH_VERTEX_FLAGS) mesh->nvflags = vertexCount;
    InitMeshFieldswxs(mesh, mask);
}

void InitMeshFieldswxs(meshwxs* mesh, ushortwxs mask)
{
    if (!Require(mesh != nullptr)) return;
    if ((mask & WXS_MESH_VERTICES) && !FitArray(mesh->vertexarray, mesh->nvertices)) return;
    if ((mask & WXS_MESH_TEXTURE_VERTICES) && !FitArray(mesh->textarray, mesh->ntextverts)) return;
    if ((mask & WXS_MESH_FACES) && !FitArray(mesh->facearray, mesh->nfaces, {0, 1, 2, 0})) return;
    if ((mask & WXS_MESH_MATERIALS) && !FitGroups(*mesh)) return;
    if ((mask & WXS_MESH_SMOOTHING) && !FitArray(mesh->smootharray, mesh->nfaces)) return;
    if ((mask & WXS_MESH_PROCEDURE) && !FitArray(mesh->procdata, mesh->procsize)) return;
    // The array has `nvertices` items, but `PutMeshwxs` writes `nvflags` items. Make sure that it doesn't
    // read beyond the end.
    if ((mask & WXS_MESH_VERTEX_FLAGS) && FitArray(mesh->vflagarray, mesh->nvertices))
        mesh->nvflags = std::min(mesh->nvflags, mesh->nvertices);
}

void ReleaseMeshFieldswxs(meshwxs* mesh, ushortwxs mask)
{
    if (mesh == nullptr) return;
    if (mask & WXS_MESH_VERTICES) Release(mesh->vertexarray);
    if (mask & WXS_MESH_TEXTURE_VERTICES) Release(mesh->textarray);
    if (mask & WXS_MESH_FACES) Release(mesh->facearray);
    if (mask & WXS_MESH_MATERIALS) ReleaseGroups(*mesh);
    if (mask & WXS_MESH_SMOOTHING) Release(mesh->smootharray);
    if (mask & WXS_MESH_PROCEDURE) Release(mesh->procdata);
    if (mask & WXS_MESH_VERTEX_FLAGS) Release(mesh->vflagarray);
}

void ReleaseMeshwxs(meshwxs** mesh)
{
    if (mesh == nullptr) return;
    ReleaseMeshFieldswxs(*mesh, kAllArrays);
    Release(*mesh);
}

void InitMatGroupFaceswxs(meshwxs* mesh, ushortwxs group, ushortwxs count)
{
    if (!Require(mesh != nullptr && count > 0)) return;
    if (!Require(mesh->nfaces > 0 && group < CountHeldGroups(*mesh), ERR_INVALID_DATA)) return;
    ushortwxs*& faces = mesh->matarray[group].faceindex;
    Release(faces);
    faces = Allocate<ushortwxs>(count);
}

ulongwxs GetMeshCountwxs(databasewxs* database)
{
    return CountObjects(database, ObjectKind::kMesh);
}

void GetMeshByIndexwxs(databasewxs* database, ulongwxs index, meshwxs** mesh)
{
    if (!Require(mesh != nullptr)) return;
    if (chunkwxs* object = FindObject(database, ObjectKind::kMesh, index)) GetMeshFromChunkwxs(object, mesh);
}

void GetMeshByNamewxs(databasewxs* database, const char* name, meshwxs** mesh)
{
    if (!Require(mesh != nullptr)) return;
    chunkwxs* object = ObjectOfName(database, name);
    if (FindInside(object, N_TRI_OBJECT) != nullptr) GetMeshFromChunkwxs(object, mesh);
}

void GetMeshNameListwxs(databasewxs* database, namelistwxs** names)
{
    if (Require(names != nullptr)) GetObjectNames(database, ObjectKind::kMesh, names);
}

void GetMeshFromChunkwxs(chunkwxs* object, meshwxs** holder)
{
    if (!Require(object != nullptr && holder != nullptr) || ftkerrwxs) return;
    if (!Require(object->tag == NAMED_OBJECT && FindChild(object, N_TRI_OBJECT) != nullptr,
                 ERR_WRONG_OBJECT)) {
        return;
    }
    InitMeshwxs(holder, 0, 0, 0);
    if (ftkerrwxs) return;
    meshwxs& mesh = **holder;

    // Use a temporary copy of the chunk, because the arrays are moved from it to the mesh.
    const ChunkPtr copy = CopyOf(object);
    CopyText(mesh.name, GetText(copy.get()));
    for (chunkwxs* child : Children(FindChild(copy.get(), N_TRI_OBJECT))) {
        if (!ftkerrwxs) MoveGeometry(child, mesh);
    }
    if (ftkerrwxs) return;
    for (const auto& flag : kFlags) mesh.*flag.member = FindChild(object, flag.tag) != nullptr;
    mesh.useproc = FindChild(object, OBJ_PROCEDURAL) != nullptr;
}

void PutMeshwxs(databasewxs* database, const meshwxs* mesh)
{
    if (!Require(mesh != nullptr) || !CheckDatabase(database)) return;
    ChunkPtr extendedData;
    chunkwxs* object = BeginObject(database, Terminated(mesh->name).text, Replace::kInPlace, extendedData);
    chunkwxs* geometry = AddChunk(object, N_TRI_OBJECT);

    AddArray(geometry, POINT_ARRAY, mesh->nvertices, mesh->vertexarray);
    AddArray(geometry, TEX_VERTS, mesh->ntextverts, mesh->textarray);
    if (mesh->usemapinfo != 0) AddRecord(geometry, MESH_TEXTURE_INFO, mesh->map);
    AddArray(geometry, POINT_FLAG_ARRAY, mesh->nvflags, mesh->vflagarray);
    matrixdatawxs matrix;
    std::copy(std::begin(mesh->locmatrix), std::end(mesh->locmatrix), matrix.matrix);
    AddRecord(geometry, MESH_MATRIX, matrix);
    AddRecord(geometry, MESH_COLOR, mesh->meshcolor);
    AddFaces(geometry, *mesh);
    if (mesh->procdata != nullptr) {
        AddText(geometry, PROC_NAME, Terminated(mesh->procname).text);
        AddRecord(geometry, PROC_DATA, blockdatawxs{mesh->procsize, mesh->procdata});
    }

    AddFlags(object, kFlags, *mesh);
    if (mesh->useproc == 1 && mesh->procdata != nullptr) AddChunk(object, OBJ_PROCEDURAL);
    FinishPut(geometry, std::move(extendedData));
}

ushortwxs CountMatGroupswxs(chunkwxs* chunk)
{
    return static_cast<ushortwxs>(std::min(CountGroups(FindInside(chunk, MSH_MAT_GROUP)), kMaxGroups));
}

void CentreMeshMatrixwxs(meshwxs* mesh)
{
    if (!Require(mesh != nullptr)) return;
    const auto box = BoxAround(mesh->vertexarray, mesh->nvertices);
    if (!box) return;

    const auto middle = [&box](float pointwxs::*axis) {
        return static_cast<float>((double{box->min.*axis} + box->max.*axis) / 2);
    };
    const float matrix[] = {
        1, 0, 0, 0, 1, 0, 0, 0, 1, middle(&pointwxs::x), middle(&pointwxs::y), middle(&pointwxs::z)};
    std::copy(std::begin(matrix), std::end(matrix), mesh->locmatrix);
}

}  // namespace zemsdk_vq_infra
