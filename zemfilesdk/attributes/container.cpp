#include "zemfilesdk/attributes/container.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemContainer);

KZemContainer::KZemContainer(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mTemplate(KZemContainerTemplate::Create(&manager, name))
{
}

KZemContainer::~KZemContainer() = default;

void KZemContainer::Destruct(bool recursive, bool dependents)
{
    if (KZemContainerTemplate* own = mTemplate.Get()) own->Destroy();
    KZemObject::Destruct(recursive, dependents);
}

bool KZemContainer::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemContainer::TemplateName>, "templateName", DTString, ""},
        {KZemMember<&KZemContainer::TemplatePath>, "templatePath", DTString, ""},
        {KZemMember<&KZemContainer::TemplateVersion>, "templateVersion", DTString, ""},
        {KZemMember<&KZemContainer::ViewName>, "viewName", DTString, ""},
    };
    table.Construct(*this, forceSet);
    KZemObject::ConstructProperties(forceSet);
    return true;
}

KString KZemContainer::GetTypeName() const
{
    return "Container";
}

KZemProperty KZemContainer::CreateProperty(KString name, const KZemDataType& type, KString label)
{
    return KZemProperty::Create(this, name.Buffer(), type, label.Buffer());
}

}  // namespace zemsdk_vq_infra
