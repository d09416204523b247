#include "zemfilesdk/base/red_black_tree.h"

#include <cstdint>

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

void* KBaseAllocator::AllocateRecords(size_t count)
{
    return count > SIZE_MAX / mRecordSize ? nullptr : ZemSdkMalloc(mRecordSize * count);
}

void KBaseAllocator::FreeMemory(void* record)
{
    ZemSdkFree(record);
}

}  // namespace zemsdk_vq_infra
