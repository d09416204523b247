#include "zemfilesdk/math/euler.h"

namespace zemsdk_vq_infra {

// clang-format off
const int KmEulerAxis[12][3] = {
    {0, 1, 2}, {0, 1, 2}, {0, 2, 1}, {0, 2, 1},
    {1, 2, 0}, {1, 2, 0}, {1, 0, 2}, {1, 0, 2},
    {2, 0, 1}, {2, 0, 1}, {2, 1, 0}, {2, 1, 0},
};
// clang-format on

void KgeMatrixToSphericXYZ(double* angles, const double* m)
{
    constexpr double kReversed = -0.9999999999;
    if (!(m[0] > kReversed)) {
        angles[0] = angles[1] = angles[2] = 180;
        return;
    }
    double swing[] = {0, -m[2], m[1], m[0] + 1};
    const double length = std::sqrt(KgeDot(swing, swing) + swing[3] * swing[3]);
    for (double& component : swing) component /= length;

    double twist[4];
    const double back[] = {0, -swing[1], -swing[2], swing[3]};
    KgeMatrixToQuaternion(twist, m);
    KgeQuaternionMult(twist, back, twist);
    const double n = KgeDot(twist, twist) + twist[3] * twist[3];

    double y, z;
    KgeSwingToAngles(&y, &z, swing[1], swing[2], 1e-10);
    angles[0] = std::atan2(2 * (twist[3] * twist[0] + twist[1] * twist[2]),
                           n - 2 * (twist[0] * twist[0] + twist[2] * twist[2])) *
                kKgeDegrees;
    angles[1] = y * kKgeDegrees;
    angles[2] = z * kKgeDegrees;
}

double KgeAngleNearest(double angle, double reference)
{
    double turns;
    const double rest = std::modf((reference - angle) / 360, &turns);
    if (rest > 0.5) {
        ++turns;
    } else if (rest < -0.5) {
        --turns;
    }
    return angle + 360 * turns;
}

bool KgeEulerSelectNearest(double* out, const double* angles, const double* reference, const int* axes)
{
    const int i = axes[0], j = axes[1], k = axes[2];
    const double wanted[] = {reference[0], reference[1], reference[2]};
    double given[3];
    double other[3];
    for (const int axis : {i, j, k}) {
        given[axis] = KgeAngleNearest(angles[axis], wanted[axis]);
        other[axis] = KgeAngleNearest(axis == j ? 180 - angles[axis] : angles[axis] + 180, wanted[axis]);
    }
    const auto distance = [&wanted](const double* triple) {
        const double x = triple[0] - wanted[0], y = triple[1] - wanted[1], z = triple[2] - wanted[2];
        return x * x + y * y + z * z;
    };
    const bool useOther = !(distance(other) > distance(given));
    std::copy_n(useOther ? other : given, 3, out);

    // If the middle angle is 90 or 270 degrees, the first and third rotation are about the same line. Both
    // angles can then move closer to the reference: at 90 degrees, only their difference matters, and at 270
    // degrees only their sum. In odd orders such as XZY, 90 and 270 degrees are swapped.
    constexpr double kTolerance = 1e-6;
    const double middle = std::fmod(std::fmod(out[j], 360) + 360, 360);
    const bool odd = (j - i + 3) % 3 == 2;
    const double toFirst = wanted[i] - out[i];
    const double toThird = wanted[k] - out[k];
    if (std::fabs(middle - (odd ? 270 : 90)) <= kTolerance) {
        out[i] += (toThird + toFirst) / 2;
        out[k] += (toThird + toFirst) / 2;
    } else if (std::fabs(middle - (odd ? 90 : 270)) <= kTolerance) {
        out[i] += (toFirst - toThird) / 2;
        out[k] -= (toFirst - toThird) / 2;
    }
    return useOther;
}

}  // namespace zemsdk_vq_infra
