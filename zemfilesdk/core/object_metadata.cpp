#include "zemfilesdk/core/object_metadata.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemObjectMetaData);

KZemObjectMetaData::KZemObjectMetaData(KZemSdkManager& manager, const char* name) : KZemObject(manager, name)
{
}

KZemObjectMetaData::~KZemObjectMetaData() = default;

KZemObject* KZemObjectMetaData::Clone(KZemObject* container, ECloneType type) const
{
    KZemObjectMetaData* clone = KZemObjectBinding<KZemObjectMetaData>::Clone(*this, container, type);
    if (clone && type == eReferenceClone) *clone = *this;
    // A deep clone needs copies of the properties. A reference clone reads them from this object.
    if (clone && type == eDeepClone) clone->CopyPropertiesFrom(*this);
    return clone;
}

KZemObjectMetaData& KZemObjectMetaData::operator=(const KZemObjectMetaData& other)
{
    KZemObject::operator=(other);
    return *this;
}

KString KZemObjectMetaData::GetTypeName() const
{
    return "ObjectMetaData";
}

KStringList KZemObjectMetaData::GetTypeFlags() const
{
    return KStringList();
}

}  // namespace zemsdk_vq_infra
