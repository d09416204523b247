#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>
#include <vector>

#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

/// Finds corners of polygons that can share a normal, UV or color, which makes files smaller. Call `Find` for
/// each corner, polygon by polygon.
///
/// Corners at the same control point share equal values. Consecutive corners at different control points can
/// share a normal, for example on a flat surface, but no other values. If they shared a UV, other programs
/// would treat their polygons as connected in the UV layout, although these just use the same area of an
/// image.
template <class T>
class KZemSharedValues {
public:
    KZemSharedValues(const T* values, int pointCount)
        : mValues(values), mLastOfPoints(size_t(std::max(pointCount, 0)), kNone)
    {
    }

    /// Returns the index of the value to write for a corner. This is `entry`, the index of the corner's own
    /// value, or the index of an equal value that an earlier corner uses.
    int Find(int point, int entry)
    {
        if (size_t(point) >= mLastOfPoints.size()) return entry;
        int& last = mLastOfPoints[size_t(point)];
        // Limits the time for control points where many polygons meet.
        int tries = 16;
        for (int i = last; i != kNone && tries > 0; i = mFound[size_t(i)].mPrevious, --tries) {
            if (AreSame(mFound[size_t(i)].mEntry, entry)) return mPreviousEntry = mFound[size_t(i)].mEntry;
        }
        if (kIsNormal && mPreviousEntry != kNone && AreSame(mPreviousEntry, entry)) entry = mPreviousEntry;
        mFound.push_back({entry, last});
        last = int(mFound.size()) - 1;
        return mPreviousEntry = entry;
    }

private:
    static constexpr int kNone = -1;
    static constexpr bool kIsNormal = std::is_same_v<T, KZemVector4>;

    struct KFound {
        int mEntry;
        /// Index in `mFound` of the previous value at the same control point, or `kNone`.
        int mPrevious;
    };

    bool AreSame(int a, int b) const
    {
        // Compare only the first three components of normals. The fourth one isn't written.
        constexpr size_t kWidth = kIsNormal ? 3 : sizeof(T) / sizeof(double);
        const auto* first = reinterpret_cast<const double*>(mValues + a);
        return std::equal(first, first + kWidth, reinterpret_cast<const double*>(mValues + b));
    }

    const T* mValues;
    std::vector<KFound> mFound;
    std::vector<int> mLastOfPoints;
    int mPreviousEntry = kNone;
};

}  // namespace zemsdk_vq_infra
