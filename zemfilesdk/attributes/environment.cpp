#include "zemfilesdk/attributes/environment.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemEnvironment);

KZemEnvironment::KZemEnvironment(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemEnvironment::~KZemEnvironment() = default;

KZemObject* KZemEnvironment::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemEnvironment>::Clone(*this, container, type);
}

KZemEnvironment& KZemEnvironment::operator=(const KZemEnvironment& other)
{
    if (this != &other) {
        KZemObject::operator=(other);
        CopyPropertiesFrom(other);
    }
    return *this;
}

bool KZemEnvironment::ProvidesLighting() const
{
    return KZemGet<bool>(FindProperty("ProvidesLighting"));
}

}  // namespace zemsdk_vq_infra
