#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/vector_template.h"

namespace zemsdk_vq_infra {

/// The last color index in HRL drawings. The first one is 1.
inline constexpr int kHrlLastColor = 255;

constexpr bool KIsHrlColor(int index)
{
    return index >= 1 && index <= kHrlLastColor;
}

/// Sets `color` to the red, green and blue values of a color index. The values are from 0 to 1. Does nothing
/// if the index is invalid.
ZEMSDK_API void TranslateColor(int index, zemVectorTemplate3<double>& color);

/// Returns the index of a color that is similar to `color`.
ZEMSDK_API int GetACIFromColor(const zemVectorTemplate3<double>& color);

}  // namespace zemsdk_vq_infra
