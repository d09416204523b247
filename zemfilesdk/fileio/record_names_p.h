#pragma once

#include <cstddef>

namespace zemsdk_vq_infra {

/// Of a binary file, in bytes.
inline constexpr size_t kZemMaxRecordName = 255;

/// Whether a record of that name would be found again. To begin any other is a failure.
bool KZemIsRecordName(const char* name, bool isBinary);

}  // namespace zemsdk_vq_infra
