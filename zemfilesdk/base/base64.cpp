#include "zemfilesdk/base/base64.h"

#include <array>
#include <cstring>

namespace zemsdk_vq_infra {

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

/// The value of each character, or -1 for characters that aren't part of the alphabet.
constexpr std::array<signed char, 256> kValues = [] {
    std::array<signed char, 256> values{};
    for (auto& value : values) value = -1;
    for (int i = 0; i < 64; ++i) values[static_cast<unsigned char>(kAlphabet[i])] = static_cast<char>(i);
    return values;
}();

int64_t GetNeededSize(int size)
{
    return std::max<int64_t>((4 * int64_t(size) + 8) / 3, 4);
}

}  // namespace

int KZemBase64Encoder::Encode(const void* data, int size, char* buffer, int bufferSize)
{
    if (!data) return size == 0 ? 0 : -1;
    if (size <= 0) return 0;
    if (bufferSize < GetNeededSize(size)) return -1;

    const auto* bytes = static_cast<const unsigned char*>(data);
    char* out = buffer;
    for (; size >= 3; size -= 3, bytes += 3) {
        *out++ = kAlphabet[bytes[0] >> 2];
        *out++ = kAlphabet[(bytes[0] & 3) << 4 | bytes[1] >> 4];
        *out++ = kAlphabet[(bytes[1] & 15) << 2 | bytes[2] >> 6];
        *out++ = kAlphabet[bytes[2] & 63];
    }
    if (size > 0) {
        const int second = size == 2 ? bytes[1] : 0;
        *out++ = kAlphabet[bytes[0] >> 2];
        *out++ = kAlphabet[(bytes[0] & 3) << 4 | second >> 4];
        *out++ = size == 2 ? kAlphabet[(second & 15) << 2] : '=';
        *out++ = '=';
    }
    return int(out - buffer);
}

int KZemBase64Encoder::Encode(const void* data, int size, KString& text)
{
    if (!data && size != 0) return -1;
    if (size > 0 && GetNeededSize(size) > INT32_MAX) return -1;
    std::string encoded(size > 0 ? size_t(GetNeededSize(size)) : 0, '\0');
    const int count = Encode(data, size, encoded.data(), int(encoded.size()));
    text = KString(encoded.data(), size_t(count));
    return count;
}

int KZemBase64Decoder::Decode(const char* text, int length, void* buffer, int bufferSize)
{
    if (!text || length < 1) return 0;
    if (length % 4 != 0 || bufferSize < int64_t(length) * 3 / 4) return -1;

    auto* out = static_cast<unsigned char*>(buffer);
    unsigned int group = 0;
    int inGroup = 0;
    for (const char* end = text + length; text != end && *text != '='; ++text) {
        const int value = kValues[static_cast<unsigned char>(*text)];
        if (value < 0) return -1;
        group = group << 6 | unsigned(value);
        if (++inGroup == 4) {
            *out++ = static_cast<unsigned char>(group >> 16);
            *out++ = static_cast<unsigned char>(group >> 8);
            *out++ = static_cast<unsigned char>(group);
            inGroup = 0;
        }
    }
    group <<= 6 * (4 - inGroup);
    if (inGroup >= 2) *out++ = static_cast<unsigned char>(group >> 16);
    if (inGroup == 3) *out++ = static_cast<unsigned char>(group >> 8);
    return int(out - static_cast<unsigned char*>(buffer));
}

int KZemBase64Decoder::Decode(const char* text, void* buffer, int bufferSize)
{
    const size_t length = text ? std::strlen(text) : 0;
    return length > INT32_MAX ? -1 : Decode(text, int(length), buffer, bufferSize);
}

}  // namespace zemsdk_vq_infra
