#include "zemfilesdk/attributes/generic_node.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemGenericNode);

static const char* const kErrorTexts[KZemGenericNode::eErrorCount] = {"Error"};

KZemGenericNode::KZemGenericNode(KZemSdkManager& manager, const char* name)
    : KZemTakeNodeContainer(manager, name, &mError), mError(kErrorTexts, eErrorCount)
{
}

KZemGenericNode::~KZemGenericNode() = default;

KZemObject* KZemGenericNode::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemGenericNode>::Clone(*this, container, type);
}

KZemGenericNode& KZemGenericNode::operator=(const KZemGenericNode& other)
{
    if (this != &other) {
        KZemTakeNodeContainer::operator=(other);
        mError = other.mError;
    }
    return *this;
}

KString KZemGenericNode::GetTypeName() const
{
    return "GenericNode";
}

KStringList KZemGenericNode::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("GenericNode");
    return flags;
}

}  // namespace zemsdk_vq_infra
