#pragma once

#include <new>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The memory hooks, and whoever creates objects, answer null when there is no memory. While one of these
/// stands, that throws `std::bad_alloc` instead: a file that is read or written in part is no use, and what
/// reads or writes it needs no answer to each null.
class ZEMSDK_API KThrowOnAllocFailure {
public:
    /// An inner one that is off gives code of the host its nulls back.
    explicit KThrowOnAllocFailure(bool isOn = true);
    KThrowOnAllocFailure(const KThrowOnAllocFailure&) = delete;
    KThrowOnAllocFailure& operator=(const KThrowOnAllocFailure&) = delete;
    ~KThrowOnAllocFailure();

    /// Whether one stands, as while the library's own code reads or writes a file.
    static bool IsActive();
    /// What to answer when there is no memory: null, unless one stands.
    static decltype(nullptr) ReturnNullOrThrow();

private:
    const bool mOuter;
};

/// What was made, by `new (std::nothrow)` or else, or what to answer in its place.
template <class T>
T* KCheckAllocated(T* made)
{
    return made ? made : KThrowOnAllocFailure::ReturnNullOrThrow();
}

/// Does what has to be done whole, such as destroying something or putting it back, and may still need a
/// little memory. The action may begin again after it has failed. False when it never came through.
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
