#include "zemfilesdk/attributes/sub_deformer.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSubDeformer);

static const char* const kErrorTexts[KZemSubDeformer::eErrorCount] = {"Error"};

KZemSubDeformer::KZemSubDeformer(KZemSdkManager& manager, const char* name)
    : KZemTakeNodeContainer(manager, name, &mError), mError(kErrorTexts, eErrorCount)
{
}

KZemSubDeformer::~KZemSubDeformer() = default;

KZemSubDeformer::ESubDeformerType KZemSubDeformer::GetSubDeformerType()
{
    return eUnidentified;
}

KString KZemSubDeformer::GetTypeName() const
{
    return "";
}

KStringList KZemSubDeformer::GetTypeFlags() const
{
    return {};
}

}  // namespace zemsdk_vq_infra
