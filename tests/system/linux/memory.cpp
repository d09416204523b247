/*
 * Asks glibc for block sizes and for the allocated bytes, including separately mapped blocks.
 */
#include "tests/system/memory.h"

#include <malloc.h>

size_t GetBlockSize(void* block)
{
    return malloc_usable_size(block);
}

double GetHeapInUse()
{
    const auto heap = mallinfo2();
    return double(heap.uordblks + heap.hblkhd);
}

void ShareOperatorNewWithLibrary() {}
