#pragma once

#include <unordered_map>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Counts the originals of reference clones, since an original can be a clone itself. Writers sort objects by
/// this number, so that a file contains each original before its clones.
class ZEMSDK_API KZemReferenceDepths {
public:
    /// Returns the number of originals that lead from `object` to one that isn't a clone, or 0 if `object`
    /// isn't a clone. Remembers the results for all objects on the way.
    int Get(const KZemObject* object);

private:
    std::unordered_map<const KZemObject*, int> mDepths;
    std::vector<const KZemObject*> mChain;
};

}  // namespace zemsdk_vq_infra
