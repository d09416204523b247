#pragma once

#include <cstdint>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"

namespace zemsdk_vq_infra::wxsftk {

/// The bytes between the position of the current file and its end.
uint64_t BytesLeftInFile();

}  // namespace zemsdk_vq_infra::wxsftk
