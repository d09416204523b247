#include <cstring>
#include <new>
#include <unordered_set>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_element_user_data.h"
#include "zemfilesdk/geometry/layer_remap_p.h"

namespace zemsdk_vq_infra {

namespace {

using KElement = KZemLayerElement;
using KArray = KZemLayerElementArray;

/// An item whose bytes are all 0. It is large enough for every type of item.
constexpr char kZero[sizeof(KZemVector4)] = {};
constexpr int kSoft = 1;
constexpr int kNoIndex = -1;

template <class T>
KZemElementView View(const KZemLayerElementTemplate<T>* element, KElement::ELayerElementType type)
{
    if (!element) return {};
    return {const_cast<KZemLayerElementTemplate<T>*>(element),
            type,
            &element->GetIndexArray(),
            {&element->GetDirectArray()}};
}

KZemElementView ViewUserData(const KZemLayerElementUserData* element)
{
    KZemElementView view = View(element, KElement::eUserData);
    view.mValues.clear();
    for (int i = 0; element && i < element->GetDirectArrayCount(); ++i) {
        if (void* field = element->GetDirectArrayVoid(i)) view.mValues.push_back(static_cast<KArray*>(field));
    }
    return view;
}

void AppendViews(const KZemLayerContainer& container, std::unordered_set<const KElement*>& seen,
                 std::vector<KZemElementView>& views)
{
    for (int i = 0; i < container.GetLayerCount(); ++i) {
        for (KZemElementView& view : KZemViewSlots(*container.GetLayer(i))) {
            if (view.mElement && seen.insert(view.mElement).second) views.push_back(std::move(view));
        }
    }
}

/// Updates the items of an array. Components that the edit has added get the item `fresh`. Old components
/// without an item, because the array was too short, get the item `missing`.
void RemapArray(KArray& array, const KZemRemapTable& table, const void* fresh, const void* missing)
{
    if (KZemIsLocked(array)) return;
    const size_t size = array.GetStride();
    const int itemCount = array.GetCount();
    const std::vector<int>& old = table.mOld;
    size_t count = old.size(), surplus = 0;
    if (table.mOldCount) {
        // If the array was too short, don't add the missing entries at its end. Polygons can be reordered, so
        // `old` isn't always sorted, and a binary search isn't possible.
        while (count > 0 && old[count - 1] >= itemCount) --count;
        surplus = std::max(itemCount - *table.mOldCount, 0);
    }

    const std::unique_ptr<char[]> moved(new char[(count + surplus) * size]);
    void* locked = array.GetLocked(KArray::eReadLock);
    const char* items = static_cast<const char*>(locked);
    for (size_t i = 0; i < count; ++i) {
        const void* item = old[i] < 0 ? fresh : old[i] < itemCount ? items + old[i] * size : missing;
        std::memcpy(&moved[i * size], item, size);
    }
    if (surplus > 0) std::memcpy(&moved[count * size], items + *table.mOldCount * size, surplus * size);
    if (locked) array.Release(&locked);
    KZemAssignItems(array, moved.get(), int(count + surplus));
}

/// Adds a value for new components to an indexed element, and returns the index of this value. If the indices
/// themselves are the values, adds nothing and returns the value. Returns -1 for materials and textures,
/// since new components have none.
int AddFreshValue(const KZemElementView& view, const void* value)
{
    const bool isObject = view.mType == KElement::eMaterial || view.mType >= KElement::eDiffuseTextures;
    if (isObject) return kNoIndex;
    if (view.mElement->GetReferenceMode() == KElement::eIndex) return value == &kSoft ? kSoft : 0;

    int index = 0;
    for (const KArray* values : view.mValues) index = std::max(index, values->GetCount());
    for (KArray* values : view.mValues) {
        values->SetCount(index + 1);
        values->SetAt(index, value, eZemNone);
    }
    return index;
}

const std::optional<KZemRemapTable>* FindTable(const KZemLayerRemap& remap, KElement::EMappingMode mapping)
{
    switch (mapping) {
        case KElement::eByControlPoint:
            return &remap.mControlPoints;
        case KElement::eByPolygonVertex:
            return &remap.mCorners;
        case KElement::eByPolygon:
            return &remap.mPolygons;
        case KElement::eByEdge:
            return &remap.mEdges;
        default:
            return nullptr;
    }
}

void RemapPoints(KZemGeometryBase& owner, const KZemGeometryBase& fallback, const std::vector<int>& old)
{
    const KZemVector4* own = owner.GetControlPoints();
    const KZemVector4* spare = fallback.GetControlPoints();
    const int ownCount = owner.GetControlPointsCount(), spareCount = fallback.GetControlPointsCount();
    std::vector<KZemVector4> moved;
    moved.reserve(old.size());
    for (const int point : old) {
        const bool exists = point >= 0 && point < spareCount;
        moved.push_back(!exists ? KZemVector4() : point < ownCount ? own[point] : spare[point]);
    }
    owner.SetControlPointCount(int(moved.size()));
    std::copy(moved.begin(), moved.end(), owner.GetControlPoints());
}

/// Contains a linked list for each old control point, with the new control points that come from it in
/// ascending order. The list of `old` starts with `mFirst[old]`. The next control point after `point` is
/// `mNext[point]`, or -1 at the end of the list.
struct KNewPointsByOld {
    KNewPointsByOld(const std::vector<int>& old, int oldCount) : mFirst(oldCount, -1), mNext(old.size(), -1)
    {
        for (int point = int(old.size()) - 1; point >= 0; --point) {
            if (old[point] >= 0 && old[point] < oldCount)
                mNext[point] = std::exchange(mFirst[old[point]], point);
        }
    }

