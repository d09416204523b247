#include "zemfilesdk/attributes/deformer.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemDeformer);

static const char* const kErrorTexts[KZemDeformer::eErrorCount] = {"Error"};

KZemDeformer::KZemDeformer(KZemSdkManager& manager, const char* name)
    : KZemTakeNodeContainer(manager, name, &mError), mError(kErrorTexts, eErrorCount)
{
}

KZemDeformer::~KZemDeformer() = default;

KZemDeformer& KZemDeformer::operator=(const KZemDeformer& other)
{
    if (this != &other) {
        KZemTakeNodeContainer::operator=(other);
        mError = other.mError;
        mMultiLayer = other.mMultiLayer;
    }
    return *this;
}

KZemDeformer::EDeformerType KZemDeformer::GetDeformerType() const
{
    return eUnidentified;
}

KString KZemDeformer::GetTypeName() const
{
    return "";
}

KStringList KZemDeformer::GetTypeFlags() const
{
    return {};
}

}  // namespace zemsdk_vq_infra
