#pragma once

// Values and blocks in the content stream of an object, in the machine's byte order. All answer false when
// the stream takes less than asked, or ends too early.

#include <algorithm>
#include <cstddef>
#include <string>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/peripheral.h"

namespace zemsdk_vq_infra::content_stream {

/// A stream counts in `int`, and an array may have more bytes than that.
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
        // A host's stream may give less at a time than it has.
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

/// The value stays as it is when it can't be read in full.
template <class T>
bool Read(const KZemStream& stream, T& value)
{
    T read{};
    if (!ReadBytes(stream, &read, sizeof(T))) return false;
    value = read;
    return true;
}

/// The length, then the bytes.
inline bool WriteText(KZemStream& stream, const KString& text)
{
    const int length = static_cast<int>(text.GetLen());
    return Write(stream, length) && WriteBytes(stream, text.Buffer(), static_cast<size_t>(length));
}

/// An empty text in the stream leaves `text` as it is.
inline bool ReadText(const KZemStream& stream, KString& text)
{
    int left = 0;
    if (!Read(stream, left)) return false;
    // Piece by piece, so that a wrong length costs no more memory than the stream has bytes.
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
