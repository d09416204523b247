#pragma once

#include <cstdint>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

/// Every `new` of the program asks this first, and so do the memory hooks that a test installs.
struct RefusedBlock {
    /// Counted from 1; 0 refuses none.
    static inline int64_t number = 0;
    static inline int64_t asked = 0;

    static bool IsNext() { return number != 0 && ++asked == number; }
};

/// A constructor that runs out of memory may leave a few bytes behind. That is no leak of a running program:
/// this keeps the sanitizer from ending the test for it, while it goes on watching all other use of memory.
struct ToleratedRemains {
#ifdef __SANITIZE_ADDRESS__
    __lsan::ScopedDisabler disabler;
#else
    ToleratedRemains() {}
#endif
};
