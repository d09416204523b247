#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <tiffio.h>

namespace zemsdk_vq_infra::tiff {

// Reads and writes TIFF files for images and embedded media. These functions don't install error handlers in
// libtiff, because the host can have its own.

struct KCloser {
    void operator()(TIFF* file) const { TIFFClose(file); }
};
using KHandle = std::unique_ptr<TIFF, KCloser>;

/// Opens a TIFF file. Returns null if this isn't a regular file, or if libtiff can't open it.
KHandle Open(const char* fileName, const char* mode = "r");

/// Gets the width and the height of the image. `pixelSize` is the number of bytes that a pixel needs in
/// memory. Returns false if the image is empty or needs 2 GiB or more, or if the file is too small to contain
/// an image of this size.
bool GetSides(TIFF* file, int pixelSize, int& width, int& height);

struct KLayout {
    int mWidth;
    int mHeight;
    int mSamples;
    int mBitsPerSample;
    int mPhotometric;
    int mCompression;
    /// The number of bytes that a pixel will need in memory when the file is read again.
    int mReadSize;
};

/// Writes an image with one strip per row. `getRow` returns the pixels of a row. If the image is too large to
/// be read again, or if writing fails, returns false and keeps an existing file.
bool Write(const char* fileName, const KLayout& layout, const std::function<void*(int y)>& getRow);

}  // namespace zemsdk_vq_infra::tiff
