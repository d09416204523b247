#include "zemfilesdk/zemioplugins/native/shape_records_p.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/shape_normals_p.h"
#include "zemfilesdk/geometry/surface_directions_p.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"
#include "zemfilesdk/zemioplugins/native/node_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr const char* kShape = "Shape";
constexpr const char* kIndexes = "Indexes";
constexpr const char* kVertices = "Vertices";
constexpr const char* kNormals = "Normals";

/// An id beyond the reader's table: it has only the text that it is set with.
constexpr int kWrongVerticesError = 11;
constexpr int kNone = -1;

bool IsWithin(int index, int count)
{
    return index >= 0 && index < count;
}

/// The places at which normals are mapped to the control points of a mesh: by control point or by polygon
/// vertex.
class KNormalPlaces {
public:
    KNormalPlaces(const KZemMesh& mesh, KZemLayerElement::EMappingMode mapping)
        : mPointCount(mesh.GetControlPointsCount()), mIsByPoint(mapping == KZemLayerElement::eByControlPoint)
    {
        if (mapping != KZemLayerElement::eByPolygonVertex) return;
        mCorners = mesh.GetPolygonVertices();
        mCornerCount = mesh.GetPolygonVertexCount();
        mFirstCorners.assign(mPointCount, kNone);
        for (int corner = mCornerCount - 1; corner >= 0; --corner) {
            if (IsWithin(mCorners[corner], mPointCount)) mFirstCorners[mCorners[corner]] = corner;
        }
    }

    /// The one that stands for the point in a record: its own, or that of its first corner.
    int OfPoint(int point) const
    {
        if (mIsByPoint) return point;
        return IsWithin(point, int(mFirstCorners.size())) ? mFirstCorners[point] : kNone;
    }

    /// Calls `visit(point, place)` for each.
    template <class Visit>
    void ForEach(Visit visit) const
    {
        for (int point = 0; mIsByPoint && point < mPointCount; ++point) visit(point, point);
        for (int corner = 0; corner < mCornerCount; ++corner) {
            if (IsWithin(mCorners[corner], mPointCount)) visit(mCorners[corner], corner);
        }
    }

private:
    const int mPointCount;
    const bool mIsByPoint;
    const int* mCorners = nullptr;
    int mCornerCount = 0;
    std::vector<int> mFirstCorners;
};

/// Which of the direct values is at a place, or `kNone`.
int FindEntry(const KZemLayerElementNormal& normals, int place)
{
    if (normals.GetReferenceMode() != KZemLayerElement::eDirect) {
        const auto& indices = normals.GetIndexArray();
        place = IsWithin(place, indices.GetCount()) ? indices.GetAt(place) : kNone;
    }
    return IsWithin(place, normals.GetDirectArray().GetCount()) ? place : kNone;
}

/// Each point gets a copy of its own of the values that are `parted`.
void PartPoints(const KNormalPlaces& places, const std::vector<bool>& parted, KZemLayerElementNormal& normals)
{
    if (std::find(parted.begin(), parted.end(), true) == parted.end()) return;
    std::map<std::pair<int, int>, int> copies;
    places.ForEach([&](int point, int place) {
        const int entry = FindEntry(normals, place);
        if (!IsWithin(entry, int(parted.size())) || !parted[entry]) return;
        const auto [copy, isNew] = copies.try_emplace({entry, point});
        if (isNew) copy->second = normals.GetDirectArray().Add(normals.GetDirectArray().GetAt(entry));
        normals.GetIndexArray().SetAt(place, copy->second);
    });
}

// Writing.

const KZemLayerElementNormal* FindFirstNormals(const KZemGeometryBase& geometry)
{
    const KZemLayer* layer = geometry.GetLayer(0, KZemLayerElement::eNormal);
    return layer ? layer->GetNormals() : nullptr;
}

