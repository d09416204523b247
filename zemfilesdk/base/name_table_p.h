#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <string>
#include <string_view>

namespace zemsdk_vq_infra {

/// Maps names to values. `Find` needs no lock, even if another thread changes the table at the same time.
///
/// Entries are never removed: `Clear` only replaces their values with `T()`. So use the table only for names
/// that are registered once and looked up often.
template <class T>
class KNameTable {
public:
    /// Returns the value of a name, or `T()` if the name has none.
    T Find(std::string_view name) const
    {
        const KEntry* entry = FindEntry(name);
        return entry ? entry->mValue.load(std::memory_order_acquire) : T();
    }

    // Only one thread at a time may call `Set` or `Clear`.

    void Set(std::string_view name, T value)
    {
        if (KEntry* entry = FindEntry(name)) {
            entry->mValue = value;
            return;
        }
        std::atomic<KEntry*>& first = mBuckets[GetBucket(name)];
        first = new KEntry{std::string(name), value, first};
    }

    void Clear()
    {
        for (const std::atomic<KEntry*>& first : mBuckets) {
            for (KEntry* entry = first; entry; entry = entry->mNext) entry->mValue = T();
        }
    }

private:
    struct KEntry {
        const std::string mName;
        std::atomic<T> mValue;
        KEntry* const mNext;
    };

    static size_t GetBucket(std::string_view name)
    {
        return std::hash<std::string_view>()(name) % kBucketCount;
    }

    KEntry* FindEntry(std::string_view name) const
    {
        KEntry* entry = mBuckets[GetBucket(name)].load(std::memory_order_acquire);
        while (entry && entry->mName != name) entry = entry->mNext;
        return entry;
    }

    static constexpr size_t kBucketCount = 1024;
    std::array<std::atomic<KEntry*>, kBucketCount> mBuckets{};
};

}  // namespace zemsdk_vq_infra
