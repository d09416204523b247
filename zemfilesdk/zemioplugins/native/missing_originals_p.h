#pragma once

// What stands for missing originals while their clones are written.

#include <string>
#include <unordered_map>

#include "zemfilesdk/core/missing_originals_p.h"

namespace zemsdk_vq_infra {

class KZemObject;

namespace native {

/// Objects that stand for missing originals during a write. They are as new, so that a clone is held against
/// the defaults of its class, and only what its file said of it is written again.
class KMissingOriginals {
public:
    /// The same object for clones of one original and class; null when none can be made.
    const KZemObject* Add(const KZemObject& clone, const KZemOriginalLocation& location);
    KZemObject* Find(const KZemObject& clone) const
    {
        const auto found = mByClone.find(&clone);
        return found != mByClone.end() ? found->second : nullptr;
    }
    void Clear();

private:
    std::unordered_map<const KZemObject*, KZemObject*> mByClone;
    std::unordered_map<std::string, KZemObject*> mByLocation;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
