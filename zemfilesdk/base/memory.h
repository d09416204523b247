#pragma once

#include <cstddef>
#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// The raw buffers of the library (array storage, tree nodes, curve keys, file buffers, compressed streams)
// come from five replaceable hooks, so that a host can route them to its own heap. Objects and the text of
// KString use plain new and delete.
//
// The hooks start as the runtime's functions and may be used by static initialisers. Replacing one is a
// plain store: install yours before the library is in use, and before another thread allocates. A block
// that is alive at that moment is released by the new free hook.
//
// Each hook has a debug twin, empty at first, that also learns a block type, a source file and a line. The
// library itself never calls the twins.

using KMallocHandler = void* (*)(size_t size);
using KCallocHandler = void* (*)(size_t count, size_t size);
using KReallocHandler = void* (*)(void* block, size_t size);
using KFreeHandler = void (*)(void* block);
using KMsizeHandler = size_t (*)(void* block);

using KMallocHandler_Debug = void* (*)(size_t size, int blockType, const char* file, int line);
using KCallocHandler_Debug = void* (*)(size_t count, size_t size, int blockType, const char* file, int line);
using KReallocHandler_Debug = void* (*)(void* block, size_t size, int blockType, const char* file, int line);
using KFreeHandler_Debug = void (*)(void* block, int blockType);
using KMsizeHandler_Debug = size_t (*)(void* block, int blockType);

ZEMSDK_API void SetMallocHandler(KMallocHandler handler);
ZEMSDK_API void SetCallocHandler(KCallocHandler handler);
ZEMSDK_API void SetReallocHandler(KReallocHandler handler);
ZEMSDK_API void SetFreeHandler(KFreeHandler handler);
ZEMSDK_API void SetMsizeHandler(KMsizeHandler handler);

ZEMSDK_API void SetMallocHandler_Debug(KMallocHandler_Debug handler);
ZEMSDK_API void SetCallocHandler_Debug(KCallocHandler_Debug handler);
ZEMSDK_API void SetReallocHandler_Debug(KReallocHandler_Debug handler);
ZEMSDK_API void SetFreeHandler_Debug(KFreeHandler_Debug handler);
ZEMSDK_API void SetMsizeHandler_Debug(KMsizeHandler_Debug handler);

/// A null result is the only sign of failure; after a failed ZemSdkRealloc the old block is still valid.
ZEMSDK_API void* ZemSdkMalloc(size_t size);
ZEMSDK_API void* ZemSdkCalloc(size_t count, size_t size);
ZEMSDK_API void* ZemSdkRealloc(void* block, size_t size);
/// Null does nothing and never reaches the hook.
ZEMSDK_API void ZemSdkFree(void* block);
/// The usable size of a live block: at least what was asked for.
ZEMSDK_API size_t ZemSdkMsize(void* block);

ZEMSDK_API void* ZemSdkNew(size_t size);
ZEMSDK_API void* ZemSdkNewArray(size_t size);
ZEMSDK_API void ZemSdkDelete(void* block);
ZEMSDK_API void ZemSdkDeleteArray(void* block);

/// The debug twin where one is installed, else the normal hook.
ZEMSDK_API void* ZemSdkMalloc_Debug(size_t size, int blockType, const char* file, int line);
ZEMSDK_API void* ZemSdkCalloc_Debug(size_t count, size_t size, int blockType, const char* file, int line);
ZEMSDK_API void* ZemSdkRealloc_Debug(void* block, size_t size, int blockType, const char* file, int line);
/// Unlike ZemSdkFree this passes a null block on.
ZEMSDK_API void ZemSdkFree_Debug(void* block, int blockType);
ZEMSDK_API size_t ZemSdkMsize_Debug(void* block, int blockType);

