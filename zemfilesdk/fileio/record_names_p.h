#pragma once

#include <cstddef>

namespace zemsdk_vq_infra {

/// The maximum length of a record's name in a binary file, in bytes.
inline constexpr size_t kZemMaxRecordName = 255;

/// Whether a record called `name` can be written, and found again when the file is read. If not,
/// `KZem::FieldWriteBegin` fails.
bool KZemIsRecordName(const char* name, bool isBinary);

}  // namespace zemsdk_vq_infra
