#pragma once

// Creates temporary objects that replace missing originals while their clones are written.

#include <string>
#include <unordered_map>

#include "zemfilesdk/core/missing_originals_p.h"

namespace zemsdk_vq_infra {

class KZemObject;

namespace native {

/// Creates placeholders for missing originals while their reference clones are written. A placeholder is a
/// new object with default values.
///
/// Writers treat the placeholder as the original. This way, the record of the clone still refers to the
/// missing original, and contains only the clone's own values.
class KMissingOriginals {
public:
    /// Returns the placeholder for the original of `clone`, and creates it if necessary. `location` describes
    /// where the original was. Clones share a placeholder if they have the same original and the same class.
    /// Returns null if no placeholder can be created.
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
