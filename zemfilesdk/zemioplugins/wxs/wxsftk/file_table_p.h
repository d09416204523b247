#pragma once

#include <cstdint>
#include <limits>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"

namespace zemsdk_vq_infra::wxsftk {

/// The highest offset at which a chunk can end, because the toolkit stores offsets in 32 bits.
constexpr uint64_t kMaxOffset = std::numeric_limits<ulongwxs>::max();

/// Returns the number of bytes from the current position to the end of the current file.
uint64_t BytesLeftInFile();

}  // namespace zemsdk_vq_infra::wxsftk
