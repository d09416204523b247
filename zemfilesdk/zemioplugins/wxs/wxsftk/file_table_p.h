#pragma once

#include <cstdint>
#include <limits>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"

namespace zemsdk_vq_infra::wxsftk {

/// No chunk ends behind this offset.
constexpr uint64_t kMaxOffset = std::numeric_limits<ulongwxs>::max();

/// The bytes between the position of the current file and its end.
uint64_t BytesLeftInFile();

}  // namespace zemsdk_vq_infra::wxsftk
