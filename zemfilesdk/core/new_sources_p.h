#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

/// Returns the new sources of class `T` that `object` has: those at the end of its list of sources whose
/// unique ids are at least `firstId`. The search starts at the end and stops at the first older source, so it
/// is fast even in a large scene.
template <class T>
std::vector<T*> KZemListNewSources(const KZemObject& object, uint64_t firstId)
{
    std::vector<T*> sources;
    for (int i = object.GetSrcObjectCount(T::ClassId) - 1; i >= 0; --i) {
        KZemObject* source = object.GetSrcObject(T::ClassId, i);
        if (!source) continue;
        if (source->GetUniqueID() < firstId) break;
        if (T* typed = KZemCheckedCast<T>(source)) sources.push_back(typed);
    }
    std::reverse(sources.begin(), sources.end());
    return sources;
}

}  // namespace zemsdk_vq_infra
