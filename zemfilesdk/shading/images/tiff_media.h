#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image_converter_buffer.h"

namespace zemsdk_vq_infra {

// TIFF files for embedded images. `KZemImageConverter` explains when they are used.

/// Reads the pixels of a TIFF file into the buffer, without converting their colors. If `removeFile` is true,
/// deletes the file after it has been read successfully.
///
/// The file must have 8 bits per sample, and store interleaved samples in strips, not in tiles. RGB images
/// can have 1 to 127 samples per pixel. YCbCr images must have 3 samples per pixel, but two adjacent pixels
/// of a row can share their Cb and Cr values.
///
/// Returns false for other files, without changing the buffer. If the file is damaged, also returns false,
/// but the buffer can become invalid.
ZEMSDK_API bool ReadFromTif(const char* fileName, ImageConverterBuffer& buffer, bool removeFile);

/// Writes the pixels of the buffer to a TIFF file. If `compress` is true, uses deflate compression.
///
/// If writing fails, returns false and keeps the existing file. Also returns false if the buffer has rows but
/// no pixels, or if it contains a YCbCr image whose pixel size isn't 3.
ZEMSDK_API bool WriteToTif(const char* fileName, bool compress, const ImageConverterBuffer& buffer);

/// Whether a file is a compressed TIFF file. Returns false if its extension is neither "tif" nor "tiff", or
/// if it can't be opened.
ZEMSDK_API bool IsCompressedTif(const char* fileName);

}  // namespace zemsdk_vq_infra
