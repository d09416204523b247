#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "zemfilesdk/zemioplugins/hrl/hrl_arrays_p.h"

namespace zemsdk_vq_infra::hrl {

namespace {

/// How far `Find` searches in each direction. This is slightly more than 1e-6, the largest difference between
/// the coordinates of equal points.
constexpr double kReach = 1.5e-6;
/// The number of grid cells per unit of length. Most searches visit only one cell, because cells are much
/// larger than `kReach`, and whole numbers are in the center of a cell.
constexpr double kCellsPerUnit = 32768;
/// Above this limit, adjacent `double` values are further apart than `kReach`. So each value gets a cell of
/// its own.
constexpr double kGridLimit = 1e12;

int64_t CellOf(double coordinate)
{
    if (std::fabs(coordinate) < kGridLimit) return int64_t(std::floor(coordinate * kCellsPerUnit + 0.5));
    int64_t bits;
    std::memcpy(&bits, &coordinate, sizeof bits);
    return bits;
}

uint64_t Hash(int64_t x, int64_t y, int64_t z)
{
    uint64_t hash = 0;
    for (const int64_t cell : {x, y, z}) {
        hash = (hash + uint64_t(cell)) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    return hash;
}

/// Whether all coordinates are finite. Otherwise the point isn't equal to any point, not even to itself.
bool IsFinite(const KZemVector4& point)
{
    return std::isfinite(point.x) && std::isfinite(point.y) && std::isfinite(point.z);
}

}  // namespace

int KArrays::Append(const KZemVector4& point)
{
    mPoints.push_back(point);
    return int(mPoints.size()) - 1;
}

int KArrays::Weld(const KZemVector4& point)
{
    UpdateGrid();
    const int found = Find(point);
    return found != kNone ? found : Append(point);
}

int KArrays::Find(const KZemVector4& point) const
{
    if (!IsFinite(point)) return kNone;
    int first = kNone;
    for (int64_t x = CellOf(point.x - kReach), lastX = CellOf(point.x + kReach); x <= lastX; ++x) {
        for (int64_t y = CellOf(point.y - kReach), lastY = CellOf(point.y + kReach); y <= lastY; ++y) {
            for (int64_t z = CellOf(point.z - kReach), lastZ = CellOf(point.z + kReach); z <= lastZ; ++z) {
                const KBucket& bucket = mBuckets[Hash(x, y, z) & (mBuckets.size() - 1)];
                for (int index = bucket.mFirst; index != kNone; index = mNext[index]) {
                    if (mPoints[index] != point) continue;
                    if (first == kNone || index < first) first = index;
                    break;
                }
            }
        }
    }
    return first;
}

void KArrays::UpdateGrid()
{
    if (mBuckets.size() <= mPoints.size()) {
        size_t count = std::max<size_t>(mBuckets.size(), 1);
        while (count <= 2 * mPoints.size()) count *= 2;
        mBuckets.assign(count, {});
        mNext.clear();
    }
    for (int index = int(mNext.size()); index < int(mPoints.size()); ++index) {
        mNext.push_back(kNone);
        const KZemVector4& point = mPoints[index];
        if (!IsFinite(point)) continue;
        KBucket& bucket =
            mBuckets[Hash(CellOf(point.x), CellOf(point.y), CellOf(point.z)) & (mBuckets.size() - 1)];
        (bucket.mLast == kNone ? bucket.mFirst : mNext[bucket.mLast]) = index;
        bucket.mLast = index;
    }
}

}  // namespace zemsdk_vq_infra::hrl
