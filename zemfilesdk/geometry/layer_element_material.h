#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_template.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Which material each polygon has.
///
/// The direct array follows a node that uses the geometry. While it is empty, every access fills it with that
/// node's materials first. After every change, the node's materials are those of the array, in its order,
/// followed by the rest. From then on they are the node's: a material that is exchanged on the node is
/// exchanged in the array. One that is destroyed becomes null.
///
/// A copy of the array leaves the materials of its node as they are, and follows them. A node without any
/// gets those of the copy when the scene is saved.
class ZEMSDK_API KZemLayerElementMaterial : public KZemLayerElementTemplate<KZemSurfaceMaterial*> {
public:
    /// The direct array.
    class ZEMSDK_API LayerElementArrayProxy : public KZemLayerElementArrayTemplate<KZemSurfaceMaterial*> {
    public:
        explicit LayerElementArrayProxy(const KZemLayerElement& element);
        using KZemLayerElementArrayTemplate::operator=;

    private:
        friend class KZemLayerElementMaterial;
        void SetInstance(int instance);
    };

    static KZemLayerElementMaterial* Create(KZemLayerContainer* owner, const char* name);

    /// `instance` says which of the owner's nodes the direct array follows. Nothing is read or connected yet.
    virtual void SetOwner(KZemLayerContainer* owner, int instance);
    virtual void SetInstance(int instance);

protected:
    KZemLayerElementMaterial() = default;
    ~KZemLayerElementMaterial() override = default;

    using KZemLayerElement::SetOwner;
    void AllocateArrays() override;

private:
    friend class KZemGeometryConverter;

    /// From the converter's `ConvertMaterialReferenceMode` until that is undone.
    bool mWasDirect = false;
};

/// The items of a materials element's direct array, whose hooks keep them in step with a node.
class ZEMSDK_API LayerElementArrayProxyImp : public LayerElementArrayImp {
public:
    /// The container is the element's owner, whichever that is at the time.
    explicit LayerElementArrayProxyImp(const KZemLayerElement& element);

    void SetInstance(int instance);

    void OnUnlock() override;
    void OnLock() override;

private:
    KZemObject* GetNode() const;
    /// Returns a number that is different after each change of the node's connections.
    uint64_t GetVersion() const;

    const KZemLayerElement& mElement;
    int mInstance = 0;
    bool mIsConnecting = false;
};

}  // namespace zemsdk_vq_infra