/// For each control point of a mesh, how far its normal in a shape lies from its own. It is zero where the
/// shape has none, which may also stand there as a zero vector.
std::vector<KZemVector4> ListNormalOffsets(const KZemShape& shape, const KZemMesh& mesh,
                                           const KZemLayerElementNormal& from)
{
    constexpr double kRounding = 1e-9;

    std::vector<KZemVector4> offsets(mesh.GetControlPointsCount(), KZemVector4(0, 0, 0));
    const KZemLayerElementNormal* to = FindFirstNormals(shape);
    if (!to) return offsets;
    KZemXMatrix pivot;
    const bool hasPivot = mesh.GetPivot(pivot) != KZemXMatrix();
    const KNormalPlaces places(mesh, from.GetMappingMode());
    const bool isAlike = to->GetMappingMode() == from.GetMappingMode();
    // An offset goes to all corners of its point, whose normals may differ among themselves.
    std::vector<KZemVector4> rest, shaped;
    if (!isAlike) {
        rest = KZemListPointNormals(mesh, &from);
        shaped = KZemListPointNormals(mesh, to);
    }
    for (int point = 0; point < int(offsets.size()); ++point) {
        const int place = places.OfPoint(point);
        const int entry = FindEntry(from, place), own = isAlike ? FindEntry(*to, place) : kNone;
        if (entry == kNone || (isAlike && own == kNone)) continue;
        KZemVector4 normal = isAlike ? from.GetDirectArray().GetAt(entry) : rest[point];
        KZemVector4 turned = isAlike ? to->GetDirectArray().GetAt(own) : shaped[point];
        if (turned.Length() == 0 || turned.Distance(normal) <= (isAlike ? 0 : kRounding)) continue;
        if (hasPivot) {
            normal = KZemTransformNormal(pivot, normal);
            turned = KZemTransformNormal(pivot, turned);
        }
        offsets[point] = turned - normal;
    }
    return offsets;
}

/// Those that the shape moves, or whose normals it turns. What it lacks stays: the geometry got it later.
std::vector<int> ListChangedPoints(const KZemShape& shape, const KZemGeometry& geometry,
                                   const std::vector<KZemVector4>& normalOffsets)
{
    std::vector<int> changed;
    const int count = std::min(shape.GetControlPointsCount(), geometry.GetControlPointsCount());
    const KZemVector4* from = geometry.GetControlPoints();
    const KZemVector4* to = shape.GetControlPoints();
    for (int i = 0; i < count; ++i) {
        const bool isTurned = IsWithin(i, int(normalOffsets.size())) && normalOffsets[i].Length() > 0;
        if (isTurned || to[i].x != from[i].x || to[i].y != from[i].y || to[i].z != from[i].z)
            changed.push_back(i);
    }
    return changed;
}

void WriteOffsets(KZem& file, const char* name, const std::vector<KZemVector4>& offsets,
                  RecordWriteForm& form)
{
    std::vector<double> numbers;
    numbers.reserve(3 * offsets.size());
    for (const KZemVector4& offset : offsets) numbers.insert(numbers.end(), &offset.x, &offset.x + 3);
    WriteNumberRecord(file, form, name, numbers.data(), int(offsets.size()), 3);
}

// Reading.

KZemVector4 AddOffset(KZemVector4 vector, const double* offset)
{
    for (int axis = 0; axis < 3; ++axis) vector[axis] += offset[axis];
    return vector;
}

/// Calls `visit(point, offset)` for the offsets that have a control point to go to.
template <class Visit>
void ForEachOffset(const KNumbers<double>& offsets, const std::vector<int>& points, int pointCount,
                   Visit visit)
{
    const int count = std::min(offsets.mCount / 3, int(points.size()));
    for (int i = 0; i < count; ++i) {
        if (IsWithin(points[i], pointCount)) visit(points[i], &offsets[3 * i]);
    }
}

bool ReadVertices(KZem& file, KZemShape& shape, const KZemGeometry& geometry, const std::vector<int>& points)
{
    const KReadRecord record(file, kVertices);
    if (!record) return true;
    const KNumbers<double> offsets = ReadNumbers<double>(file);
    const int count = geometry.GetControlPointsCount();
    if (offsets.mCount / 3 > count) return false;

    shape.InitControlPoints(count);
    const KZemVector4* from = geometry.GetControlPoints();
    KZemVector4* to = shape.GetControlPoints();
    std::copy_n(from, count, to);
    ForEachOffset(offsets, points, count,
                  [&](int point, const double* offset) { to[point] = AddOffset(from[point], offset); });
    return true;
}

