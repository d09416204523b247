#include "zemfilesdk/geometry/geometry_base.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cstdint>
#include <new>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/loaded_content_p.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/geometry/content_stream_p.h"
#include "zemfilesdk/geometry/copy_items_p.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemGeometryBase);

namespace {

using EType = KZemLayerElement::ELayerElementType;
/// A layer element with normals, binormals or tangents.
using KVectors = KZemLayerElementTemplate<KZemVector4>;

/// Whether an array can grow to contain an item at this index.
bool IsIndex(int index)
{
    return index >= 0 && index < INT_MAX;
}

template <class T>
void SetGrowing(KZemLayerElementArrayTemplate<T>& array, int index, const T& value)
{
    const int count = array.GetCount();
    if (index == count) {
        array.Add(value);
        return;
    }
    if (count >= 0 && index > count) array.SetCount(index + 1);
    array.SetAt(index, value);
}

/// Returns the normals, binormals or tangents of layer 0, or null if there are none. Accepts a `const`
/// geometry, since `const` functions such as `GetNormals` return arrays that callers can change.
KVectors* FindVectors(const KZemGeometryBase* geometry, EType type)
{
    KZemLayer* layer = geometry ? const_cast<KZemGeometryBase*>(geometry)->GetLayer(0) : nullptr;
    return layer ? static_cast<KVectors*>(layer->GetLayerElementOfType(type)) : nullptr;
}

KVectors* FindOrCreateVectors(KZemGeometryBase& geometry, EType type)
{
    if (KVectors* element = FindVectors(&geometry, type)) return element;
    KZemLayer* layer = geometry.GetOrCreateLayer(0);
    return layer ? static_cast<KVectors*>(layer->CreateLayerElementOfType(type)) : nullptr;
}

void InitVectors(KZemGeometryBase& geometry, EType type, int count)
{
    KVectors* element = FindOrCreateVectors(geometry, type);
    if (!element) return;
    const int pointCount = geometry.GetControlPointsCount();
    const bool isByCorner = count >= 1 && count != pointCount;
    element->SetMappingMode(isByCorner ? KZemLayerElement::eByPolygonVertex
                                       : KZemLayerElement::eByControlPoint);
    if (element->GetReferenceMode() != KZemLayerElement::eDirect) element->GetIndexArray().Clear();
    element->SetReferenceMode(KZemLayerElement::eDirect);
    element->GetDirectArray().Clear();
    element->GetDirectArray().SetCount(isByCorner ? count : pointCount);
}

void CopyVectors(KZemGeometryBase& geometry, EType type, const KZemGeometryBase* source)
{
    const KVectors* original = FindVectors(source, type);
    KVectors* element = original ? FindOrCreateVectors(geometry, type) : nullptr;
    if (element) *element = *original;
}

bool GetValues(KVectors* element, KZemLayerElementArrayTemplate<KZemVector4>** array)
{
    if (!array) return false;
    *array = element ? &element->GetDirectArray() : nullptr;
    return *array != nullptr;
}

bool GetIndices(KVectors* element, KZemLayerElementArrayTemplate<int>** array)
{
    if (!array) return false;
    *array = element && element->GetReferenceMode() != KZemLayerElement::eDirect ? &element->GetIndexArray()
                                                                                 : nullptr;
    return *array != nullptr;
}

bool WritePoints(KZemStream& stream, const KArrayTemplate<KZemVector4>& points)
{
    return content_stream::Write(stream, int32_t(points.GetCount())) &&
           content_stream::WriteBytes(stream, points.GetArray(), sizeof(KZemVector4) * points.GetCount());
}

bool ReadPoints(const KZemStream& stream, KArrayTemplate<KZemVector4>& points)
{
    int32_t total = 0;
    if (!content_stream::Read(stream, total) || total < 0) return false;
    points.Empty();
    // `total` could be wrong and huge. So allocate memory in growing pieces, and stop when the stream ends.
    constexpr int kFirstPiece = 1 << 16;
    for (int done = 0; done < total; done = points.GetCount()) {
        const int count = std::min(total - done, std::max(done, kFirstPiece));
        points.SetCount(done + count);
        if (!content_stream::ReadBytes(stream, &points[done], sizeof(KZemVector4) * count)) return false;
    }
    return true;
}

}  // namespace

KZemGeometryBase::KZemGeometryBase(KZemSdkManager& manager, const char* name)
    : KZemLayerContainer(manager, name)
{
}

KZemGeometryBase::~KZemGeometryBase() = default;

bool KZemGeometryBase::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemGeometryBase::BBoxMin>, "BBoxMin", DTDouble3, {0, 0, 0}},
        {KZemMember<&KZemGeometryBase::BBoxMax>, "BBoxMax", DTDouble3, {0, 0, 0}},
    };
    KZemLayerContainer::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

void KZemGeometryBase::Destruct(bool recursive, bool dependents)
{
    while (mShapeOf.GetCount() > 0) mShapeOf.RemoveLast()->ForgetShape(this);
    KZemLayerContainer::Destruct(recursive, dependents);
}

KZemGeometryBase& KZemGeometryBase::operator=(const KZemGeometryBase& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    const KZemLoadedContent content(other);
    DropContent();
    KZemLayerContainer::operator=(other);
    CopyItems(mControlPoints, other.mControlPoints);
    // If the content of `other` can't be loaded, mark the copy as unloaded too. Otherwise, the copy would be
    // saved as an empty geometry.
    SetObjectFlags(eObjectContentLoaded, content.IsLoaded());
    return *this;
}

void KZemGeometryBase::DropContent()
{
    KZemGeometryBase::ContentClear();
    SetObjectFlags(eObjectContentLoaded, true);
}

// Control points.

