#include "tests/scene/freed_memory.h"
#include "tests/system/memory.h"

#ifdef __SANITIZE_ADDRESS__

void PoisonFreedMemory() {}

#else

#include <cstdlib>
#include <cstring>
#include <new>

static bool sIsPoisoned = false;

void PoisonFreedMemory()
{
    ShareOperatorNewWithLibrary();
    sIsPoisoned = true;
}

void* operator new(size_t size)
{
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}

void operator delete(void* block) noexcept
{
    // Eight of these bytes form an invalid address, so using a pointer from freed memory crashes.
    constexpr int kPoison = 0xfe;
    if (!sIsPoisoned)
        std::free(block);
    else if (block)
        std::memset(block, kPoison, GetBlockSize(block));
}

void operator delete(void* block, size_t) noexcept
{
    operator delete(block);
}

#endif
