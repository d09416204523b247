#include "zemfilesdk/math/vector.h"

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/math/euler.h"
#include "zemfilesdk/math/quaternion.h"

namespace zemsdk_vq_infra {

void KZemVector4::SetXYZ(KZemQuaternion q)
{
    double rotation[16];
    KgeQuaternionToMatrix(rotation, q);
    KgeMatrixToEulerXYZ(*this, rotation);
}

bool KZemVector4::AxisAlignmentInEulerAngle(const KZemVector4& origin, const KZemVector4& a,
                                            const KZemVector4& b, KZemVector4& angles)
{
    KZemVector4 from = a - origin;
    KZemVector4 to = b - origin;
    from.Normalize();
    to.Normalize();

    const auto near = [](const KZemVector4& u, const KZemVector4& v) {
        constexpr double kTolerance = 0.001;
        return std::fabs(u.x - v.x) <= kTolerance && std::fabs(u.y - v.y) <= kTolerance &&
               std::fabs(u.z - v.z) <= kTolerance;
    };
    if (near(from, to)) {
        angles.Set(0, 0, 0, angles.w);
    } else if (near(from, -to)) {
        angles.Set(180, 0, 0, angles.w);
    } else {
        KZemQuaternion q;
        q.GetKZemQuaternionFromPositionToPosition(from, to);
        angles.SetXYZ(q);
    }
    return true;
}

template class ZEMSDK_API KArrayTemplate<KZemVector2>;
template class ZEMSDK_API KArrayTemplate<KZemVector4>;

}  // namespace zemsdk_vq_infra
