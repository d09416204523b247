#include "zemfilesdk/zemioplugins/uv_transform_p.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

KZemUVTransform::KZemUVTransform(const KZemTexture& texture)
{
    const double angle = texture.GetRotationW() * kKgeRadians;
    const double sine = std::sin(angle), cosine = std::cos(angle);
    const double scaleU = texture.GetScaleU(), scaleV = texture.GetScaleV();
    mRows = {cosine * scaleU, -sine * scaleV,  texture.GetTranslationU(),
             sine * scaleU,   cosine * scaleV, texture.GetTranslationV()};
    if (texture.GetSwapUV()) {
        std::swap(mRows[0], mRows[1]);
        std::swap(mRows[3], mRows[4]);
    }
    // If the texture contains infinite numbers or NaN, use the identity. Otherwise all UVs would become
    // invalid.
    const auto isFinite = [](double row) { return std::isfinite(row); };
    if (!std::all_of(mRows.begin(), mRows.end(), isFinite)) *this = KZemUVTransform();
}

KZemVector2 KZemUVTransform::Apply(const KZemVector2& uv) const
{
    // If the factor is 0, ignore the value: it can be infinite, and 0 times infinity is NaN.
    const auto share = [](double row, double value) { return row == 0 ? 0 : row * value; };
    const auto combine = [&](size_t row) {
        return share(mRows[row], uv.x) + share(mRows[row + 1], uv.y) + mRows[row + 2];
    };
    return IsPlain() ? uv : KZemVector2(combine(0), combine(3));
}

}  // namespace zemsdk_vq_infra
