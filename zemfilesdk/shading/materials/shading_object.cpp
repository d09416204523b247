#include "zemfilesdk/shading/materials/shading_object.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemShadingObject);

KZemShadingObject::KZemShadingObject(KZemSdkManager& manager, const char* name)
    : KZemTakeNodeContainer(manager, name, nullptr)
{
}

KZemShadingObject::~KZemShadingObject() = default;

KZemShadingObject& KZemShadingObject::operator=(const KZemShadingObject& other)
{
    KZemTakeNodeContainer::operator=(other);
    return *this;
}

}  // namespace zemsdk_vq_infra
