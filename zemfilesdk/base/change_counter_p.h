#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Counts the changes of everything that a cache depends on. The cache stores the result of `GetVersion` with
/// its values, and computes them again if the version has changed.
///
/// There are several counters, so that a change in one thread doesn't invalidate the caches of other threads.
/// If a cache reads an object, the object is attached to the counter of this cache. If caches with different
/// counters read the same object, it is attached to the common counter instead. A change of the common
/// counter invalidates all caches.
class ZEMSDK_API KChangeCounter {
public:
    KChangeCounter();
    KChangeCounter(const KChangeCounter&) = delete;
    KChangeCounter& operator=(const KChangeCounter&) = delete;

    /// Keeps a counter for reuse instead of deleting it, because objects can still be attached to the counter
    /// after its cache has been destroyed.
    struct KRecycle {
        ZEMSDK_API void operator()(KChangeCounter* counter) const;
    };
    using KOwner = std::unique_ptr<KChangeCounter, KRecycle>;
    static KOwner Create();

    static KChangeCounter& GetCommon() { return sCommon; }

    /// Returns a number that increases with each change of this counter or the common one. Two counters never
    /// return the same version.
    uint64_t GetVersion() const
    {
        return mCount.load(std::memory_order_relaxed) + sCommon.mCount.load(std::memory_order_relaxed);
    }

    /// Like `GetVersion`, but ignores changes of the common counter.
    uint64_t GetOwnVersion() const { return mCount.load(std::memory_order_relaxed); }

    void Count() { mCount.fetch_add(1, std::memory_order_relaxed); }

    /// Attaches an object to this counter. If the object is already attached to another counter, attaches it
    /// to the common one instead. `attached` is the object's pointer to its counter. Returns false if the
    /// pointer didn't have to change.
    bool Attach(KChangeCounter*& attached)
    {
        if (attached == this || attached == &sCommon) return false;
        attached = attached ? &sCommon : this;
        return true;
    }

private:
    static constexpr size_t kCacheLine = 64;

    constexpr explicit KChangeCounter(uint64_t start) : mCount(start) {}

    static KChangeCounter sCommon;

    /// Has its own cache line. Otherwise threads that write to different counters would slow each other down.
    alignas(kCacheLine) std::atomic<uint64_t> mCount;
    KChangeCounter* mNextUnused = nullptr;
};

}  // namespace zemsdk_vq_infra
