#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemTexture;

/// How a picture lies on its UVs: swapped, scaled, turned and moved. Formats without a place for that get
/// other UVs, on which it lies as they are.
class ZEMSDK_API KZemUVTransform {
public:
    /// As the UVs are.
    KZemUVTransform() = default;
    explicit KZemUVTransform(const KZemTexture& texture);

    bool IsPlain() const { return mRows == KZemUVTransform().mRows; }
    KZemVector2 Apply(const KZemVector2& uv) const;

    bool operator==(const KZemUVTransform& other) const { return mRows == other.mRows; }
    bool operator<(const KZemUVTransform& other) const { return mRows < other.mRows; }

private:
    /// What U and V are made of: shares of the two, and a constant.
    std::array<double, 6> mRows = {1, 0, 0, 0, 1, 0};
};

/// A number for each UV of a set and each way in which pictures lie on it; 0 at first. Most UVs have one way,
/// so that many pictures cost no more than the UVs that they lie on.
class KZemTransformedUVNumbers {
public:
    explicit KZemTransformedUVNumbers(size_t count) : mFirst(count) {}

    /// The way by which `Get` knows a placement.
    int GetTransformIndex(const KZemUVTransform& uvTransform)
    {
        return mTransforms.try_emplace(uvTransform, int(mTransforms.size()) + 1).first->second;
    }

    int64_t& Get(size_t uv, int way)
    {
        auto& [firstWay, number] = mFirst[uv];
        if (firstWay == 0) firstWay = way;
        return firstWay == way ? number : mFurther[uint64_t(uv) << 32 | uint32_t(way)];
    }

private:
    std::vector<std::pair<int, int64_t>> mFirst;
    std::unordered_map<uint64_t, int64_t> mFurther;
    std::map<KZemUVTransform, int> mTransforms;
};

}  // namespace zemsdk_vq_infra
