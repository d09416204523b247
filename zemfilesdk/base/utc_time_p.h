#pragma once

#include <cstdint>
#include <ctime>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Converts a time in seconds since 1970-01-01 00:00 to a date and a time of day in UTC. Sets only these
/// fields: year, month, day, hour, minute and second. Times before 1970 become 1970-01-01 00:00.
///
/// Use this function instead of `gmtime`, which isn't thread-safe on all systems.
ZEMSDK_API std::tm ToUtcTime(int64_t secondsSince1970);

}  // namespace zemsdk_vq_infra
