#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The maximum sizes of what the library writes. It couldn't read larger files or values back, so writers
/// report an error instead. Only tests change these limits, to reach them with small files.
struct KZemSizeLimits {
    /// Size of a binary scene file in bytes. Its records can't store larger positions.
    int64_t binaryFile = INT32_MAX;
    /// Size of all values in one record of a text scene file, in bytes.
    int64_t textRecord = int64_t(UINT32_MAX) - 1;
    /// Size of a single text in an XML document, in bytes. libxml2 can't store texts of 2 GB.
    uint64_t xmlText = 1'500'000'000;
    /// Size of the uncompressed pixels of a TIFF image, in bytes.
    int64_t image = INT32_MAX;
    /// Number of files in an asset package, which is a ZIP archive. Minizip can't find more files.
    uint64_t packageEntries = UINT16_MAX;
    /// Position in an asset package, in bytes. Each file has to start before it, because minizip can't find
    /// files that start later.
    int64_t packageSize = UINT32_MAX;
};

ZEMSDK_API extern KZemSizeLimits gZemSizeLimits;

/// The error message for a file that would exceed one of the limits in `KZemSizeLimits`.
inline constexpr char kZemTooLarge[] = "File is too large";

}  // namespace zemsdk_vq_infra
