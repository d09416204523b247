#include "zemfilesdk/shading/ui/ui_object.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_BASE(KZemUIObject);

KZemUIObject::KZemUIObject(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemUIObject::~KZemUIObject() = default;

KZemUIObject& KZemUIObject::operator=(const KZemUIObject& other)
{
    if (this != &other) {
        KZemObject::operator=(other);
        CopyPropertiesFrom(other);
    }
    return *this;
}

KString KZemUIObject::GetAttribute(const char* name) const
{
    return KZemGet<KString>(FindProperty(name));
}

void KZemUIObject::SetAttribute(const char* name, const char* value)
{
    KZemTypedProperty<KString>(KZemProperty::Create(this, name, DTString)).Set(value);
}

}  // namespace zemsdk_vq_infra
