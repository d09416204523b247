#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <tiffio.h>

namespace zemsdk_vq_infra::tiff {

/// What images and media have in common of TIFF files. libtiff's handlers are the host's, and stay as they
/// are.

struct KCloser {
    void operator()(TIFF* file) const { TIFFClose(file); }
};
using KHandle = std::unique_ptr<TIFF, KCloser>;

/// Null for anything but a regular file that libtiff understands.
KHandle Open(const char* fileName, const char* mode = "r");

/// False for an empty picture, for one of more than 2^31 - 1 bytes, and for one that the file can't hold.
bool GetSides(TIFF* file, int pixelSize, int& width, int& height);

struct KLayout {
    int mWidth;
    int mHeight;
    int mSamples;
    int mBitsPerSample;
    int mPhotometric;
    int mCompression;
    /// The bytes that a pixel takes when it is read again.
    int mReadSize;
};

/// Writes a picture with a strip for each row, unless `GetSides` would refuse it for its size. An older file
/// is replaced only by a complete one.
bool Write(const char* fileName, const KLayout& layout, const std::function<void*(int y)>& getRow);

}  // namespace zemsdk_vq_infra::tiff
