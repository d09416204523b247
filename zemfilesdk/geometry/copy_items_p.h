#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "zemfilesdk/base/array.h"

namespace zemsdk_vq_infra {

/// Replaces the items of `target` with those of `source`. Copies the bytes of the items, so `T` must not own
/// memory.
template <class T>
void CopyItems(KArrayTemplate<T>& target, const KArrayTemplate<T>& source)
{
    if (&target == &source) return;
    target.Clear();
    if (source.GetCount() == 0) return;
    target.Resize(source.GetCount());
    std::memcpy(static_cast<void*>(target.GetArray()), source.GetArray(), sizeof(T) * source.GetCount());
}

template <class T>
void CopyItems(KArrayTemplate<T>& target, const std::vector<T>& source)
{
    target.Clear();
    if (source.empty()) return;
    target.Resize(int(source.size()));
    std::copy(source.begin(), source.end(), target.GetArray());
}

}  // namespace zemsdk_vq_infra