    std::vector<int> mFirst;
    std::vector<int> mNext;
};

/// Updates the control points of a cluster. If several new control points come from the same old one, the
/// first of them replaces the old one, and the others are appended.
void RemapCluster(KZemCluster& cluster, const KNewPointsByOld& newPointsByOld)
{
    int kept = 0;
    for (int i = 0; i < cluster.GetControlPointIndicesCount(); ++i) {
        const int point = cluster.GetControlPointIndices()[i];
        if (point < 0 || point >= int(newPointsByOld.mFirst.size()) || newPointsByOld.mFirst[point] < 0)
            continue;
        cluster.GetControlPointIndices()[kept] = newPointsByOld.mFirst[point];
        cluster.GetControlPointWeights()[kept++] = cluster.GetControlPointWeights()[i];
    }
    cluster.SetControlPointIWCount(kept);
    for (int i = 0; i < kept; ++i) {
        for (int copy = cluster.GetControlPointIndices()[i]; (copy = newPointsByOld.mNext[copy]) >= 0;)
            cluster.AddControlPointIndex(copy, cluster.GetControlPointWeights()[i]);
    }
}

}  // namespace

std::vector<KZemLayerElementArray*> KZemElementView::GetComponentArrays() const
{
    if (!mElement) return {};
    if (mElement->GetReferenceMode() == KElement::eDirect) return mValues;
    return {mIndices};
}

std::vector<KZemElementView> KZemViewSlots(const KZemLayer& layer)
{
    std::vector<KZemElementView> views = {
        View(layer.GetNormals(), KElement::eNormal),
        View(layer.GetBinormals(), KElement::eBinormal),
        View(layer.GetTangents(), KElement::eTangent),
        View(layer.GetMaterials(), KElement::eMaterial),
        View(layer.GetPolygonGroups(), KElement::ePolygonGroup),
        View(layer.GetVertexColors(), KElement::eVertexColor),
        View(layer.GetSmoothing(), KElement::eSmoothing),
        View(layer.GetVertexCrease(), KElement::eVertexCrease),
        View(layer.GetEdgeCrease(), KElement::eEdgeCrease),
        ViewUserData(layer.GetUserData()),
        View(layer.GetVisibility(), KElement::eVisibility),
    };
    for (int type = KElement::eDiffuseTextures; type < KElement::eTypeCount; ++type) {
        const auto channel = KElement::ELayerElementType(type);
        views.push_back(View(layer.GetTextures(channel), channel));
        views.push_back(View(layer.GetUVs(channel), KElement::eUV));
    }
    return views;
}

std::vector<KZemElementView> KZemViewElements(const KZemLayerContainer& container)
{
    std::unordered_set<const KElement*> seen;
    std::vector<KZemElementView> views;
    AppendViews(container, seen, views);
    return views;
}

void KZemAssignItems(KZemLayerElementArray& array, const void* items, int count)
{
    if (KZemIsLocked(array)) return;
    array.SetCount(count);
    if (array.GetStatus() != LockAccessStatus::eSuccess) throw std::bad_alloc();
    void* target = count > 0 ? array.GetLocked(KArray::eReadWriteLock) : nullptr;
    if (!target) return;
    std::memcpy(target, items, count * array.GetStride());
    array.Release(&target);
}

void KZemRemapElement(const KZemElementView& view, const KZemRemapTable& table)
{
    const bool isSoftness =
        view.mType == KElement::eSmoothing && view.mElement->GetMappingMode() == KElement::eByEdge;
    const void* fresh = isSoftness ? static_cast<const void*>(&kSoft) : kZero;
    if (view.mElement->GetReferenceMode() == KElement::eDirect) {
        // Vertex colors are multiplied with the material, so missing ones become white, which has no effect.
        // But colors that are mapped by control point can also be masks, so missing ones become zero.
        const KZemColor white;
        const bool isWhite = view.mType == KElement::eVertexColor &&
                             view.mElement->GetMappingMode() != KElement::eByControlPoint;
        const void* missing = isWhite ? static_cast<const void*>(&white) : kZero;
        for (KArray* values : view.mValues) RemapArray(*values, table, fresh, missing);
        return;
    }
    const bool hasFresh = std::any_of(table.mOld.begin(), table.mOld.end(), [](int old) { return old < 0; });
    const int freshIndex = hasFresh ? AddFreshValue(view, fresh) : kNoIndex;
    RemapArray(*view.mIndices, table, &freshIndex, &kNoIndex);
}

void KZemRemapLayers(KZemGeometry& geometry, const KZemLayerRemap& remap)
{
    std::unordered_set<const KElement*> seen;
    std::vector<KZemElementView> views;
    AppendViews(geometry, seen, views);
    for (int i = 0; i < geometry.GetShapeCount(); ++i) AppendViews(*geometry.GetShape(i), seen, views);

    for (const KZemElementView& view : views) {
        // Skip UVs without values. If they were filled with zeros, writers could use them instead of other
        // UVs.
        const bool isDirect = view.mElement->GetReferenceMode() == KElement::eDirect;
        if (view.mType == KElement::eUV && isDirect && view.mValues[0]->GetCount() == 0) continue;
        const std::optional<KZemRemapTable>* table = FindTable(remap, view.mElement->GetMappingMode());
        if (table && *table) KZemRemapElement(view, **table);
    }
}

void KZemRemapControlPoints(KZemGeometry& geometry, const KZemRemapTable& table)
{
    for (int i = 0; i < geometry.GetShapeCount(); ++i)
        RemapPoints(*geometry.GetShape(i), geometry, table.mOld);
    RemapPoints(geometry, geometry, table.mOld);
}

void KZemRemapSkins(KZemGeometry& geometry, const KZemRemapTable& table)
{
    KZemRemapSkins(geometry, table, geometry.GetControlPointsCount());
}

void KZemRemapSkins(KZemGeometry& geometry, const KZemRemapTable& table, int oldCount)
{
    if (geometry.GetDeformerCount(KZemDeformer::eSkin) == 0) return;
    const KNewPointsByOld newPointsByOld(table.mOld, oldCount);
    std::unordered_set<const KZemCluster*> seen;
    for (int i = 0, count = geometry.GetDeformerCount(); i < count; ++i) {
        KZemSkin* skin = KZemCheckedCast<KZemSkin>(geometry.GetDeformer(i));
        for (int k = 0, clusterCount = skin ? skin->GetClusterCount() : 0; k < clusterCount; ++k) {
            KZemCluster* cluster = skin->GetCluster(k);
            if (cluster && seen.insert(cluster).second) RemapCluster(*cluster, newPointsByOld);
        }
    }
}

}  // namespace zemsdk_vq_infra
