#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The maximum sizes of the files and values that the library writes. Writers report an error if something is
/// larger, because the library couldn't read it back. Only tests change these limits, so that small files can
/// exceed them.
struct KZemSizeLimits {
    /// Maximum size of a binary scene file, in bytes. The records in such a file can't store larger
    /// positions.
    int64_t binaryFile = INT32_MAX;
    /// Maximum size of all values in one record of a text scene file, in bytes.
    int64_t textRecord = int64_t(UINT32_MAX) - 1;
    /// Maximum size of a single text in an XML document, in bytes. libxml2 can't store 2 GB or more.
    uint64_t xmlText = 1'500'000'000;
    /// Maximum size of the uncompressed pixels of a TIFF image, in bytes.
    int64_t image = INT32_MAX;
    /// Maximum number of files in an asset package, which is a ZIP archive. In a larger package, minizip
    /// wouldn't find all files.
    uint64_t packageEntries = UINT16_MAX;
    /// Each file in an asset package has to start before this position, in bytes. Minizip can't find files
    /// that start later.
    int64_t packageSize = UINT32_MAX;
};

ZEMSDK_API extern KZemSizeLimits gZemSizeLimits;

/// The error message for a file that would exceed one of the limits in `KZemSizeLimits`.
inline constexpr char kZemTooLarge[] = "File is too large";

}  // namespace zemsdk_vq_infra