/// Copies of a text, to be released with ZemSdkFree. Null for null and when there is no memory. Wide texts
/// are 16-bit units.
ZEMSDK_API char* ZemStrDup(const char* text);
ZEMSDK_API unsigned char* ZemStrDupMB(const unsigned char* text);
ZEMSDK_API char16_t* ZemStrDupWC(const char16_t* text);
ZEMSDK_API char* ZemStrDup_Debug(const char* text, int blockType, const char* file, int line);
ZEMSDK_API unsigned char* ZemStrDupMB_Debug(const unsigned char* text, int blockType, const char* file,
                                            int line);
ZEMSDK_API char16_t* ZemStrDupWC_Debug(const char16_t* text, int blockType, const char* file, int line);

/// A complete set of hooks, as a host hands it to KZemSdkManager::SetMemoryAllocator. The manager copies the
/// pointers; the object may go afterwards.
class ZEMSDK_API KZemMemoryAllocator {
public:
    KZemMemoryAllocator(KMallocHandler mallocHandler, KCallocHandler callocHandler,
                        KReallocHandler reallocHandler, KFreeHandler freeHandler, KMsizeHandler msizeHandler,
                        KMallocHandler_Debug mallocHandlerDebug = nullptr,
                        KCallocHandler_Debug callocHandlerDebug = nullptr,
                        KReallocHandler_Debug reallocHandlerDebug = nullptr,
                        KFreeHandler_Debug freeHandlerDebug = nullptr,
                        KMsizeHandler_Debug msizeHandlerDebug = nullptr);
    KZemMemoryAllocator(const KZemMemoryAllocator&) = default;
    KZemMemoryAllocator& operator=(const KZemMemoryAllocator&) = default;
    virtual ~KZemMemoryAllocator() = 0;

    KMallocHandler mMallocHandler;
    KCallocHandler mCallocHandler;
    KReallocHandler mReallocHandler;
    KFreeHandler mFreeHandler;
    KMsizeHandler mMsizeHandler;
    KMallocHandler_Debug mMallocHandler_Debug;
    KCallocHandler_Debug mCallocHandler_Debug;
    KReallocHandler_Debug mReallocHandler_Debug;
    KFreeHandler_Debug mFreeHandler_Debug;
    KMsizeHandler_Debug mMsizeHandler_Debug;
};

/// The runtime's own functions: installing this one undoes an earlier installation.
class ZEMSDK_API KZemDefaultMemoryAllocator : public KZemMemoryAllocator {
public:
    KZemDefaultMemoryAllocator();
    ~KZemDefaultMemoryAllocator() override;
};

/// The counting interface of allocators. Nothing is counted: every figure is 0.
class KMemoryUsageCounter {
public:
    void CounterMalloc(size_t) {}
    void CounterRealloc(void*, size_t) {}
    void CounterFree(void*) {}

    int64_t GetMallocCount() const { return 0; }
    int64_t GetReallocCount() const { return 0; }
    int64_t GetFreeCount() const { return 0; }
    int64_t GetMallocMemoryUsage() const { return 0; }
    int64_t GetReallocMemoryUsage() const { return 0; }
    int64_t GetFreeMemoryUsage() const { return 0; }
    int64_t GetMemoryUsage() const { return 0; }

    KMemoryUsageCounter operator+(const KMemoryUsageCounter&) const { return {}; }
    KMemoryUsageCounter operator-(const KMemoryUsageCounter&) const { return {}; }
};

/// The allocator that containers hold. This one forwards to the hooks; derived ones may pool.
///
/// Never delete one through a pointer to this class: the destructor isn't virtual. Objects with static
/// storage are ready before any initialiser runs.
class ZEMSDK_API KMemoryAllocator : public KMemoryUsageCounter {
public:
    constexpr KMemoryAllocator() = default;
    /// The name is a note for the reader of the code; it isn't kept.
    constexpr explicit KMemoryAllocator(const char*) {}

    /// Gives back what the allocator keeps for later use; this one keeps nothing.
    virtual void Purge();
    virtual void* Malloc(size_t size);
    virtual void* Calloc(size_t count, size_t size);
    virtual void* Realloc(void* block, size_t size);
    virtual void Free(void* block);
};

}  // namespace zemsdk_vq_infra
