#include "zemfilesdk/zemioplugins/native/shape_records_p.h"

#include <algorithm>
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
    ForEachOffset(offsets, points, pointCount, [&](int point, const double* offset) {
        const bool isTurned = offset[0] != 0 || offset[1] != 0 || offset[2] != 0;
        offsetOfPoint[point] = isTurned ? offset : nullptr;
    });

    // Points that share an entry may part.
    constexpr int kShared = -2;
    const KNormalPlaces places(mesh, from->GetMappingMode());
    std::vector<int> owners(from->GetDirectArray().GetCount(), kNone);
    places.ForEach([&](int point, int place) {
        const int entry = FindEntry(*from, place);
        if (entry != kNone)
            owners[entry] = owners[entry] == kNone || owners[entry] == point ? point : kShared;
    });
    places.ForEach([&](int point, int place) {
        const int entry = offsetOfPoint[point] ? FindEntry(*from, place) : kNone;
        if (entry == kNone) return;
        const KZemVector4 normal = AddOffset(from->GetDirectArray().GetAt(entry), offsetOfPoint[point]);
        if (owners[entry] == kShared) {
            to.GetIndexArray().SetAt(place, to.GetDirectArray().Add(normal));
        } else {
            to.GetDirectArray().SetAt(entry, normal);
        }
    });
}

}  // namespace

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
