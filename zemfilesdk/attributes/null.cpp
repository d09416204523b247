#include "zemfilesdk/attributes/null.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemNull);

KZemNull::KZemNull(KZemSdkManager& manager, const char* name) : KZemNodeAttribute(manager, name) {}

KZemNull::~KZemNull() = default;

void KZemNull::Construct(const KZemObject* from)
{
    KZemNodeAttribute::Construct(from);
    if (!from) Reset();
}

bool KZemNull::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemNull::Size>, sSize, DTDouble, sDefaultSize},
        {KZemMember<&KZemNull::Look>, sLook, DTEnum, sDefaultLook, {}, {}, {"None", "Cross"}},
    };
    KZemNodeAttribute::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

void KZemNull::Reset()
{
    const KZemNotificationBatch changes;
    Size.Set(sDefaultSize);
    mSizeIsSet = false;
    Look.Set(sDefaultLook);
}

KZemObject* KZemNull::Clone(KZemObject* container, ECloneType type) const
{
    KZemNull* clone = KZemObjectBinding<KZemNull>::Clone(*this, container, type);
    if (clone) clone->mSizeIsSet = mSizeIsSet;
    return clone;
}

KZemNull& KZemNull::operator=(const KZemNull& other)
{
    const KZemNotificationBatch changes;
    Look.Set(other.Look.Get());
    Size.Set(other.Size.Get());
    mSizeIsSet = other.mSizeIsSet;
    return *this;
}

KZemNodeAttribute::EAttributeType KZemNull::GetAttributeType() const
{
    return eNull;
}

KString KZemNull::GetTypeName() const
{
    return "Null";
}

KStringList KZemNull::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Null");
    return flags;
}

}  // namespace zemsdk_vq_infra
