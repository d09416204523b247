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

/// The UV transform of a texture: swapped axes, scaling, rotation and translation. If a format can't contain
/// it, the writer applies it to the UVs of the mesh.
class ZEMSDK_API KZemUVTransform {
public:
    /// Creates a transform that doesn't change UVs.
    KZemUVTransform() = default;
    explicit KZemUVTransform(const KZemTexture& texture);

    bool IsPlain() const { return mRows == KZemUVTransform().mRows; }
    KZemVector2 Apply(const KZemVector2& uv) const;

    bool operator==(const KZemUVTransform& other) const { return mRows == other.mRows; }
    bool operator<(const KZemUVTransform& other) const { return mRows < other.mRows; }

private:
    /// Two rows of three numbers. The first row calculates the new U, the second one the new V. Each contains
    /// the factors of the old U and V, and a constant.
    std::array<double, 6> mRows = {1, 0, 0, 0, 1, 0};
};

/// Stores a number for each combination of a UV and a transform. For example, a writer stores the line in
/// which it has written the transformed UV. All numbers are 0 by default.
///
/// Most UVs are used with a single transform, so there is memory for one number per UV. Only the numbers for
/// further transforms need additional memory.
class KZemTransformedUVNumbers {
public:
    explicit KZemTransformedUVNumbers(size_t count) : mFirst(count) {}

    /// Returns the index of a transform, which `Get` expects as `way`. The first index is 1.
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
