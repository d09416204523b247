#pragma once

#include <new>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/geometry/layer_element_array.h"

namespace zemsdk_vq_infra {

// The `KZemFill` functions resize an array to `count` items and set item i to `get(i)`. They throw
// `std::bad_alloc` if the array can't be resized.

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
