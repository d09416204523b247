#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// A pointer that has its own value in each thread. The value is null until the thread sets it.
///
/// Use this class instead of a `thread_local` object with a destructor. Some compilers for Windows free the
/// memory of such objects before they call the destructor. Besides, code that runs at the end of a thread can
/// still use a slot after the thread's `thread_local` objects have been destroyed.
///
/// Slots are a limited resource and are never released. So create only static ones.
class ZEMSDK_API ThreadSlot {
public:
    using Destroyer = void (*)(void* value);

    /// `destroy` is called at the end of each thread whose value isn't null. It receives this value, and the
    /// slot is already null again. Throws `std::bad_alloc` if there is no unused slot.
    ///
    /// `destroy` isn't called for the thread that ends the process. On Windows, it also isn't called for a
    /// value that a destructor of the host sets at the end of a thread.
    explicit ThreadSlot(Destroyer destroy);

    void* Get() const;
    /// Sets the value of the calling thread. Throws `std::bad_alloc` if there isn't enough memory.
    void Set(void* value) const;

private:
    unsigned int mIndex = 0;
};

}  // namespace zemsdk_vq_infra::platform