void KZemGeometryBase::InitControlPoints(int count)
{
    if (!HasControlPoints()) return;
    mControlPoints.Clear();
    mControlPoints.SetCount(count);
}

void KZemGeometryBase::SetControlPointCount(int count)
{
    if (HasControlPoints()) mControlPoints.SetCount(count);
}

void KZemGeometryBase::SetControlPointAt(const KZemVector4& point, int index)
{
    if (!IsIndex(index) || !HasControlPoints()) return;
    // Copy `point` first. It could refer to an item of the array, and the items move when the array grows.
    const KZemVector4 value = point;
    if (index == mControlPoints.GetCount()) {
        if (mControlPoints.Add(value) < 0) throw std::bad_alloc();
        return;
    }
    if (index > mControlPoints.GetCount()) mControlPoints.SetCount(index + 1);
    mControlPoints[index] = value;
}

void KZemGeometryBase::SetControlPointAt(const KZemVector4& point, const KZemVector4& normal, int index,
                                         bool search)
{
    if (!FindVectors(this, KZemLayerElement::eNormal)) return;
    const KZemVector4 value = normal;
    SetControlPointAt(point, index);
    SetControlPointNormalAt(value, index, search);
}

void KZemGeometryBase::SetControlPointNormalAt(const KZemVector4& normal, int index, bool search)
{
    KVectors* normals = FindVectors(this, KZemLayerElement::eNormal);
    if (!normals || !IsIndex(index)) return;
    KZemLayerElementArrayTemplate<KZemVector4>& values = normals->GetDirectArray();
    if (normals->GetReferenceMode() == KZemLayerElement::eDirect) {
        SetGrowing(values, index, normal);
        return;
    }
    int position = search ? values.Find(normal) : -1;
    if (position < 0) position = values.Add(normal);
    if (position >= 0) SetGrowing(normals->GetIndexArray(), index, position);
}

int KZemGeometryBase::GetControlPointsCount() const
{
    return HasControlPoints() ? mControlPoints.GetCount() : 0;
}

KZemVector4* KZemGeometryBase::GetControlPoints() const
{
    return HasControlPoints() ? mControlPoints.GetArray() : nullptr;
}

void KZemGeometryBase::ComputeBBox()
{
    const KZemNotificationBatch changes;
    if (!HasControlPoints()) return;
    const int count = GetControlPointsCount();
    const KZemVector4* points = GetControlPoints();
    const double start = count > 0 ? FLT_MAX : 0;
    zemVectorTemplate3<double> low(start, start, start);
    zemVectorTemplate3<double> high(0 - start, 0 - start, 0 - start);
    for (int i = 0; i < count; ++i) {
        for (int axis = 0; axis < 3; ++axis) {
            low[axis] = std::min(low[axis], points[i][axis]);
            high[axis] = std::max(high[axis], points[i][axis]);
        }
    }
    BBoxMin.Set(low);
    BBoxMax.Set(high);
}

// Normals, binormals and tangents of layer 0.

#define KZEM_LAYER_0_VECTORS(Name, type)                                                                     \
    void KZemGeometryBase::Init##Name(int count)                                                             \
    {                                                                                                        \
        InitVectors(*this, type, count);                                                                     \
    }                                                                                                        \
    void KZemGeometryBase::Init##Name(const KZemGeometryBase* source)                                        \
    {                                                                                                        \
        CopyVectors(*this, type, source);                                                                    \
    }                                                                                                        \
    bool KZemGeometryBase::Get##Name(KZemLayerElementArrayTemplate<KZemVector4>** array) const               \
    {                                                                                                        \
        return GetValues(FindVectors(this, type), array);                                                    \
    }                                                                                                        \
    bool KZemGeometryBase::Get##Name##Indices(KZemLayerElementArrayTemplate<int>** array) const              \
    {                                                                                                        \
        return GetIndices(FindVectors(this, type), array);                                                   \
    }

KZEM_LAYER_0_VECTORS(Normals, KZemLayerElement::eNormal)
KZEM_LAYER_0_VECTORS(Binormals, KZemLayerElement::eBinormal)
KZEM_LAYER_0_VECTORS(Tangents, KZemLayerElement::eTangent)

KZemVector4* KZemGeometryBase::GetNormals() const
{
    KZemLayerElementArrayTemplate<KZemVector4>* array = nullptr;
    GetNormals(&array);
    return reinterpret_cast<KZemVector4*>(array);
}

// Unloading and loading the content.

void KZemGeometryBase::ContentClear()
{
    mControlPoints.Clear();
    DropLayers();
}

bool KZemGeometryBase::ContentWriteTo(KZemStream& stream) const
{
    if (!WritePoints(stream, mControlPoints) || !content_stream::Write(stream, int32_t(GetLayerCount())))
        return false;
    for (int i = 0; i < GetLayerCount(); ++i) {
        if (!GetLayer(i)->ContentWriteTo(stream)) return false;
    }
    return true;
}

bool KZemGeometryBase::ContentReadFrom(const KZemStream& stream)
{
    int32_t layerCount = 0;
    if (!ReadPoints(stream, mControlPoints) || !content_stream::Read(stream, layerCount) || layerCount < 0)
        return false;
    for (int i = 0; i < layerCount; ++i) {
        KZemLayer* layer = MakeLayer(i);
        if (!layer || !layer->ContentReadFrom(stream)) return false;
    }
    return true;
}

int KZemGeometryBase::MemoryUsage() const
{
    int64_t size = int64_t(sizeof(*this) + sizeof(KZemVector4) * mControlPoints.GetCount());
    if (!ContentIsLoaded()) return int(size);
    for (int i = 0; i < GetLayerCount(); ++i) size += GetLayer(i)->MemoryUsage();
    return int(std::min<int64_t>(size, INT_MAX));
}

}  // namespace zemsdk_vq_infra
