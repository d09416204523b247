#include "zemfilesdk/geometry/layer_element_material.h"

#include <unordered_set>
#include <vector>

#include "zemfilesdk/geometry/layer_container.h"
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

bool LayerElementArrayProxyImp::HasOwnItems()
{
    if (mLender != kNoLender) {
        // What came from one node is the element's own at the next.
        const KZemObject* node = GetNode();
        if (node && node->GetUniqueID() != mLender) mLender = kNoLender;
    }
    return mLender == kNoLender;
}

void LayerElementArrayProxyImp::OnLock()
{
    KZemObject* node = GetCount() == 0 ? GetNode() : nullptr;
    if (!node) return;
    for (KZemObject* object : GetMaterialsOf(*node)) {
        const KZemSurfaceMaterial* material = KZemCheckedCast<KZemSurfaceMaterial>(object);
        if (InsertAt(GetCount(), &material) < 0) {
            // Half of the list would pass for the whole.
            Empty();
            return;
        }
    }
    mLender = node->GetUniqueID();
}

void LayerElementArrayProxyImp::OnUnlock()
{
    mLender = kNoLender;
    // Those who hear of the connections may change the array in turn.
    KZemObject* node = GetCount() > 0 && !mIsConnecting ? GetNode() : nullptr;
    if (!node) return;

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

    // Connections that are in their place already stay.
    const auto [firstToGo, firstToCome] =
        std::mismatch(current.begin(), current.end(), wanted.begin(), wanted.end());
    KZemProperty root = node->GetRootProperty();
    mIsConnecting = true;
    std::for_each(firstToGo, current.end(),
                  [&](KZemObject* material) { root.DisconnectSrcObject(material); });
    std::for_each(firstToCome, wanted.end(), [&](KZemObject* material) { root.ConnectSrcObject(material); });
    mIsConnecting = false;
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
    return SetUp(new (std::nothrow) KZemLayerElementMaterial, owner, name, DTLayerElementMaterial);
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
