#include "zemfilesdk/math/quaternion.h"

#include "zemfilesdk/math/euler.h"

namespace zemsdk_vq_infra {

void KZemQuaternion::ComposeSphericalXYZ(KZemVector4 angles)
{
    KgeSphericXYZToQuaternion(*this, angles);
    Normalize();
}

KZemVector4 KZemQuaternion::DecomposeSphericalXYZ() const
{
    if (x == 0 && y == 0 && z == 0 && w == 0) {
        return {};  // A zero quaternion counts as the identity, as in `KgeQuaternionToMatrix`.
    }
    KZemQuaternion n;
    KgeQuaternionRescale(n, *this);
    n.Normalize();

    // The length of (w, x). These components describe the rotation about the X axis. Both are 0 if the
    // quaternion reverses this axis.
    const double twist = std::hypot(n.w, n.x);
    if (twist == 0) {
        return {2 * std::atan2(-n.z, n.y), 2 * std::acos(0.0), 0, 0};
    }
    constexpr double kVanishing = 9.999999974752427e-7;
    double yAngle, zAngle;
    KgeSwingToAngles(&yAngle, &zAngle, (n.w * n.y - n.x * n.z) / twist, (n.w * n.z + n.x * n.y) / twist,
                     kVanishing);
    const double half = std::fabs(n.w) > kVanishing * twist ? std::atan(n.x / n.w) : std::acos(0.0);
    return {2 * half, yAngle, zAngle, 0};
}

}  // namespace zemsdk_vq_infra
