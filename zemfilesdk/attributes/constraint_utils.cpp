#include "zemfilesdk/attributes/constraint_utils.h"

#include "zemfilesdk/attributes/constraint_single_chain_ik.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

bool KZemConstraintUtils::IsNodeSingleChainIKEffector(const KZemNode* node)
{
    for (int i = 0, count = node ? node->GetDstPropertyCount() : 0; i < count; ++i) {
        const auto* chain =
            KZemCheckedCast<KZemConstraintSingleChainIK>(node->GetDstProperty(i).GetZemObject());
        if (chain && chain->GetEffectorObject() == node) return true;
    }
    return false;
}

}  // namespace zemsdk_vq_infra
