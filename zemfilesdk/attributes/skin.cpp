#include "zemfilesdk/attributes/skin.h"

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSkin);

/// Moves the skin from its current owner to another one. Calls `ConnectSrcObject` of the owner instead of
/// `ConnectDstObject` of the skin, because only the former moves the skin to the document of the owner.
static bool ChangeOwner(KZemSkin& skin, KZemObject* current, KZemObject* owner)
{
    if (owner == current) return true;
    if (current && !skin.DisconnectDstObject(current)) return false;
    return !owner || owner->ConnectSrcObject(&skin);
}

KZemSkin::KZemSkin(KZemSdkManager& manager, const char* name) : KZemDeformer(manager, name) {}

KZemSkin::~KZemSkin() = default;

KZemObject* KZemSkin::Clone(KZemObject* container, ECloneType type) const
{
    KZemSkin* clone = type == eNoClone ? Create(GetZemSdkManager(), GetName())
                                       : KZemObjectBinding<KZemSkin>::Clone(*this, nullptr, type);
    if (!clone) return nullptr;
    clone->mDeformAccuracy = mDeformAccuracy;
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

KZemSkin& KZemSkin::operator=(const KZemSkin& other)
{
    if (this == &other) return *this;
    mDeformAccuracy = other.mDeformAccuracy;
    for (int i = 0, count = other.GetClusterCount(); i < count; ++i) {
        const KZemCluster* cluster = other.GetCluster(i);
        KZemCluster* copy = cluster ? KZemCluster::Create(GetZemSdkManager(), "") : nullptr;
        if (!copy) continue;
        *copy = *cluster;
        if (!AddCluster(copy)) copy->Destroy();
    }
    return *this;
}

KZemDeformer::EDeformerType KZemSkin::GetDeformerType() const
{
    return eSkin;
}

KString KZemSkin::GetTypeName() const
{
    return "Skin";
}

KStringList KZemSkin::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Deformer");
    return flags;
}

bool KZemSkin::AddCluster(KZemCluster* cluster)
{
    return ConnectSrcObject(cluster);
}

KZemCluster* KZemSkin::RemoveCluster(KZemCluster* cluster)
{
    return DisconnectSrcObject(cluster) ? cluster : nullptr;
}

int KZemSkin::GetClusterCount() const
{
    return GetSrcObjectCount(KZemCluster::ClassId);
}

KZemCluster* KZemSkin::GetCluster(int index)
{
    return KZemCheckedCast<KZemCluster>(GetSrcObject(KZemCluster::ClassId, index));
}

const KZemCluster* KZemSkin::GetCluster(int index) const
{
    return KZemCheckedCast<KZemCluster>(GetSrcObject(KZemCluster::ClassId, index));
}

bool KZemSkin::SetGeometry(KZemGeometry* geometry)
{
    return ChangeOwner(*this, GetGeometry(), geometry);
}

KZemGeometry* KZemSkin::GetGeometry() const
{
    return KZemCheckedCast<KZemGeometry>(GetDstObject(KZemGeometry::ClassId));
}

bool KZemSkin::SetNode(KZemNode* node)
{
    return ChangeOwner(*this, GetNode(), node);
}

KZemNode* KZemSkin::GetNode() const
{
    return KZemCheckedCast<KZemNode>(GetDstObject(KZemNode::ClassId));
}

}  // namespace zemsdk_vq_infra
