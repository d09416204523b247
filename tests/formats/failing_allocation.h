#pragma once

#include <cstdint>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

/// Lets a single memory allocation fail. Each `new` of the program calls `IsNext` first, and so do the
/// allocation functions that a test installs.
struct FailingAllocation {
    /// The index of the allocation that fails, starting with 1. If it is 0, no allocation fails.
    static inline int64_t index = 0;
    /// The number of allocations so far. They aren't counted while `index` is 0.
    static inline int64_t count = 0;

    static bool IsNext() { return index != 0 && ++count == index; }
};

/// Disables the leak check of the address sanitizer while this object exists. A constructor that runs out of
/// memory can leak a few bytes, which is acceptable. The sanitizer still reports all other memory errors.
struct ToleratedLeaks {
#ifdef __SANITIZE_ADDRESS__
    __lsan::ScopedDisabler disabler;
#else
    ToleratedLeaks() {}
#endif
};
