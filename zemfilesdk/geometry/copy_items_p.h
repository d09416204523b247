#pragma once

#include <cstring>

#include "zemfilesdk/base/array.h"

namespace zemsdk_vq_infra {

/// Assigns an array of plain items in one block.
template <class T>
void CopyItems(KArrayTemplate<T>& target, const KArrayTemplate<T>& source)
{
    if (&target == &source) return;
    target.Clear();
    if (source.GetCount() == 0) return;
    target.Resize(source.GetCount());
    std::memcpy(static_cast<void*>(target.GetArray()), source.GetArray(), sizeof(T) * source.GetCount());
}

}  // namespace zemsdk_vq_infra
