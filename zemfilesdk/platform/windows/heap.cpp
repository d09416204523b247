#include "zemfilesdk/platform/heap.h"

#include <malloc.h>

namespace zemsdk_vq_infra::platform {

std::size_t UsableBlockSize(void* block)
{
    // `_msize` ends the process if the block is null.
    return block != nullptr ? _msize(block) : 0;
}

}  // namespace zemsdk_vq_infra::platform
