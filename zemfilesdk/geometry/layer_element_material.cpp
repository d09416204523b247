#include "zemfilesdk/geometry/layer_element_material.h"

#include <algorithm>
#include <new>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/node_changes_p.h"
#include "zemfilesdk/geometry/layer_container.h"
#include "zemfilesdk/geometry/layer_element_loan_p.h"
#include "zemfilesdk/property/data_type.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_material.h"

namespace zemsdk_vq_infra {

namespace {

std::vector<KZemObject*> GetMaterialsOf(KZemObject& node)
{
    const KZemProperty& root = node.GetRootProperty();
    std::vector<KZemObject*> materials;
    for (int i = 0, count = root.GetSrcObjectCount(KZemSurfaceMaterial::ClassId); i < count; ++i) {
        materials.push_back(root.GetSrcObject(KZemSurfaceMaterial::ClassId, i));
    }
    return materials;
}

/// Returns the node's materials as items of an array. A connected object can have the runtime class of a
/// material, but another C++ class. Its item is null, so that the other materials keep their indices.
std::vector<void*> GetItemsOf(KZemObject& node)
{
    std::vector<void*> items;
    for (KZemObject* object : GetMaterialsOf(node))
        items.push_back(KZemCheckedCast<KZemSurfaceMaterial>(object));
    return items;
}

}  // namespace

LayerElementArrayProxyImp::LayerElementArrayProxyImp(const KZemLayerElement& element)
    : LayerElementArrayImp(sizeof(KZemSurfaceMaterial*)), mElement(element)
{
}

KZemObject* LayerElementArrayProxyImp::GetNode() const
{
    const KZemLayerContainer* container = mElement.GetOwner();
    return container ? container->GetRootProperty().GetDstObject(KZemNode::ClassId, mInstance) : nullptr;
}

uint64_t LayerElementArrayProxyImp::GetVersion() const
{
    const KZemLayerContainer* container = mElement.GetOwner();
    return container ? KZemGetNodeChanges(*container).GetVersion() : 0;
}

void LayerElementArrayProxyImp::SetInstance(int instance)
{
    mInstance = instance;
    if (mLoan) mLoan->mSeenChanges = 0;
}

void LayerElementArrayProxyImp::OnLock()
{
    const uint64_t changes = GetVersion();
    if (GetCount() > 0 && (!mLoan || mLoan->mSeenChanges == changes || mIsHeld || mIsConnecting)) return;
    try {
        KZemObject* node = GetNode();
        if (!node) return;
        Follow(node->GetUniqueID(), GetItemsOf(*node));
    } catch (const std::bad_alloc&) {
        // Don't keep an incomplete list, which would look like all materials of the node.
        Empty();
        mLoan.reset();
    }
    if (mLoan) mLoan->mSeenChanges = changes;
}

void LayerElementArrayProxyImp::OnUnlock()
{
    if (GetCount() == 0) {
        mLoan.reset();
        return;
    }
    // Connecting the materials below notifies listeners. If one of them changes the array, this function is
    // called again. Don't connect anything in this nested call: continue as if there were no node.
    KZemObject* node = mIsConnecting ? nullptr : GetNode();
    if (IsAsLent() && (!node || mLoan->mIsCopy ||
                       (mLoan->mNode == node->GetUniqueID() && mLoan->mList == GetItemsOf(*node)))) {
        return;
    }
    if (!node) {
        // Lent items, which the array shares with a node, stay lent if some of them are reordered or removed.
        // But if the array also contains other items, none of its items counts as lent anymore.
        const bool isCopy = mLoan && mLoan->mIsCopy;
        if (mLoan) Lend(mLoan->mNode, mLoan->mList);
        if (HasOwnItems()) mLoan.reset();
        if (mLoan) mLoan->mIsCopy = isCopy;
        return;
    }

    const std::vector<KZemObject*> current = GetMaterialsOf(*node);
    std::vector<KZemObject*> wanted;
    std::unordered_set<KZemObject*> listed;
    const auto want = [&](KZemObject* material) {
        if (material && listed.insert(material).second) wanted.push_back(material);
    };
    for (int i = 0; i < GetCount(); ++i) {
        want(*static_cast<KZemSurfaceMaterial**>(GetAt(i)));
    }
    std::for_each(current.begin(), current.end(), want);

    // Keep the connections at the start of the list that are already in the right order.
    const auto [firstToGo, firstToCome] =
        std::mismatch(current.begin(), current.end(), wanted.begin(), wanted.end());
    KZemProperty root = node->GetRootProperty();
    mIsConnecting = true;
    std::for_each(firstToGo, current.end(),
                  [&](KZemObject* material) { root.DisconnectSrcObject(material); });
    std::for_each(firstToCome, wanted.end(), [&](KZemObject* material) { root.ConnectSrcObject(material); });
    mIsConnecting = false;
    Lend(node->GetUniqueID(), GetItemsOf(*node));
    mLoan->mSeenChanges = GetVersion();
}

KZemLayerElementMaterial::LayerElementArrayProxy::LayerElementArrayProxy(const KZemLayerElement& element)
{
    LayerElementArrayImp* implementation = new LayerElementArrayProxyImp(element);
    SetImplementation(implementation);
}

void KZemLayerElementMaterial::LayerElementArrayProxy::SetInstance(int instance)
{
    auto* implementation = static_cast<LayerElementArrayImp*>(GetImplementation());
    static_cast<LayerElementArrayProxyImp*>(implementation)->SetInstance(instance);
}

KZemLayerElementMaterial* KZemLayerElementMaterial::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementMaterial, owner, name, DTLayerElementMaterial));
}

void KZemLayerElementMaterial::AllocateArrays()
{
    mDirectArray = std::make_unique<LayerElementArrayProxy>(*this);
    mIndexArray = std::make_unique<KZemLayerElementArrayTemplate<int>>();
}

void KZemLayerElementMaterial::SetOwner(KZemLayerContainer* owner, int instance)
{
    SetOwner(owner);
    static_cast<LayerElementArrayProxy&>(*mDirectArray).SetInstance(instance);
}

void KZemLayerElementMaterial::SetInstance(int instance)
{
    SetOwner(mOwner, instance);
}

}  // namespace zemsdk_vq_infra
