#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>
#include <vector>

#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

/// Finds the corners of polygons that can share a normal, UV or color in a file, by the entries that they
/// have in a list of values. It is asked corner by corner.
///
/// Corners of one control point share what is the same. So do neighbours on a flat side, but only normals:
/// programs take what has one UV for one piece, even where several lie on the same part of a picture.
template <class T>
class KZemSharedValues {
public:
    KZemSharedValues(const T* values, int pointCount)
        : mValues(values), mLastOfPoints(size_t(std::max(pointCount, 0)), kNone)
    {
    }

    /// The entry whose value stands for that of the corner: its own, or that of a corner before.
    int Find(int point, int entry)
    {
        if (size_t(point) >= mLastOfPoints.size()) return entry;
        int& last = mLastOfPoints[size_t(point)];
        // A million polygons may meet in a point.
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
        /// The one before it at the same control point.
        int mPrevious;
    };

    bool AreSame(int a, int b) const
    {
        // The fourth number of a normal isn't written.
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
