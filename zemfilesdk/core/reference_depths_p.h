#pragma once

#include <unordered_map>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// The lengths of reference chains; each link is followed once. Files list every original before its clones.
class ZEMSDK_API KZemReferenceDepths {
public:
    int Get(const KZemObject* object);

private:
    std::unordered_map<const KZemObject*, int> mDepths;
    std::vector<const KZemObject*> mChain;
};

}  // namespace zemsdk_vq_infra
