#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/platform/retry_on_alloc_failure.h"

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

}  // namespace zemsdk_vq_infra
