#pragma once

// Functions that write values to a stream and read them again. Geometries use them to unload their content
// from memory and to load it again. The values have the byte order of the machine. The functions return false
// if the stream doesn't accept all bytes, or ends too early.

#include <algorithm>
#include <cstddef>
#include <string>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/peripheral.h"

namespace zemsdk_vq_infra::content_stream {

/// The largest number of bytes that one call of `KZemStream::Write` or `Read` transfers. These functions
/// count bytes as `int`, so larger arrays are written and read in pieces.
constexpr size_t kMaxPieceSize = size_t(1) << 30;

inline bool WriteBytes(KZemStream& stream, const void* data, size_t size)
{
    for (size_t done = 0; done < size; done += kMaxPieceSize) {
        const int piece = static_cast<int>(std::min(size - done, kMaxPieceSize));
        if (stream.Write(static_cast<const char*>(data) + done, piece) != piece) return false;
    }
    return true;
}

inline bool ReadBytes(const KZemStream& stream, void* data, size_t size)
{
    for (size_t done = 0; done < size;) {
        const int piece = static_cast<int>(std::min(size - done, kMaxPieceSize));
        // The stream of a host can return fewer bytes than requested, even if more are available.
        const int count = stream.Read(static_cast<char*>(data) + done, piece);
        if (count <= 0 || count > piece) return false;
        done += static_cast<size_t>(count);
    }
    return true;
}

template <class T>
bool Write(KZemStream& stream, const T& value)
{
    return WriteBytes(stream, &value, sizeof(T));
}

/// Reads a value. Doesn't change `value` if the stream ends too early.
template <class T>
bool Read(const KZemStream& stream, T& value)
{
    T read{};
    if (!ReadBytes(stream, &read, sizeof(T))) return false;
    value = read;
    return true;
}

/// Writes the length of a string, and then its bytes.
inline bool WriteText(KZemStream& stream, const KString& text)
{
    const int length = static_cast<int>(text.GetLen());
    return Write(stream, length) && WriteBytes(stream, text.Buffer(), static_cast<size_t>(length));
}

/// Reads a string that `WriteText` has written. Doesn't change `text` if the stored string is empty.
inline bool ReadText(const KZemStream& stream, KString& text)
{
    int left = 0;
    if (!Read(stream, left)) return false;
    // The length could be wrong and huge. So read small pieces instead of allocating memory for the whole
    // string.
    std::string bytes;
    for (char piece[256]; left > 0; left -= static_cast<int>(sizeof(piece))) {
        const size_t size = std::min(static_cast<size_t>(left), sizeof(piece));
        if (!ReadBytes(stream, piece, size)) return false;
        bytes.append(piece, size);
    }
    if (!bytes.empty()) text = bytes.c_str();
    return true;
}

}  // namespace zemsdk_vq_infra::content_stream
