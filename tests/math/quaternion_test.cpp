#include "zemfilesdk/math/quaternion.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

TEST(Quaternion, ProductCombinesRotationsUnlikeMultiplicationOperator)
{
    // Two rotations by 90 degrees about Z result in a rotation by 180 degrees.
    const KZemQuaternion quarter(0, 0, std::sqrt(0.5), std::sqrt(0.5));
    EXPECT_EQ(quarter.Product(quarter), KZemQuaternion(0, 0, 1, 0));
    // The operator `*` multiplies x by x, y by y, and so on.
    EXPECT_EQ(KZemQuaternion(1, 2, 3, 4) * KZemQuaternion(2, 2, 2, 2), KZemQuaternion(2, 4, 6, 8));
}

TEST(Quaternion, EqualityAllowsRoundingErrorsButNotOppositeSigns)
{
    const KZemQuaternion q(0, 0, 0, 1);
    EXPECT_EQ(q, KZemQuaternion(0, 0, 0.0000009, 1));
    EXPECT_NE(q, KZemQuaternion(0, 0, 0, -1));  // Although this is the same rotation.
}

TEST(Quaternion, DecomposeSphericalXYZReturnsAnglesOfSameRotationInRadians)
{
    // `ComposeSphericalXYZ` expects degrees, but `DecomposeSphericalXYZ` returns radians. The returned angles
    // can differ from the original ones, but must describe the same rotation.

    // Rotations that reverse the X axis are special cases.
    const KZemVector4 reversed[] = {
        {30, 180, 0}, {-70, 180, 0}, {0, 0, 180}, {90, 180, 0}, {200, 179.99999, 0}};
    RandomValues values;
    for (int round = 0; round < 5000; ++round) {
        const KZemVector4 angles =
            round < 5 ? reversed[round] : KZemVector4(values.Angle(), values.Angle(), values.Angle());
        KZemQuaternion q;
        q.ComposeSphericalXYZ(angles);
        const KZemVector4 back = q.DecomposeSphericalXYZ();
        KZemQuaternion again;
        again.ComposeSphericalXYZ(back * kKgeDegrees);
        EXPECT_CLOSE(Eigen::Map<const Eigen::Quaterniond>(again).toRotationMatrix(),
                     Eigen::Map<const Eigen::Quaterniond>(q).toRotationMatrix(), 0.01)
            << angles.x << ' ' << angles.y << ' ' << angles.z;
    }
}

TEST(Quaternion, DecomposeSphericalXYZAcceptsQuaternionsOfAnyLength)
{
    // The angles are in radians. A quaternion of length 0 counts as no rotation. The first two rotations are
    // special cases, since they reverse the X axis.
    const struct {
        KZemQuaternion q;
        KZemVector4 angles;
    } cases[] = {
        {{0, 1, 0, 0}, {0, EIGEN_PI, 0}}, {{0, 0.5, -0.5, 0}, {EIGEN_PI / 2, EIGEN_PI, 0}},
        {{1, 0, 0, 0}, {EIGEN_PI, 0, 0}}, {{3, 0, 0, 3}, {EIGEN_PI / 2, 0, 0}},
        {{0, 0, 0, 0}, {0, 0, 0}},        {{1e-300, 0, 0, 1e-300}, {EIGEN_PI / 2, 0, 0}},
    };
    for (const auto& c : cases) EXPECT_EQ(c.q.DecomposeSphericalXYZ(), c.angles) << c.q.x << ' ' << c.q.y;
}
