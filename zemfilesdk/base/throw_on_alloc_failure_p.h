#pragma once

#include <new>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// While an object of this class exists, functions that would return null for lack of memory throw
/// `std::bad_alloc` instead. This applies to the calling thread, and to functions that allocate memory or
/// create objects.
///
/// Code that reads or writes files uses this class, so that it doesn't have to check each pointer for null. A
/// file that was read or written only in part would be useless.
class ZEMSDK_API KThrowOnAllocFailure {
public:
    /// Pass false to let functions return null again, for example while code of the host runs. The destructor
    /// restores the previous behavior.
    explicit KThrowOnAllocFailure(bool isOn = true);
    KThrowOnAllocFailure(const KThrowOnAllocFailure&) = delete;
    KThrowOnAllocFailure& operator=(const KThrowOnAllocFailure&) = delete;
    ~KThrowOnAllocFailure();

    /// Whether functions currently throw `std::bad_alloc` in the calling thread instead of returning null.
    static bool IsActive();
    /// Call this function if there is no memory. It throws `std::bad_alloc` if `IsActive` is true, and
    /// returns null otherwise.
    static decltype(nullptr) ReturnNullOrThrow();

private:
    const bool mOuter;
};

/// Returns `made`, which is usually the result of `new (std::nothrow)`. If `made` is null, returns null or
/// throws `std::bad_alloc`, depending on `KThrowOnAllocFailure`.
template <class T>
T* KCheckAllocated(T* made)
{
    return made ? made : KThrowOnAllocFailure::ReturnNullOrThrow();
}

/// Calls `action` again and again until it no longer throws `std::bad_alloc`. Returns false if it still does
/// after 100 attempts.
///
/// This is for actions that must not be left incomplete, such as destroying or restoring something, but need
/// a little memory. A new attempt has to continue correctly after a failed one.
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
