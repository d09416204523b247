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

/// The UV transform of a texture: swapped axes, scaling, rotation and translation. Writers apply it to the
/// UVs of the mesh if their format can't store UV transforms.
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
    /// Two rows of three numbers, one row for the new U and one for the new V. Each row contains the factors
    /// for the old U and the old V, and the translation.
    std::array<double, 6> mRows = {1, 0, 0, 0, 1, 0};
};

/// Stores a number for each combination of a UV and a transform, for example the index that the transformed
/// UV has in the file. All numbers are 0 by default.
///
/// Most UVs are used with a single transform. So the class allocates one number per UV, and more only for UVs
/// with several transforms.
class KZemTransformedUVNumbers {
public:
    explicit KZemTransformedUVNumbers(size_t count) : mFirst(count) {}

    /// Returns the index of a transform, which `Get` expects. The first index is 1.
    int GetTransformIndex(const KZemUVTransform& uvTransform)
    {
        return mTransforms.try_emplace(uvTransform, int(mTransforms.size()) + 1).first->second;
    }

    int64_t& Get(size_t uv, int transformIndex)
    {
        auto& [firstTransform, number] = mFirst[uv];
        if (firstTransform == 0) firstTransform = transformIndex;
        return firstTransform == transformIndex ? number
                                                : mFurther[uint64_t(uv) << 32 | uint32_t(transformIndex)];
    }

private:
    std::vector<std::pair<int, int64_t>> mFirst;
    std::unordered_map<uint64_t, int64_t> mFurther;
    std::map<KZemUVTransform, int> mTransforms;
};

}  // namespace zemsdk_vq_infra
