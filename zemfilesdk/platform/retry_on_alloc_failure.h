#pragma once

#include <new>

namespace zemsdk_vq_infra {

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