void ReadNormals(KZem& file, KZemShape& shape, const KZemMesh& mesh, const std::vector<int>& points)
{
    KZemLayer* layer = shape.GetOrCreateLayer(0);
    if (!layer) throw std::bad_alloc();
    const KZemLayerElementNormal* from = mesh.GetLayer(0) ? mesh.GetLayer(0)->GetNormals() : nullptr;
    if (!from) return;
    if (!layer->GetNormals()) layer->SetNormals(KZemLayerElementNormal::Create(&shape, ""));
    KZemLayerElementNormal& to = *layer->GetNormals();
    to.SetMappingMode(from->GetMappingMode());
    to.SetReferenceMode(from->GetReferenceMode());
    to.GetDirectArray() = from->GetDirectArray();
    to.GetIndexArray() = from->GetIndexArray();

    const KReadRecord record(file, kNormals);
    if (!record) return;
    const KNumbers<double> offsets = ReadNumbers<double>(file);
    const int pointCount = mesh.GetControlPointsCount();
    std::vector<const double*> offsetOfPoint(pointCount);
    ForEachOffset(offsets, points, pointCount,
                  [&](int point, const double* offset) { offsetOfPoint[point] = offset; });

    // A value turns with the points that writing takes it for, wherever it stands: so hard edges stay hard.
    // Only where it is taken for none, or these turn apart, each point turns its own corners.
    const KNormalPlaces places(mesh, from->GetMappingMode());
    std::vector<const double*> offsetOfEntry(from->GetDirectArray().GetCount());
    std::vector<bool> parted(offsetOfEntry.size());
    const auto turn = [&](int point, int entry) {
        const double*& offset = offsetOfEntry[entry];
        if (!offset) offset = offsetOfPoint[point];
        if (!std::equal(offset, offset + 3, offsetOfPoint[point])) parted[entry] = true;
    };
    for (int point = 0; point < pointCount; ++point) {
        const int entry = offsetOfPoint[point] ? FindEntry(*from, places.OfPoint(point)) : kNone;
        if (entry != kNone) turn(point, entry);
    }
    const std::vector<const double*> taken = offsetOfEntry;
    places.ForEach([&](int point, int place) {
        const int entry = offsetOfPoint[point] ? FindEntry(*from, place) : kNone;
        if (entry != kNone && !taken[entry]) turn(point, entry);
    });

    PartPoints(places, parted, to);
    places.ForEach([&](int point, int place) {
        const int entry = FindEntry(*from, place);
        if (entry == kNone) return;
        if (const double* offset = parted[entry] ? offsetOfPoint[point] : offsetOfEntry[entry])
            to.GetDirectArray().SetAt(FindEntry(to, place),
                                      AddOffset(from->GetDirectArray().GetAt(entry), offset));
    });
}

}  // namespace

KTemporaryMesh PartNormals(KZemMesh& mesh, const KZemLayerElementNormal& normals, RecordWriteForm& form)
{
    if (normals.GetReferenceMode() == KZemLayerElement::eDirect || &normals != FindFirstNormals(mesh) ||
        mesh.GetShapeCount() == 0 || normals.GetDirectArray().IsWriteLocked() ||
        normals.GetIndexArray().IsWriteLocked())
        return nullptr;
    const KNormalPlaces places(mesh, normals.GetMappingMode());
    std::vector<int> firstOfEntry(normals.GetDirectArray().GetCount(), kNone);
    // Further points with the same entry.
    std::vector<std::pair<int, int>> twins;
    for (int point = 0; point < mesh.GetControlPointsCount(); ++point) {
        const int entry = FindEntry(normals, places.OfPoint(point));
        if (entry == kNone) continue;
        if (firstOfEntry[entry] == kNone) firstOfEntry[entry] = point;
        if (firstOfEntry[entry] != point) twins.emplace_back(point, entry);
    }

    std::vector<bool> parted(firstOfEntry.size());
    bool isAnyParted = false;
    for (int i = 0; i < mesh.GetShapeCount() && !twins.empty(); ++i) {
        KZemShape& shape = *mesh.GetShape(i);
        WithLoadedContent(shape, form, [&] {
            const std::vector<KZemVector4> offsets = ListNormalOffsets(shape, mesh, normals);
            for (const auto& [point, entry] : twins) {
                const KZemVector4 &own = offsets[point], &first = offsets[firstOfEntry[entry]];
                if (!std::equal(&own.x, &own.x + 3, &first.x)) parted[entry] = isAnyParted = true;
            }
        });
    }
    if (!isAnyParted) return nullptr;

    KTemporaryMesh copy(KZemMesh::Create(mesh.GetZemSdkManager(), ""));
    KZemLayer* layer = copy ? copy->GetOrCreateLayer(0) : nullptr;
    auto* element = layer ? KZemLayerElementNormal::Create(copy.get(), normals.GetName()) : nullptr;
    if (!element) throw std::bad_alloc();
    layer->SetNormals(element);
    element->SetMappingMode(normals.GetMappingMode());
    element->SetReferenceMode(normals.GetReferenceMode());
    element->GetDirectArray() = normals.GetDirectArray();
    element->GetIndexArray() = normals.GetIndexArray();
    PartPoints(places, parted, *element);
    return copy;
}

