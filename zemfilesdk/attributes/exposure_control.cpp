#include "zemfilesdk/attributes/exposure_control.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemExposureControl);

KZemExposureControl::KZemExposureControl(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name)
{
}

KZemExposureControl::~KZemExposureControl() = default;

KZemObject* KZemExposureControl::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemExposureControl>::Clone(*this, container, type);
}

}  // namespace zemsdk_vq_infra
