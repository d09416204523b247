#pragma once

#include <cstdint>

/// Every `new` of the program asks this first, and so do the memory hooks that a test installs.
struct RefusedBlock {
    /// Counted from 1; 0 refuses none.
    static inline int64_t number = 0;
    static inline int64_t asked = 0;

    static bool IsNext() { return number != 0 && ++asked == number; }
};
