#include "zemfilesdk/attributes/shape.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemShape);

KZemShape::KZemShape(KZemSdkManager& manager, const char* name) : KZemGeometryBase(manager, name) {}

KZemShape::~KZemShape() = default;

KZemShape& KZemShape::operator=(const KZemShape& other)
{
    if (this == &other) return *this;
    CopyPropertiesFrom(other);
    KZemGeometryBase::operator=(other);
    return *this;
}

KZemObject* KZemShape::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemShape>::Clone(*this, container, type);
}

KZemNodeAttribute::EAttributeType KZemShape::GetAttributeType() const
{
    return eShape;
}

}  // namespace zemsdk_vq_infra
