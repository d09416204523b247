#include "zemfilesdk/base/memory.h"

#include <cstdlib>
#include <cstring>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/platform/heap.h"

namespace zemsdk_vq_infra {

namespace {

void* Malloc(size_t size)
{
    return std::malloc(size);
}

void* Calloc(size_t count, size_t size)
{
    return std::calloc(count, size);
}

void* Realloc(void* block, size_t size)
{
    return std::realloc(block, size);
}

void Free(void* block)
{
    std::free(block);
}

// The initial values are constants, so the hooks already work when the constructors of global objects
// allocate memory. `std::malloc` itself isn't a constant on Windows, because it's in another DLL.
KMallocHandler gMalloc = Malloc;
KCallocHandler gCalloc = Calloc;
KReallocHandler gRealloc = Realloc;
KFreeHandler gFree = Free;
KMsizeHandler gMsize = platform::UsableBlockSize;

KMallocHandler_Debug gMallocDebug = nullptr;
KCallocHandler_Debug gCallocDebug = nullptr;
KReallocHandler_Debug gReallocDebug = nullptr;
KFreeHandler_Debug gFreeDebug = nullptr;
KMsizeHandler_Debug gMsizeDebug = nullptr;

template <typename Unit, typename Allocate>
Unit* Duplicate(const Unit* text, Allocate allocate)
{
    if (!text) return nullptr;
    const Unit* end = text;
    while (*end) ++end;
    const size_t bytes = (size_t(end - text) + 1) * sizeof(Unit);
    void* copy = allocate(bytes);
    if (copy) std::memcpy(copy, text, bytes);
    return static_cast<Unit*>(copy);
}

template <typename Unit>
Unit* DuplicateDebug(const Unit* text, int blockType, const char* file, int line)
{
    return Duplicate(text, [=](size_t size) { return ZemSdkMalloc_Debug(size, blockType, file, line); });
}

/// Returns `block`, the result of an allocation. If the allocation has failed, returns null or throws
/// `std::bad_alloc`, as `KThrowOnAllocFailure` determines. Pass false for `isNeeded` if 0 bytes were
/// requested, because null is a valid result then.
void* OrNoMemory(void* block, bool isNeeded)
{
    return block || !isNeeded ? block : KThrowOnAllocFailure::ReturnNullOrThrow();
}

}  // namespace

void SetMallocHandler(KMallocHandler handler)
{
    gMalloc = handler;
}

void SetCallocHandler(KCallocHandler handler)
{
    gCalloc = handler;
}

void SetReallocHandler(KReallocHandler handler)
{
    gRealloc = handler;
}

void SetFreeHandler(KFreeHandler handler)
{
    gFree = handler;
}

void SetMsizeHandler(KMsizeHandler handler)
{
    gMsize = handler;
}

void SetMallocHandler_Debug(KMallocHandler_Debug handler)
{
    gMallocDebug = handler;
}

void SetCallocHandler_Debug(KCallocHandler_Debug handler)
{
    gCallocDebug = handler;
}

void SetReallocHandler_Debug(KReallocHandler_Debug handler)
{
    gReallocDebug = handler;
}

void SetFreeHandler_Debug(KFreeHandler_Debug handler)
{
    gFreeDebug = handler;
}

void SetMsizeHandler_Debug(KMsizeHandler_Debug handler)
{
    gMsizeDebug = handler;
}

void* ZemSdkMalloc(size_t size)
{
    return OrNoMemory(gMalloc(size), size);
}

void* ZemSdkCalloc(size_t count, size_t size)
{
    return OrNoMemory(gCalloc(count, size), count && size);
}

void* ZemSdkRealloc(void* block, size_t size)
{
    return OrNoMemory(gRealloc(block, size), size);
}

void ZemSdkFree(void* block)
{
    if (block) gFree(block);
}

size_t ZemSdkMsize(void* block)
{
    return gMsize(block);
}

void* ZemSdkNew(size_t size)
{
    return gMalloc(size);
}

void* ZemSdkNewArray(size_t size)
{
    return gMalloc(size);
}

void ZemSdkDelete(void* block)
{
    ZemSdkFree(block);
}

void ZemSdkDeleteArray(void* block)
{
    ZemSdkFree(block);
}

void* ZemSdkMalloc_Debug(size_t size, int blockType, const char* file, int line)
{
    return gMallocDebug ? gMallocDebug(size, blockType, file, line) : gMalloc(size);
}

void* ZemSdkCalloc_Debug(size_t count, size_t size, int blockType, const char* file, int line)
{
    return gCallocDebug ? gCallocDebug(count, size, blockType, file, line) : gCalloc(count, size);
}

void* ZemSdkRealloc_Debug(void* block, size_t size, int blockType, const char* file, int line)
{
    return gReallocDebug ? gReallocDebug(block, size, blockType, file, line) : gRealloc(block, size);
}

void ZemSdkFree_Debug(void* block, int blockType)
{
    if (gFreeDebug)
        gFreeDebug(block, blockType);
    else
        gFree(block);
}

size_t ZemSdkMsize_Debug(void* block, int blockType)
{
    return gMsizeDebug ? gMsizeDebug(block, blockType) : gMsize(block);
}

char* ZemStrDup(const char* text)
{
    return Duplicate(text, ZemSdkMalloc);
}

unsigned char* ZemStrDupMB(const unsigned char* text)
{
    return Duplicate(text, ZemSdkMalloc);
}

char16_t* ZemStrDupWC(const char16_t* text)
{
    return Duplicate(text, ZemSdkMalloc);
}

char* ZemStrDup_Debug(const char* text, int blockType, const char* file, int line)
{
    return DuplicateDebug(text, blockType, file, line);
}

unsigned char* ZemStrDupMB_Debug(const unsigned char* text, int blockType, const char* file, int line)
{
    return DuplicateDebug(text, blockType, file, line);
}

char16_t* ZemStrDupWC_Debug(const char16_t* text, int blockType, const char* file, int line)
{
    return DuplicateDebug(text, blockType, file, line);
}

KZemMemoryAllocator::KZemMemoryAllocator(KMallocHandler mallocHandler, KCallocHandler callocHandler,
                                         KReallocHandler reallocHandler, KFreeHandler freeHandler,
                                         KMsizeHandler msizeHandler, KMallocHandler_Debug mallocHandlerDebug,
                                         KCallocHandler_Debug callocHandlerDebug,
                                         KReallocHandler_Debug reallocHandlerDebug,
                                         KFreeHandler_Debug freeHandlerDebug,
                                         KMsizeHandler_Debug msizeHandlerDebug)
    : mMallocHandler(mallocHandler), mCallocHandler(callocHandler), mReallocHandler(reallocHandler),
      mFreeHandler(freeHandler), mMsizeHandler(msizeHandler), mMallocHandler_Debug(mallocHandlerDebug),
      mCallocHandler_Debug(callocHandlerDebug), mReallocHandler_Debug(reallocHandlerDebug),
      mFreeHandler_Debug(freeHandlerDebug), mMsizeHandler_Debug(msizeHandlerDebug)
{
}

KZemMemoryAllocator::~KZemMemoryAllocator() = default;

KZemDefaultMemoryAllocator::KZemDefaultMemoryAllocator()
    : KZemMemoryAllocator(std::malloc, std::calloc, std::realloc, std::free, platform::UsableBlockSize)
{
}

KZemDefaultMemoryAllocator::~KZemDefaultMemoryAllocator() = default;

void KMemoryAllocator::Purge() {}

void* KMemoryAllocator::Malloc(size_t size)
{
    return ZemSdkMalloc(size);
}

void* KMemoryAllocator::Calloc(size_t count, size_t size)
{
    return ZemSdkCalloc(count, size);
}

void* KMemoryAllocator::Realloc(void* block, size_t size)
{
    return ZemSdkRealloc(block, size);
}

void KMemoryAllocator::Free(void* block)
{
    ZemSdkFree(block);
}

}  // namespace zemsdk_vq_infra
