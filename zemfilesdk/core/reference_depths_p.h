#pragma once

#include <unordered_map>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Calculates how deeply reference clones are nested, since the original of a clone can be a clone itself.
/// Writers sort objects by this depth, so that a file contains each original before its clones.
class ZEMSDK_API KZemReferenceDepths {
public:
    /// Returns 0 if `object` isn't a reference clone. Otherwise, returns the depth of its original plus 1.
    /// Remembers the results, so that later calls are fast.
    int Get(const KZemObject* object);

private:
    std::unordered_map<const KZemObject*, int> mDepths;
    std::vector<const KZemObject*> mChain;
};

}  // namespace zemsdk_vq_infra
