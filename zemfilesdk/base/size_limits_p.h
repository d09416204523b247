#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The largest that can be read again. Writers refuse what is larger, and say so. Only tests set less.
struct KZemSizeLimits {
    /// A binary scene file: its records hold positions below 2 GiB.
    int64_t binaryFile = INT32_MAX;
    /// The values of one record in a text scene file.
    int64_t textRecord = int64_t(UINT32_MAX) - 1;
    /// A text in an XML document, as libxml2 takes it.
    uint64_t xmlText = 1'500'000'000;
    /// The pixels of a TIFF image.
    int64_t image = INT32_MAX;
    /// How many entries of a package minizip finds, and before which position each has to begin.
    uint64_t packageEntries = UINT16_MAX;
    int64_t packageSize = UINT32_MAX;
};

ZEMSDK_API extern KZemSizeLimits gZemSizeLimits;

/// What writers say of it.
inline constexpr char kZemTooLarge[] = "File is too large";

}  // namespace zemsdk_vq_infra
