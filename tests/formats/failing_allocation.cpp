/*
 * Replaces the global allocation operators with ones based on malloc and free, so that the
 * allocation chosen by `FailingAllocation::index` throws `std::bad_alloc` or, in the nothrow form,
 * returns null.
 */
#include "tests/formats/failing_allocation.h"

#include <cstdlib>
#include <new>

void* operator new(size_t size)
{
    // A size of 0 becomes 1, because malloc(0) may return null without having failed.
    void* block = FailingAllocation::IsNext() ? nullptr : std::malloc(size ? size : 1);
    if (!block) throw std::bad_alloc();
    return block;
}

void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    return FailingAllocation::IsNext() ? nullptr : std::malloc(size ? size : 1);
}

void operator delete(void* block) noexcept
{
    std::free(block);
}

void operator delete(void* block, size_t) noexcept
{
    std::free(block);
}

void operator delete(void* block, const std::nothrow_t&) noexcept
{
    std::free(block);
}
