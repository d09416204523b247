#pragma once

#include <string>

struct tiff;  // `TIFF` in the headers of libtiff.

namespace zemsdk_vq_infra::platform {

/// Opens a file with libtiff. `mode` is that of `TIFFOpen`, such as "r" or "w". Unlike `TIFFOpen`, this
/// function accepts any name on Windows. Returns null on failure. Otherwise, close the result with
/// `TIFFClose`.
::tiff* OpenTiff(const std::string& name, const char* mode);

}  // namespace zemsdk_vq_infra::platform
