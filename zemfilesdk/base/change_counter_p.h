#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Counts the changes of everything that a cache depends on. The cache stores the version with its values,
/// and computes them again when the version is different.
///
/// Each cache has its own counter, so it stays valid while other threads change other data. The objects that
/// a cache reads are attached to its counter. An object that two caches read is attached to the common
/// counter instead, which is part of the version of every counter.
class ZEMSDK_API KChangeCounter {
public:
    KChangeCounter();
    KChangeCounter(const KChangeCounter&) = delete;
    KChangeCounter& operator=(const KChangeCounter&) = delete;

    /// Counters are reused, never freed: objects can stay attached after the cache is destroyed.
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

    /// Attaches an object, whose pointer to its counter is `attached`. Returns false if the object already
    /// counts its changes in this counter or in the common one.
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

    /// Has its own cache line, since threads write to different counters at the same time.
    alignas(kCacheLine) std::atomic<uint64_t> mCount;
    KChangeCounter* mNextUnused = nullptr;
};

}  // namespace zemsdk_vq_infra
