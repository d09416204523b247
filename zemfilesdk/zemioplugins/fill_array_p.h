#pragma once

#include <new>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/geometry/layer_element_array.h"

namespace zemsdk_vq_infra {

/// These two give an array exactly `count` items, item i being `get(i)`, in one go. Without memory they throw
/// `std::bad_alloc`.

template <class T, class Get>
void KZemFill(KZemLayerElementArrayTemplate<T>& array, size_t count, Get get)
{
    array.SetCount(int(count));
    if (count == 0) return;
    T* items =
        array.GetCount() == int(count) ? array.GetLocked(KZemLayerElementArray::eReadWriteLock) : nullptr;
    if (!items) throw std::bad_alloc();
    for (size_t i = 0; i < count; ++i) items[i] = get(i);
    array.Release(&items);
}

template <class T, class Get>
void KZemFill(KArrayTemplate<T>& array, size_t count, Get get)
{
    array.Resize(int(count));
    if (array.GetCount() != int(count)) throw std::bad_alloc();
    T* items = array.GetArray();
    for (size_t i = 0; i < count; ++i) items[i] = get(i);
}

}  // namespace zemsdk_vq_infra
