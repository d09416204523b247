#pragma once

#include <cstring>

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra::wxsftk {

static_assert(kIsLittleEndian, "values and arrays are copied as they lie in the file");

constexpr ulongwxs kChunkHeaderSize = 6;
/// The offset of the length in the header of a chunk.
constexpr ulongwxs kChunkLengthOffset = 2;
constexpr ulongwxs kMinKeyHeaderSize = 6;

/// The header of a chunk, a key or a track, encoded as in a file.
class EncodedHeader {
public:
    EncodedHeader(ulongwxs tag, ulongwxs length);
    explicit EncodedHeader(const keyheaderwxs& key);
    explicit EncodedHeader(const trackheaderwxs& track);

    const ubytewxs* Bytes() const { return mBytes; }
    ulongwxs Size() const { return mSize; }

private:
    template <class T>
    void Append(T value)
    {
        std::memcpy(mBytes + mSize, &value, sizeof value);
        mSize += sizeof value;
    }

    ubytewxs mBytes[sizeof(keyheaderwxs)];
    ulongwxs mSize = 0;
};

}  // namespace zemsdk_vq_infra::wxsftk
