#include "zemfilesdk/attributes/vertex_cache_deformer.h"

#include "zemfilesdk/attributes/cache.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemVertexCacheDeformer);

KZemVertexCacheDeformer::KZemVertexCacheDeformer(KZemSdkManager& manager, const char* name)
    : KZemDeformer(manager, name)
{
}

KZemVertexCacheDeformer::~KZemVertexCacheDeformer() = default;

bool KZemVertexCacheDeformer::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemVertexCacheDeformer::ChannelName>, ChannelPropertyName, DTString},
        {KZemMember<&KZemVertexCacheDeformer::Active>, ActivePropertyName, DTBool, true},
    };
    KZemDeformer::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemVertexCacheDeformer::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemVertexCacheDeformer>::Clone(*this, container, type);
}

KZemVertexCacheDeformer& KZemVertexCacheDeformer::operator=(const KZemVertexCacheDeformer& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    const KZemMembershipHold hold;
    SetActive(other.IsActive());
    ChannelName.Set(other.GetCacheChannel());
    SetCache(other.GetCache());
    KZemDeformer::operator=(other);
    return *this;
}

KZemDeformer::EDeformerType KZemVertexCacheDeformer::GetDeformerType() const
{
    return eVertexCache;
}

KString KZemVertexCacheDeformer::GetTypeName() const
{
    return "VertexCacheDeformer";
}

KStringList KZemVertexCacheDeformer::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Deformer");
    return flags;
}

void KZemVertexCacheDeformer::SetCache(KZemCache* cache)
{
    if (!cache) return;
    DisconnectAllSrcObject(KZemCache::ClassId);
    ConnectSrcObject(cache);
}

KZemCache* KZemVertexCacheDeformer::GetCache() const
{
    return KZemCheckedCast<KZemCache>(GetSrcObject(KZemCache::ClassId));
}

}  // namespace zemsdk_vq_infra
