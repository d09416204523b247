#pragma once

#include <utility>

namespace zemsdk_vq_infra {

/// Returns a value of type `T` that belongs to the calling thread. `Name` is any type that identifies the
/// value, so that a thread can have several values of type `T`.
///
/// Unlike a `thread_local` object, the value can also be used after the `thread_local` objects of its thread
/// have been destroyed. The function then creates a new value. So the library still works in destructors of a
/// host's global objects.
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
