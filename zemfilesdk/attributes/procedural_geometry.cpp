#include "zemfilesdk/attributes/procedural_geometry.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemProceduralGeometry);

KZemProceduralGeometry::KZemProceduralGeometry(KZemSdkManager& manager, const char* name)
    : KZemGeometry(manager, name)
{
}

KZemProceduralGeometry::~KZemProceduralGeometry() = default;

KZemObject* KZemProceduralGeometry::Clone(KZemObject* container, ECloneType type) const
{
    KZemProceduralGeometry* clone = KZemObjectBinding<KZemProceduralGeometry>::Clone(*this, nullptr, type);
    if (!clone) return nullptr;
    if (type == eReferenceClone) *clone = *this;
    // `operator=` of geometries doesn't copy the takes.
    if (type == eDeepClone) clone->KZemTakeNodeContainer::operator=(*this);
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace zemsdk_vq_infra
