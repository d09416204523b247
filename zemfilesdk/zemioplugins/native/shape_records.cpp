#include "zemfilesdk/zemioplugins/native/shape_records_p.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/mesh.h"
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

/// Where a mesh keeps the normals of its control points. Entries are places in the direct array, or `kNone`.
class KNormalEntries {
public:
    KNormalEntries(const KZemMesh& mesh, const KZemLayerElementNormal& normals)
        : mNormals(normals), mPointCount(mesh.GetControlPointsCount())
    {
        if (normals.GetMappingMode() != KZemLayerElement::eByPolygonVertex) return;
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
        if (mNormals.GetMappingMode() == KZemLayerElement::eByControlPoint) return Resolve(point);
        return IsWithin(point, int(mFirstCorners.size())) ? Resolve(mFirstCorners[point]) : kNone;
    }

    /// For normals by polygon vertex, calls `visit(point, corner)` for each corner.
    template <class Visit>
    void ForEachCorner(Visit visit) const
    {
        for (int corner = 0; corner < mCornerCount; ++corner) {
            if (IsWithin(mCorners[corner], mPointCount)) visit(mCorners[corner], corner);
        }
    }

    /// That of a control point or a corner, whichever the normals are mapped by.
    int Resolve(int place) const
    {
        if (mNormals.GetReferenceMode() != KZemLayerElement::eDirect) {
            const auto& indices = mNormals.GetIndexArray();
            place = IsWithin(place, indices.GetCount()) ? indices.GetAt(place) : kNone;
        }
        return IsWithin(place, mNormals.GetDirectArray().GetCount()) ? place : kNone;
    }

private:
    const KZemLayerElementNormal& mNormals;
    const int mPointCount;
    const int* mCorners = nullptr;
    int mCornerCount = 0;
    std::vector<int> mFirstCorners;
};

// Writing.

const KZemLayerElementNormal* FindFirstNormals(const KZemGeometryBase& geometry)
{
    const KZemLayer* layer = geometry.GetLayer(0, KZemLayerElement::eNormal);
    return layer ? layer->GetNormals() : nullptr;
}

/// Points that the shape lacks haven't moved: the geometry got them later.
std::vector<int> ListMovedPoints(const KZemShape& shape, const KZemGeometry& geometry)
{
    std::vector<int> moved;
    const int count = std::min(shape.GetControlPointsCount(), geometry.GetControlPointsCount());
    const KZemVector4* from = geometry.GetControlPoints();
    const KZemVector4* to = shape.GetControlPoints();
    for (int i = 0; i < count; ++i) {
        if (to[i].x != from[i].x || to[i].y != from[i].y || to[i].z != from[i].z) moved.push_back(i);
    }
    return moved;
}

/// One offset for each listed point, 0 until it is set.
class KOffsets {
public:
    explicit KOffsets(size_t count) : mNumbers(3 * count) {}

    void Set(size_t index, const KZemVector4& from, const KZemVector4& to)
    {
        for (int axis = 0; axis < 3; ++axis) mNumbers[3 * index + axis] = to[axis] - from[axis];
    }

    void Write(KZem& file, const char* name, RecordWriteForm& form) const
    {
        WriteNumberRecord(file, form, name, mNumbers.data(), int(mNumbers.size() / 3), 3);
    }

private:
    std::vector<double> mNumbers;
};

void FindNormalOffsets(const KZemShape& shape, const KZemMesh& mesh, const KZemLayerElementNormal& from,
                       const std::vector<int>& moved, KOffsets& offsets)
{
    const KZemLayerElementNormal* to = FindFirstNormals(shape);
    if (!to) return;
    KZemXMatrix pivot;
    const bool hasPivot = mesh.GetPivot(pivot) != KZemXMatrix();
    const auto getNormal = [&](const KZemLayerElementNormal& normals, int entry) {
        const KZemVector4 normal = normals.GetDirectArray().GetAt(entry);
        return hasPivot ? KZemTransformNormal(pivot, normal) : normal;
    };
    const KNormalEntries entries(mesh, from);
    std::optional<KNormalEntries> ownEntries;
    if (to->GetMappingMode() != from.GetMappingMode() || to->GetReferenceMode() != from.GetReferenceMode())
        ownEntries.emplace(mesh, *to);
    for (size_t i = 0; i < moved.size(); ++i) {
        const int entry = entries.OfPoint(moved[i]);
        const int own = ownEntries ? ownEntries->OfPoint(moved[i]) : entry;
        if (entry != kNone && IsWithin(own, to->GetDirectArray().GetCount()))
            offsets.Set(i, getNormal(from, entry), getNormal(*to, own));
    }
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
    const KNormalEntries entries(mesh, *from);
    // Never added to what is there: corners may share an entry.
    const auto move = [&](int entry, const double* offset) {
        if (entry == kNone) return;
        to.GetDirectArray().SetAt(entry, AddOffset(from->GetDirectArray().GetAt(entry), offset));
    };

    const int pointCount = mesh.GetControlPointsCount();
    std::vector<const double*> offsetOfPoint(pointCount);
    ForEachOffset(offsets, points, pointCount,
                  [&](int point, const double* offset) { offsetOfPoint[point] = offset; });
    entries.ForEachCorner([&](int point, int corner) {
        if (offsetOfPoint[point]) move(entries.Resolve(corner), offsetOfPoint[point]);
    });
    // Last the entries that writing takes, so that the next record holds the same offsets.
    ForEachOffset(offsets, points, pointCount,
                  [&](int point, const double* offset) { move(entries.OfPoint(point), offset); });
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
    const std::vector<int> moved = ListMovedPoints(shape, geometry);
    // No array may be empty.
    const std::vector<int> listed = moved.empty() ? std::vector<int>{0} : moved;

    const KWriteRecord record(file, kShape);
    file.FieldWriteS(GuardName(name));
    const KWriteBlock block(file);
    WriteNumberRecord(file, form, kIndexes, listed.data(), int(listed.size()));

    KZemXMatrix pivot;
    geometry.GetPivot(pivot);
    KOffsets vertices(listed.size());
    for (size_t i = 0; i < moved.size(); ++i) {
        vertices.Set(i, pivot.MultT(geometry.GetControlPoints()[moved[i]]),
                     pivot.MultT(shape.GetControlPoints()[moved[i]]));
    }
    vertices.Write(file, kVertices, form);

    const auto* mesh = KZemCheckedCast<KZemMesh>(&geometry);
    const KZemLayerElementNormal* meshNormals = mesh ? FindFirstNormals(*mesh) : nullptr;
    if (meshNormals || (mesh && alwaysHasNormals)) {
        KOffsets normals(listed.size());
        if (meshNormals) FindNormalOffsets(shape, *mesh, *meshNormals, moved, normals);
        normals.Write(file, kNormals, form);
    }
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