void WriteShapes(KZem& file, KZemGeometry& geometry, RecordWriteForm& form)
{
    for (int i = 0; i < geometry.GetShapeCount(); ++i) {
        KZemShape& shape = *geometry.GetShape(i);
        WithLoadedContent(shape, form,
                          [&] { WriteShape(file, shape, geometry.GetShapeName(i), geometry, form); });
    }
}

void WriteShape(KZem& file, const KZemShape& shape, const char* name, const KZemGeometry& geometry,
                RecordWriteForm& form, bool alwaysHasNormals)
{
    const auto* mesh = KZemCheckedCast<KZemMesh>(&geometry);
    const KZemLayerElementNormal* meshNormals = mesh ? FindFirstNormals(*mesh) : nullptr;
    std::vector<KZemVector4> turns;
    if (meshNormals) turns = ListNormalOffsets(shape, *mesh, *meshNormals);
    const std::vector<int> changed = ListChangedPoints(shape, geometry, turns);
    // No array may be empty.
    const std::vector<int> listed = changed.empty() ? std::vector<int>{0} : changed;

    const KWriteRecord record(file, kShape);
    file.FieldWriteS(GuardName(name));
    const KWriteBlock block(file);
    WriteNumberRecord(file, form, kIndexes, listed.data(), int(listed.size()));

    KZemXMatrix pivot;
    geometry.GetPivot(pivot);
    const KZemVector4 none(0, 0, 0);
    std::vector<KZemVector4> vertices(listed.size(), none), normals(listed.size(), none);
    for (size_t i = 0; i < changed.size(); ++i) {
        const int point = changed[i];
        vertices[i] =
            pivot.MultT(shape.GetControlPoints()[point]) - pivot.MultT(geometry.GetControlPoints()[point]);
        if (meshNormals) normals[i] = turns[point];
    }
    WriteOffsets(file, kVertices, vertices, form);
    if (meshNormals || (mesh && alwaysHasNormals)) WriteOffsets(file, kNormals, normals, form);
}

void ReadShapes(KZem& file, KZemGeometry& geometry, RecordReadForm& form, EStrayPoints strayPoints)
{
    if (!form.GetSettings().mShape) return;
    // A record without a body leaves a clone as it is.
    if (file.FieldGetInstanceCount(kShape) > 0 || file.FieldGetInstanceCount("GeometryVersion") > 0) {
        DestroyShapes(geometry);
    }
    while (const KReadRecord record{file, kShape}) {
        const KString name = KZemObject::StripPrefix(file.FieldReadGetRemain() > 0 ? file.FieldReadS() : "");
        KZemShape* shape = KZemShape::Create(&form.GetManager(), "");
        if (!shape) throw std::bad_alloc();
        if (!ReadShape(file, *shape, geometry, form, strayPoints) || geometry.AddShape(shape, name) < 0)
            shape->Destroy();
    }
}

bool ReadShape(KZem& file, KZemShape& shape, const KZemGeometry& geometry, RecordReadForm& form,
               EStrayPoints strayPoints)
{
    const KReadBlock block(file);
    if (!block) return true;

    std::vector<int> points;
    if (const KReadRecord record{file, kIndexes}) {
        const KNumbers<int> numbers = ReadNumbers<int>(file);
        points.assign(numbers.begin(), numbers.end());
    }
    const int pointCount = geometry.GetControlPointsCount();
    if (strayPoints == eRefuseStrayPoints &&
        !std::all_of(points.begin(), points.end(), [&](int point) { return IsWithin(point, pointCount); }))
        return false;
    if (!ReadVertices(file, shape, geometry, points)) {
        form.GetError().SetLastError(kWrongVerticesError, "Invalid parameter while reading shape vertices");
        return false;
    }
    if (const auto* mesh = KZemCheckedCast<KZemMesh>(&geometry)) ReadNormals(file, shape, *mesh, points);
    return true;
}

void DestroyShapes(KZemGeometry& geometry)
{
    std::vector<KZemShape*> shapes;
    for (int i = 0; i < geometry.GetShapeCount(); ++i) shapes.push_back(geometry.GetShape(i));
    geometry.ClearShape();
    for (KZemShape* shape : shapes) shape->Destroy();
}

}  // namespace zemsdk_vq_infra::native
