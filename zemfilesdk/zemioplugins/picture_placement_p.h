#pragma once

#include <array>

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemTexture;

/// How a picture lies on its UVs: swapped, scaled, turned and moved. Formats without a place for that get
/// other UVs, on which it lies as they are.
class ZEMSDK_API KZemPicturePlacement {
public:
    /// As the UVs are.
    KZemPicturePlacement() = default;
    explicit KZemPicturePlacement(const KZemTexture& texture);

    bool IsPlain() const { return mRows == KZemPicturePlacement().mRows; }
    KZemVector2 Apply(const KZemVector2& uv) const;

    bool operator==(const KZemPicturePlacement& other) const { return mRows == other.mRows; }
    bool operator<(const KZemPicturePlacement& other) const { return mRows < other.mRows; }

private:
    /// What U and V are made of: shares of the two, and a constant.
    std::array<double, 6> mRows = {1, 0, 0, 0, 1, 0};
};

}  // namespace zemsdk_vq_infra
