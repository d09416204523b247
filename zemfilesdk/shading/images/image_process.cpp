#include "zemfilesdk/shading/images/image_process.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_BASE(KZemImageProcess);

KZemImageProcess::KZemImageProcess(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemImageProcess::~KZemImageProcess() = default;

bool KZemImageProcess::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemImageProcess::FrameBufferFilter>, "FrameBufferFilter", DTInteger,
         int(eAllFrameBuffers)},
    };
    KZemObject::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

bool KZemImageProcess::WantsBufferType(EFrameBufferType type) const
{
    return (FrameBufferFilter.Get() & type) != 0;
}

bool KZemImageProcess::ProcessInplaceImageData(KZemImageData* image, EFrameBufferType* type, int first,
                                               int second, int third, int fourth)
{
    return ProcessInplace(image, type, first, second, third, fourth);
}

}  // namespace zemsdk_vq_infra
