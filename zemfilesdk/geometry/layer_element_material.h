#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_template.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// The materials of a geometry, usually mapped by polygon.
///
/// The direct array is synchronized with the materials of a node that uses the geometry. While the array is
/// empty, each access first copies the node's materials into it. Each change of the array also changes the
/// node, which then has the materials of the array in the same order, followed by its other materials. If a
/// material of the node is replaced later, it is also replaced in the array. If a material is destroyed, its
/// item becomes null.
///
/// If you copy such an array to the element of another node, the materials of that node stay unchanged.
/// Instead, they replace the copied items. But if that node has no materials, it gets the copied ones when
/// the scene is saved.
class ZEMSDK_API KZemLayerElementMaterial : public KZemLayerElementTemplate<KZemSurfaceMaterial*> {
public:
    /// The direct array, which is synchronized with the materials of a node.
    class ZEMSDK_API LayerElementArrayProxy : public KZemLayerElementArrayTemplate<KZemSurfaceMaterial*> {
    public:
        explicit LayerElementArrayProxy(const KZemLayerElement& element);
        using KZemLayerElementArrayTemplate::operator=;

    private:
        friend class KZemLayerElementMaterial;
        void SetInstance(int instance);
    };

    static KZemLayerElementMaterial* Create(KZemLayerContainer* owner, const char* name);

    /// Changes the owner. If several nodes use the owner, `instance` is the index of the node with which the
    /// direct array is synchronized. Doesn't access the node yet.
    virtual void SetOwner(KZemLayerContainer* owner, int instance);
    virtual void SetInstance(int instance);

protected:
    KZemLayerElementMaterial() = default;
    ~KZemLayerElementMaterial() override = default;

    using KZemLayerElement::SetOwner;
    void AllocateArrays() override;

private:
    friend class KZemGeometryConverter;

    /// Whether the reference mode was `eDirect` until `KZemGeometryConverter::ConvertMaterialReferenceMode`
    /// added indices. `RevertMaterialReferenceModeConversion` removes these indices again.
    bool mWasDirect = false;
};

/// Stores the items of the direct array of a `KZemLayerElementMaterial`, and synchronizes them with the
/// materials of a node.
class ZEMSDK_API LayerElementArrayProxyImp : public LayerElementArrayImp {
public:
    /// `element` is the layer element that has the array. The array is synchronized with a node of the
    /// element's owner, which can change later.
    explicit LayerElementArrayProxyImp(const KZemLayerElement& element);

    void SetInstance(int instance);

    void OnUnlock() override;
    void OnLock() override;

private:
    KZemObject* GetNode() const;
    /// Returns a number that changes whenever the connections of the node change.
    uint64_t GetVersion() const;

    const KZemLayerElement& mElement;
    int mInstance = 0;
    bool mIsConnecting = false;
};

}  // namespace zemsdk_vq_infra
