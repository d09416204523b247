#include "zemfilesdk/platform/heap.h"

#include <malloc.h>

namespace zemsdk_vq_infra::platform {

std::size_t UsableBlockSize(void* block)
{
    return malloc_usable_size(block);
}

}  // namespace zemsdk_vq_infra::platform
