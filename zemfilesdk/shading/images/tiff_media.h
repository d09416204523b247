#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image_converter_buffer.h"

namespace zemsdk_vq_infra {

// The TIFF files as which converted pictures travel inside a scene file.

/// Reads the samples as they are stored. The file has 8 bits a sample, contiguous and in strips: RGB with 1
/// to 127 samples, or YCbCr with 3, whose colour may be shared by two neighbours in a row. Any other leaves
/// the buffer as it is, and one that is cut leaves it invalid. The file is removed only after a whole
/// reading.
ZEMSDK_API bool ReadFromTif(const char* fileName, ImageConverterBuffer& buffer, bool removeFile);

/// Refuses a buffer that has rows but no block, and YCbCr with other than 3 samples. An older file is
/// replaced only by a complete one.
ZEMSDK_API bool WriteToTif(const char* fileName, bool compress, const ImageConverterBuffer& buffer);

/// False too when the extension is neither "tif" nor "tiff", or the file can't be opened.
ZEMSDK_API bool IsCompressedTif(const char* fileName);

}  // namespace zemsdk_vq_infra
