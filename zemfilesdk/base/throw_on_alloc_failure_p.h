#pragma once

#include <new>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Some functions that allocate memory or create objects return null if there is no memory. While a
/// `KThrowOnAllocFailure` exists, they throw `std::bad_alloc` instead, but only in the thread that created
/// it.
///
/// Code that reads or writes files uses this class, so that it doesn't have to check each pointer for null.
/// It has to stop anyway if there is no memory, because half a file would be useless.
class ZEMSDK_API KThrowOnAllocFailure {
public:
    /// If `isOn` is false, functions that run out of memory return null again. This is useful while code of
    /// the host runs, for example. The destructor restores the previous behavior.
    explicit KThrowOnAllocFailure(bool isOn = true);
    KThrowOnAllocFailure(const KThrowOnAllocFailure&) = delete;
    KThrowOnAllocFailure& operator=(const KThrowOnAllocFailure&) = delete;
    ~KThrowOnAllocFailure();

    /// Whether functions that run out of memory in the calling thread currently throw `std::bad_alloc`,
    /// instead of returning null.
    static bool IsActive();
    /// Call this function if there is no memory. It throws `std::bad_alloc` if `IsActive` is true, and
    /// returns null otherwise.
    static decltype(nullptr) ReturnNullOrThrow();

private:
    const bool mOuter;
};

/// Returns `made`, which is usually the result of `new (std::nothrow)`. If `made` is null, throws
/// `std::bad_alloc` or returns null, depending on `KThrowOnAllocFailure::IsActive`.
template <class T>
T* KCheckAllocated(T* made)
{
    return made ? made : KThrowOnAllocFailure::ReturnNullOrThrow();
}

/// Calls `action`, and repeats the call if it throws `std::bad_alloc`. Returns false after 100 failed calls.
///
/// This is for actions that must not be left incomplete, such as destroying or restoring something, but need
/// a little memory. Each call must be able to complete what a failed call has begun.
template <class Action>
bool KRetryOnAllocFailure(Action action)
{
    constexpr int kAttempts = 100;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        try {
            action();
            return true;
        } catch (const std::bad_alloc&) {
        }
    }
    return false;
}

}  // namespace zemsdk_vq_infra
