#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KMpThread;

/// Information about the machine's processors and clock. `kMpInit` collects it.
struct KMpInfo {
    uint64_t affinityMask;      ///< One bit for each processor that the process may use.
    int64_t microsecondOffset;  ///< Added to the result of `kMpGetMicroseconds`. Hosts can change it.
    int64_t clockMultiplier;    ///< Microseconds = time counter * `clockMultiplier` / `clockDivisor`.
    int64_t clockDivisor;
    uint32_t state;  ///< The initialized parts of the base library, as a combination of `KMpState` bits.
    uint32_t processorCount;
    KMpThread* mainThread;  ///< Represents the thread that initialized the library.
    int64_t startCounter;   ///< Value of the time counter when the clock was initialized.
    int64_t startTime;      ///< When the clock was initialized: UTC, in units of 100 ns since 1601.
};

/// The parts of the base library that `kMpInit` can initialize.
enum KMpState : uint32_t {
    kMpTimer = 1,
    kMpProcessors = 2,
};

extern ZEMSDK_API struct KMpInfo kMpInfo;

/// Returns the time of a monotonic clock, in microseconds. You can also call this before the library is
/// initialized.
ZEMSDK_API uint64_t kMpGetMicroseconds();

/// Converts a string to a bit mask of processors. Each character represents one processor, starting with the
/// lowest bit. The character `1` sets the bit: the result for "0101" is 10. For "All", returns all processors
/// that the process may use. If `text` is null, returns `defaultMask`. If no bit is set, returns 1.
ZEMSDK_API uint64_t kMpGetAffinity(const char* text, uint64_t defaultMask);

}  // namespace zemsdk_vq_infra
