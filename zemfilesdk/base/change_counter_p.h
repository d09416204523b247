#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Counts changes, so that a cache knows when its values are outdated. A cache stores the version with its
/// values, and makes them anew when the version has grown.
///
/// Each cache has a counter of its own: threads that change other data don't outdate it. What a cache reads
/// is attached to the counter. An object that is attached to two counters counts in the common one instead,
/// which is a part of every version.
class ZEMSDK_API KChangeCounter {
public:
    KChangeCounter();
    KChangeCounter(const KChangeCounter&) = delete;
    KChangeCounter& operator=(const KChangeCounter&) = delete;

    /// Counters are reused, never freed: objects may stay attached for longer than the cache exists.
    struct KRecycle {
        void operator()(KChangeCounter* counter) const;
    };
    using KOwner = std::unique_ptr<KChangeCounter, KRecycle>;
    static KOwner Create();

    static KChangeCounter& GetCommon() { return sCommon; }

    /// Two counters never have the same version.
    uint64_t GetVersion() const
    {
        return mCount.load(std::memory_order_relaxed) + sCommon.mCount.load(std::memory_order_relaxed);
    }

    void Count() { mCount.fetch_add(1, std::memory_order_relaxed); }

    /// Attaches an object, which has the pointer `attached` to the counter for its changes. Returns false if
    /// the object already counts for this cache.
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

    /// In a cache line of its own: each thread writes to another counter.
    alignas(kCacheLine) std::atomic<uint64_t> mCount;
    KChangeCounter* mNextUnused = nullptr;
};

}  // namespace zemsdk_vq_infra
