#pragma once

#include <memory>

#include "zemfilesdk/platform/thread_slot.h"

namespace zemsdk_vq_infra {

/// Returns a value of type `T` that belongs to the calling thread. `Name` is any type that identifies the
/// value, so that a thread can have several values of type `T`.
///
/// Unlike a `thread_local` object, the value can also be used after the `thread_local` objects of its thread
/// have been destroyed. So the library still works in destructors of a host's global objects.
template <class T, class Name>
T& KThreadValue()
{
    static const platform::ThreadSlot slot([](void* value) { delete static_cast<T*>(value); });
    if (void* value = slot.Get()) return *static_cast<T*>(value);
    auto value = std::make_unique<T>();
    slot.Set(value.get());
    return *value.release();
}

}  // namespace zemsdk_vq_infra
