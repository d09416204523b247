#pragma once

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/geometry/layer_element_template.h"

namespace element_helpers {

using namespace zemsdk_vq_infra;

/// A stream in memory. Stores up to `room` bytes, and returns at most `most` bytes for each read.
struct ByteStream : KZemStream {
    int Write(const void* data, int size) override
    {
        const size_t taken = std::min(static_cast<size_t>(size), room - bytes.size());
        bytes.append(static_cast<const char*>(data), taken);
        return static_cast<int>(taken);
    }

    int Read(void* data, int size) const override
    {
        const size_t given =
            bytes.copy(static_cast<char*>(data), std::min(static_cast<size_t>(size), most), position);
        position += given;
        return static_cast<int>(given);
    }

    std::string bytes;
    size_t room = std::string::npos;
    size_t most = std::string::npos;
    mutable size_t position = 0;
};

struct DestroyElement {
    void operator()(KZemLayerElement* element) const { element->Destroy(); }
};

/// Destroys the element at the end of the scope. Use this for elements without an owner.
template <class Kind>
std::unique_ptr<Kind, DestroyElement> Hold(Kind* element)
{
    return std::unique_ptr<Kind, DestroyElement>(element);
}

template <class T>
std::vector<T> ItemsOf(const KZemLayerElementArrayTemplate<T>& array)
{
    std::vector<T> items;
    for (int i = 0, count = array.GetCount(); i < count; ++i) {
        items.push_back(array.GetAt(i));
    }
    return items;
}

/// Replaces all items, and locks the array only once for this.
template <class T>
void Fill(KZemLayerElementArrayTemplate<T>& array, const std::vector<T>& items)
{
    KZemLayerElementArrayTemplate<T> source;
    for (const T& item : items) {
        source.Add(item);
    }
    array = source;
}

}  // namespace element_helpers
