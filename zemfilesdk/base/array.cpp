#include "zemfilesdk/base/array.h"

#include <cstdint>

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

static KMemoryAllocator gArrayAllocator;

char* KBaseArrayRealloc(char* block, size_t size)
{
    return static_cast<char*>(gArrayAllocator.Realloc(block, size));
}

void KBaseArrayFree(char* block)
{
    gArrayAllocator.Free(block);
}

void* KBaseArrayGetAlloc()
{
    return &gArrayAllocator;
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
