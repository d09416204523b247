#pragma once

#include <cstddef>
#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Memory hooks: five functions with which the library allocates and frees its buffers. A host can replace
// them, for example to use its own heap. The buffers contain arrays, the records of maps, animation keys and
// file data. Objects and the characters of `KString` are allocated with `new` instead.
//
// By default, the hooks are functions of the C library, such as `malloc`. They can be called even while
// global objects are initialized. Replace the hooks before you use the library, and before other threads
// allocate memory. The functions that set hooks aren't thread-safe, and memory from an old hook will be freed
// with the new one.
//
// Each hook also has a debug version with additional parameters, such as the source file of the call. The
// library itself never calls the debug versions, and none are installed by default.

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

/// `ZemSdkMalloc`, `ZemSdkCalloc` and `ZemSdkRealloc` call the installed hooks. They return null if there
/// isn't enough memory. `ZemSdkRealloc` then leaves the old block unchanged. While the library reads or
/// writes a file or creates an SDK manager, these functions throw `std::bad_alloc` instead of returning null.
ZEMSDK_API void* ZemSdkMalloc(size_t size);
ZEMSDK_API void* ZemSdkCalloc(size_t count, size_t size);
ZEMSDK_API void* ZemSdkRealloc(void* block, size_t size);
/// Frees a block with the installed hook. Does nothing if `block` is null.
ZEMSDK_API void ZemSdkFree(void* block);
/// Returns the usable size of an allocated block, which is at least the requested size.
ZEMSDK_API size_t ZemSdkMsize(void* block);

ZEMSDK_API void* ZemSdkNew(size_t size);
ZEMSDK_API void* ZemSdkNewArray(size_t size);
ZEMSDK_API void ZemSdkDelete(void* block);
ZEMSDK_API void ZemSdkDeleteArray(void* block);

/// The functions whose names end in `_Debug` call the debug version of a hook. If none is installed, they
/// call the normal hook.
ZEMSDK_API void* ZemSdkMalloc_Debug(size_t size, int blockType, const char* file, int line);
ZEMSDK_API void* ZemSdkCalloc_Debug(size_t count, size_t size, int blockType, const char* file, int line);
ZEMSDK_API void* ZemSdkRealloc_Debug(void* block, size_t size, int blockType, const char* file, int line);
/// Frees a block. Unlike `ZemSdkFree`, calls the hook even if `block` is null.
ZEMSDK_API void ZemSdkFree_Debug(void* block, int blockType);
ZEMSDK_API size_t ZemSdkMsize_Debug(void* block, int blockType);

/// The functions whose names start with `ZemStrDup` return a copy of a string. They return null if `text` is
/// null or if there isn't enough memory. Free the copy with `ZemSdkFree`, or with `ZemSdkFree_Debug` if the
/// function's name ends in `_Debug`.
ZEMSDK_API char* ZemStrDup(const char* text);
ZEMSDK_API unsigned char* ZemStrDupMB(const unsigned char* text);
ZEMSDK_API char16_t* ZemStrDupWC(const char16_t* text);
ZEMSDK_API char* ZemStrDup_Debug(const char* text, int blockType, const char* file, int line);
ZEMSDK_API unsigned char* ZemStrDupMB_Debug(const unsigned char* text, int blockType, const char* file,
                                            int line);
ZEMSDK_API char16_t* ZemStrDupWC_Debug(const char16_t* text, int blockType, const char* file, int line);

/// A set of memory hooks. Install it with `KZemSdkManager::SetMemoryAllocator`. That function copies the
/// pointers, so you can destroy the set afterwards.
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

/// The default memory hooks, such as `malloc` and `free`. To restore them, pass an object of this class to
/// `KZemSdkManager::SetMemoryAllocator`. Installed debug hooks are kept.
class ZEMSDK_API KZemDefaultMemoryAllocator : public KZemMemoryAllocator {
public:
    KZemDefaultMemoryAllocator();
    ~KZemDefaultMemoryAllocator() override;
};

/// The memory statistics of an allocator. The library doesn't collect any statistics, so all values are 0.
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

/// Allocates the memory of containers. This class only calls the memory hooks. Derived classes can also keep
/// freed blocks and reuse them, as `KMemoryReusePool` does.
///
/// Don't delete an allocator through a pointer to this class, because its destructor isn't virtual. The
/// constructors are `constexpr`, so a global allocator can be used even while other global objects are
/// initialized.
class ZEMSDK_API KMemoryAllocator : public KMemoryUsageCounter {
public:
    constexpr KMemoryAllocator() = default;
    /// Accepts a name for the allocator, but doesn't store it.
    constexpr explicit KMemoryAllocator(const char*) {}

    /// Frees the memory that the allocator keeps for later use. `KMemoryAllocator` itself keeps none.
    virtual void Purge();
    virtual void* Malloc(size_t size);
    virtual void* Calloc(size_t count, size_t size);
    virtual void* Realloc(void* block, size_t size);
    virtual void Free(void* block);
};

}  // namespace zemsdk_vq_infra
