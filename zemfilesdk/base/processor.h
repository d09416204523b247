#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KMpThread;

/// What the start of the base library found out about the machine.
struct KMpInfo {
    uint64_t affinityMask;      ///< The processors that the process may run on.
    int64_t microsecondOffset;  ///< Added to every reading of the clock; a host may set it.
    int64_t clockMultiplier;    ///< Microseconds are counter * multiplier / divisor.
    int64_t clockDivisor;
    uint32_t state;  ///< `KMpState`
    uint32_t processorCount;
    KMpThread* mainThread;  ///< Stands for the thread that started the library.
    int64_t startCounter;
    int64_t startTime;  ///< UTC, in 100 ns since 1601.
};

/// Parts of the start, to ask for and to find done.
enum KMpState : uint32_t {
    kMpTimer = 1,
    kMpProcessors = 2,
};

extern ZEMSDK_API struct KMpInfo kMpInfo;

/// The microsecond clock: it never goes back. Before the first start it runs at the counter's own rate.
ZEMSDK_API uint64_t kMpGetMicroseconds();

/// Reads a set of processors from a text in which each '1' sets the bit of its place: "0101" is 10. "All" is
/// the mask of the process and a null text the default. Never 0: that becomes 1.
ZEMSDK_API uint64_t kMpGetAffinity(const char* text, uint64_t defaultMask);

}  // namespace zemsdk_vq_infra
