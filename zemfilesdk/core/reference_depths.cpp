#include "zemfilesdk/core/reference_depths_p.h"

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

int KZemReferenceDepths::Get(const KZemObject* object)
{
    int depth = 0;
    for (; object->GetReferenceTo(); object = object->GetReferenceTo()) {
        if (const auto known = mDepths.find(object); known != mDepths.end()) {
            depth = known->second;
            break;
        }
        mChain.push_back(object);
    }
    for (; !mChain.empty(); mChain.pop_back()) mDepths.emplace(mChain.back(), ++depth);
    return depth;
}

}  // namespace zemsdk_vq_infra
