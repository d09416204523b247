#include "zemfilesdk/attributes/optical_reference.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemOpticalReference);

KZemOpticalReference::KZemOpticalReference(KZemSdkManager& manager, const char* name)
    : KZemNodeAttribute(manager, name)
{
}

KZemOpticalReference::~KZemOpticalReference() = default;

KZemObject* KZemOpticalReference::Clone(KZemObject* container, ECloneType type) const
{
    KZemOpticalReference* clone = nullptr;
    if (type == eReferenceClone) {
        clone = CreateForClone(GetZemSdkManager(), GetName(), this);
    } else if (type == eDeepClone) {
        clone = Create(GetZemSdkManager(), "");
    }
    if (clone && container) container->ConnectSrcObject(clone);
    return clone;
}

KZemOpticalReference& KZemOpticalReference::operator=(const KZemOpticalReference&)
{
    return *this;
}

KZemNodeAttribute::EAttributeType KZemOpticalReference::GetAttributeType() const
{
    return eOpticalReference;
}

KString KZemOpticalReference::GetTypeName() const
{
    return "Optical";
}

KStringList KZemOpticalReference::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Marker");
    return flags;
}

}  // namespace zemsdk_vq_infra
