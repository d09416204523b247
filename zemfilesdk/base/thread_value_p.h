#pragma once

#include <utility>

namespace zemsdk_vq_infra {

/// A value that each thread has for itself; `Name` is any type that tells it from others.
///
/// Other than a `thread_local` object it also serves what runs after the thread's objects went: the
/// destructors of a host's global objects may do all that others do.
template <class T, class Name>
T& KThreadValue()
{
    static thread_local T* value = nullptr;
    if (!value) {
        struct KEnd {
            ~KEnd() { delete std::exchange(value, nullptr); }
        };
        value = new T;
        static thread_local KEnd end;
    }
    return *value;
}

}  // namespace zemsdk_vq_infra
