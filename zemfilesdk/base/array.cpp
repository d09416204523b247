#include "zemfilesdk/base/array.h"

#include <cstdint>

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

// Made on first use: arrays of other sources may grow before this one is initialised.
static KMemoryAllocator& GetArrayAllocator()
{
    static KMemoryAllocator allocator;
    return allocator;
}

char* KBaseArrayRealloc(char* block, size_t size)
{
    return static_cast<char*>(GetArrayAllocator().Realloc(block, size));
}

void KBaseArrayFree(char* block)
{
    GetArrayAllocator().Free(block);
}

void* KBaseArrayGetAlloc()
{
    return &GetArrayAllocator();
}

template class ZEMSDK_API KArrayTemplate<int>;
template class ZEMSDK_API KArrayTemplate<unsigned int>;
template class ZEMSDK_API KArrayTemplate<float>;
template class ZEMSDK_API KArrayTemplate<double>;
template class ZEMSDK_API KArrayTemplate<uint64_t>;
template class ZEMSDK_API KArrayTemplate<char*>;
template class ZEMSDK_API KArrayTemplate<int*>;
template class ZEMSDK_API KArrayTemplate<unsigned int*>;
template class ZEMSDK_API KArrayTemplate<float*>;
template class ZEMSDK_API KArrayTemplate<double*>;
template class ZEMSDK_API KArrayTemplate<void*>;

}  // namespace zemsdk_vq_infra
