#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

/// The sources at the end that are as new as `firstId`, so that looking for what has just come costs nothing
/// in a large scene.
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
