#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The largest sizes that the library can read again. Writers report an error instead of writing more. Only
/// tests change these limits, to reach them with small files.
struct KZemSizeLimits {
    /// Bytes of a binary scene file. Its records can't store larger positions.
    int64_t binaryFile = INT32_MAX;
    /// Bytes of the values in one record of a text scene file.
    int64_t textRecord = int64_t(UINT32_MAX) - 1;
    /// Bytes of one text in an XML document. libxml2 can't store texts of 2 GB.
    uint64_t xmlText = 1'500'000'000;
    /// Bytes of the pixels in a TIFF image.
    int64_t image = INT32_MAX;
    /// Number of files in an asset package, which is a ZIP archive. Minizip can't find more.
    uint64_t packageEntries = UINT16_MAX;
    /// Each file in an asset package has to start before this position. Minizip can't find later ones.
    int64_t packageSize = UINT32_MAX;
};

ZEMSDK_API extern KZemSizeLimits gZemSizeLimits;

/// The error message of writers if a file would exceed one of these limits.
inline constexpr char kZemTooLarge[] = "File is too large";

}  // namespace zemsdk_vq_infra
