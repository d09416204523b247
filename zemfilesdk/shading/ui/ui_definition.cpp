#include "zemfilesdk/shading/ui/ui_definition.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemUIDefinition);
KZEM_BIND_OBJECT(KZemUIWidgetDefinition);

namespace {

/// Creates a clone with the same `GetRuntimeClassId` as the original, because this id is the kind of widget.
template <class T>
KZemObject* CloneOfSameKind(const T& original, KZemObject* container, KZemObject::ECloneType type)
{
    KZemSdkManager* manager = original.GetZemSdkManager();
    if (!manager || (type != KZemObject::eReferenceClone && type != KZemObject::eDeepClone)) return nullptr;
    const KZemObject* model = type == KZemObject::eReferenceClone ? &original : nullptr;
    T* clone = KZemObjectBinding<T>::Keep(
        model ? manager->CreateClassFrom(original.GetRuntimeClassId(), original.GetName(), model)
              : manager->CreateClass(original.GetRuntimeClassId(), original.GetName()));
    if (clone && !model) clone->KZemUIObject::operator=(original);
    if (clone && container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace

KZemUIDefinition::KZemUIDefinition(KZemSdkManager& manager, const char* name) : KZemUIObject(manager, name) {}

KZemUIDefinition::~KZemUIDefinition() = default;

KZemObject* KZemUIDefinition::Clone(KZemObject* container, ECloneType type) const
{
    return CloneOfSameKind(*this, container, type);
}

KZemUIWidgetDefinition::KZemUIWidgetDefinition(KZemSdkManager& manager, const char* name)
    : KZemUIObject(manager, name)
{
}

KZemUIWidgetDefinition::~KZemUIWidgetDefinition() = default;

KZemObject* KZemUIWidgetDefinition::Clone(KZemObject* container, ECloneType type) const
{
    return CloneOfSameKind(*this, container, type);
}

}  // namespace zemsdk_vq_infra
