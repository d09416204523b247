#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/vector_template.h"

namespace zemsdk_vq_infra {

/// The colours of a drawing have the indices from 1 to this.
inline constexpr int kHrlLastColor = 255;

constexpr bool KIsHrlColor(int index)
{
    return index >= 1 && index <= kHrlLastColor;
}

/// Red, green and blue from 0 to 1. An index that is no colour leaves `color` as it is.
ZEMSDK_API void TranslateColor(int index, zemVectorTemplate3<double>& color);

/// The index of a colour of the drawing that looks like the given one.
ZEMSDK_API int GetACIFromColor(const zemVectorTemplate3<double>& color);

}  // namespace zemsdk_vq_infra
