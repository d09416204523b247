#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>

#include "zemfilesdk/shading/images/image_pixel_format.h"

namespace zemsdk_vq_infra::channel {

constexpr int kColors = 3;
constexpr int kAlpha = 3;

template <class T>
constexpr T kFullScale = std::is_floating_point_v<T> ? T(1) : std::numeric_limits<T>::max();

/// Reads one channel. Copies the bytes, because the pixels of a host aren't necessarily aligned for the type
/// `T`.
template <class T>
T Load(const unsigned char* channels, size_t index)
{
    T value;
    std::memcpy(&value, channels + index * sizeof(T), sizeof(T));
    return value;
}

template <class T>
void Store(unsigned char* channels, size_t index, T value)
{
    std::memcpy(channels + index * sizeof(T), &value, sizeof(T));
}

/// Calls `action` with a dummy value that has the type of the format's channels: `uint8_t`, `uint16_t` or
/// `float`. Does nothing if the format is unknown.
template <class Action>
void WithTypeOf(const KZemImagePixelFormat& format, Action action)
{
    switch (format.GetComponentEncoding()) {
        case KZemImagePixelFormat::e8Bit:
            return action(uint8_t());
        case KZemImagePixelFormat::e16Bit:
            return action(uint16_t());
        case KZemImagePixelFormat::e32BitFloat:
            return action(float());
    }
}

}  // namespace zemsdk_vq_infra::channel
