#include "zemfilesdk/math/euler.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

constexpr int kRounds = 3000;

static Eigen::Matrix3d Sequence(const double* angles, int order)
{
    const int* axis = KmEulerAxis[order];
    return Rotation(angles[2], order & 1 ? axis[0] : axis[2]) * Rotation(angles[1], axis[1]) *
           Rotation(angles[0], axis[0]);
}

TEST(Euler, ConvertsAnglesToMatrixAndBackInEveryEulerOrder)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeRVector angles = values.Angles();
        for (int order = 0; order < 12; ++order) {
            SCOPED_TRACE(order);
            // `Sequence` calculates the rotation with Eigen.
            const Eigen::Matrix3d expected = Sequence(angles, order);
            KgeRMatrix m;
            KgeEulerToMatrix(m, angles.x, angles.y, angles.z, order);
            EXPECT_CLOSE(Block(m), expected, 1e-12);
            KgeRVector back;
            KgeMatrixToEuler(back, m, order);
            EXPECT_CLOSE(Sequence(back, order), expected, 1e-7);
        }
        // Test the functions that support only the order XYZ.
        KgeRMatrix m;
        KgeRVector back;
        KgeEulerXYZToMatrix(m, angles.x, angles.y, angles.z);
        EXPECT_CLOSE(Block(m), RotationXYZ(angles), 1e-12);
        KgeMatrixToEulerXYZ(back, m);
        EXPECT_CLOSE(RotationXYZ(back), RotationXYZ(angles), 0.0015) << "KgeMatrixToEulerXYZ";
    }
}

TEST(Euler, PositiveAnglesRotateCounterclockwise)
{
    // A rotation by 90 degrees about Z turns the X axis into the Y axis.
    KgeRMatrix m;
    KgeEulerXYZToMatrix(m, 0, 0, 90);
    EXPECT_CLOSE(Block(m).col(0), Eigen::Vector3d::UnitY().eval(), 1e-15);
}

TEST(Euler, ZAngleIsZeroInGimbalLock)
{
    // If the Y angle is 90 or -90 degrees, X and Z rotate about the same line. So the difference or the sum
    // of both angles is returned as the X angle: 10 - 20 = -10, or 10 + 20 = 30.
    const struct {
        KgeRVector in, out;
    } cases[] = {{{10, 90, 20}, {-10, 90, 0}}, {{10, -90, 20}, {30, -90, 0}}};
    for (const auto& c : cases) {
        const KgeRVector angles{KgeRMatrix(c.in)};
        EXPECT_TRUE(KgeNear(angles, c.out, 3)) << angles.x << ' ' << angles.y << ' ' << angles.z;
    }
}

TEST(Euler, MatrixToEulerXYZScaledReturnsRotationOfScaledMatrix)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeRVector angles = values.Angles();
        KgeSVector scale = values.Scale();
        const Eigen::Matrix3d expected = RotationXYZ(angles);
        // Every third matrix has a scale factor of 0.
        const bool hidden = round % 3 == 0;
        if (hidden) {
            scale[values.Below(3)] = 0;
        }
        const KgeAMatrix m({}, angles, scale);
        KgeRVector back;
        KgeMatrixToEulerXYZScaled(back, m);
        // Compare absolute values: the matrix doesn't show which scale factors were negative, so axes can be
        // reversed in the result.
        EXPECT_CLOSE(RotationXYZ(back).cwiseAbs(), expected.cwiseAbs(), 0.0015);
        if (!hidden && scale.x > 0 && scale.y > 0 && scale.z > 0) {
            EXPECT_CLOSE(RotationXYZ(back), expected, 0.0015);
        }
    }
    // If all scale factors are 0, the angles are 0 too.
    KgeAMatrix nothing{KgeSVector(0.0)};
    KgeRVector angles(1, 2, 3);
    KgeMatrixToEulerXYZScaled(angles, nothing);
    EXPECT_EQ(angles, KgeRVector());
}

TEST(Euler, SphericAnglesFromMatrixDescribeSameRotation)
{
    // Spheric angles describe a rotation about the X axis, and then the shortest rotation of this axis to its
    // new direction.
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        KgeRVector angles = values.Angles();
        KgeRMatrix m;
        KgeAnglesToMatrix(m, angles, eKgeSphericXYZ);
        ExpectRotation(Block(m));
        // Skip rotations that reverse the X axis. They all have the same angles, so the angles don't
        // determine the rotation.
        if (m.m[0][0] <= -0.9999999) {
            continue;
        }
        KgeRVector back;
        KgeRMatrix again;
        KgeMatrixToAngles(back, m, eKgeSphericXYZ);
        KgeAnglesToMatrix(again, back, eKgeSphericXYZ);
        EXPECT_CLOSE(Block(again), Block(m), 1e-4);
    }
    // The angles for a reversed X axis are always 180.
    KgeRVector angles;
    KgeMatrixToAngles(angles, KgeRMatrix(KgeRVector(0, 0, 180)), eKgeSphericXYZ);
    EXPECT_EQ(angles.x, 180);
    EXPECT_EQ(angles.y, 180);
    EXPECT_EQ(angles.z, 180);
}

TEST(Euler, SphericAnglesAreFiniteIfXAxisIsAlmostReversed)
{
    RandomValues values;
    for (int round = 0; round < 100'000; ++round) {
        // Rotates by almost 180 degrees about an axis in the YZ plane.
        const double direction = values.Number(0, 2 * EIGEN_PI);
        const double lean = std::exp(values.Number(-12, -5));
        const KgeQuaternion q(0, std::cos(direction), std::sin(direction), lean);
        KgeRVector angles;
        KgeMatrixToAngles(angles, KgeRMatrix(q), eKgeSphericXYZ);
        ASSERT_TRUE(std::isfinite(angles.x + angles.y + angles.z)) << direction << ' ' << lean;
    }
}

TEST(Euler, EachAngleRotatesAboutItsAxisUnlessOrderRepeatsAxis)
{
    // The first angle is always the one about X, even if the order starts with another axis.
    // Odd values are skipped: they are orders such as XYX, in which two angles share an axis.
    for (int order = 0; order <= eKgeSphericXYZ; order += 2) {
        for (int axis = 0; axis < 3; ++axis) {
            KgeRVector angles;
            angles[axis] = 30;
            KgeRMatrix m;
            KgeAnglesToMatrix(m, angles, order);
            EXPECT_CLOSE(Block(m), Rotation(30, axis), 1e-12) << order;
            KgeRVector back;
            KgeMatrixToAngles(back, m, order);
            EXPECT_EQ(back, angles) << order;
        }
    }
}

TEST(Euler, UnknownRotationOrdersAreTreatedAsXYZ)
{
    for (const int order : {-1, 13, 12345}) {
        const KgeRVector angles(10, 20, 30);
        KgeRMatrix m;
        KgeRVector back;
        KgeAnglesToMatrix(m, angles, order);
        KgeMatrixToAngles(back, m, order);
        EXPECT_CLOSE(Block(m), RotationXYZ(angles), 1e-12);
        EXPECT_EQ(back, angles);
    }
    // `KgeGetOrder` converts an `ERotationOrder`, which has the values 0 to 6. The result 0 means XYZ.
    static_assert(std::is_same_v<std::underlying_type_t<ERotationOrder>, int>,
                  "otherwise the cast of -1 is undefined");
    for (const int order : {-1, 7}) EXPECT_EQ(KgeGetOrder(static_cast<ERotationOrder>(order)), 0);
}

TEST(Euler, AngleNearestReturnsEquivalentAngleClosestToReference)
{
    // The result differs from the angle by a multiple of 360 degrees. For the reference 190, the angles 10
    // and 370 are equally close, so 10 stays unchanged.
    const struct {
        double angle, reference, nearest;
    } cases[] = {{10, 350, 370}, {10, 190, 10},    {10, 191, 370},
                 {10, -170, 10}, {10, -171, -350}, {5, 3605, 3605}};
    for (const auto& c : cases) EXPECT_EQ(KgeAngleNearest(c.angle, c.reference), c.nearest) << c.reference;
}

TEST(Euler, AnglesFromMatrixDescribeSameRotationCloseToGimbalLock)
{
    // Close to gimbal lock, rounding errors can change single angles a lot. But all three angles together
    // must still describe the same rotation. `lean` is the distance from gimbal lock in degrees.
    RandomValues values;
    for (const double lean : {0.0, 1e-7, 1e-4, 0.01, 0.05, 0.0801, 0.1}) {
        for (int order = 0; order < 12; ++order) {
            SCOPED_TRACE(order);
            // Gimbal lock occurs at a second angle of 0 degrees in orders such as XYX, and otherwise at 90.
            const double locked = order & eKgeOrderRepeats ? 0 : 90;
            KgeRMatrix m, again;
            KgeEulerToMatrix(m, values.Number(-170, 170), locked - lean, values.Number(-170, 170), order);
            // Test the exact matrix, and then the same matrix rounded to six decimals, as in a text file.
            for (const double step : {0.0, 1e-6}) {
                for (int i = 0; step > 0 && i < 9; ++i)
                    m.m[i / 3][i % 3] = std::round(m.m[i / 3][i % 3] / step) * step;
                double angles[3];
                KgeMatrixToEuler(angles, m, order);
                KgeEulerToMatrix(again, angles[0], angles[1], angles[2], order);
                EXPECT_CLOSE(Block(again), Block(m), step > 0 ? 3e-6 : 1e-8);
                if (order != eKgeXYZ) continue;
                KgeMatrixToEulerXYZ(angles, m);
                KgeEulerXYZToMatrix(again, angles[0], angles[1], angles[2]);
                EXPECT_CLOSE(Block(again), Block(m), step > 0 ? 3e-6 : 1e-8);
            }
        }
    }
}

TEST(Euler, MatrixToEulerDetectsGimbalLockInSinglePrecision)
{
    for (int order = 0; order < 12; ++order) {
        SCOPED_TRACE(order);
        // Gimbal lock occurs at a second angle of 0 degrees in orders such as XYX, and otherwise at 90.
        const double angle = order & eKgeOrderRepeats ? 0 : 90;
        KgeRMatrix m;
        // If pi / 2 is stored as a float, the angle is slightly larger than 90 degrees. This must count as
        // gimbal lock, or the other angles could change by 180 degrees.
        KgeEulerToMatrix(m, 30, angle + 2.5e-6, 0, order);
        double angles[3];
        KgeMatrixToEuler(angles, m, order);
        EXPECT_CLOSE(Eigen::Vector3d(angles), Eigen::Vector3d(30, angle, 0), 1e-5);
        if (order != eKgeXYZ) continue;
        KgeMatrixToEulerXYZ(angles, m);
        EXPECT_CLOSE(Eigen::Vector3d(angles), Eigen::Vector3d(30, angle, 0), 1e-5);
    }
}

TEST(Euler, SelectNearestReturnsAnglesOfSameRotationCloseToReference)
{
    // Different angles can describe the same rotation. The function selects those that are close to the
    // reference.
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        // Odd values are skipped: they are orders such as XYX.
        for (int order = 0; order < 12; order += 2) {
            SCOPED_TRACE(order);
            const KgeRVector angles = values.Angles();
            const KgeRVector reference(values.Number(-900, 900), values.Number(-900, 900),
                                       values.Number(-900, 900));
            KgeRVector nearest(angles);
            KgeEulerSelectNearest(nearest, nearest, reference, KmEulerAxis[order]);
            KgeRMatrix expected, m;
            KgeAnglesToMatrix(expected, angles, order);
            KgeAnglesToMatrix(m, nearest, order);
            EXPECT_CLOSE(Block(m), Block(expected), 1e-7);
            // The angle of the second rotation differs from the reference by at most half a turn.
            const int middle = KmEulerAxis[order][1];
            EXPECT_LE(std::fabs(nearest[middle] - reference[middle]), 180);
        }
    }
    // The angles (180, 180, 180) describe the same rotation as (0, 0, 0). The function returns true if it
    // uses these other angles. `KmEulerAxis[0]` is the order XYZ.
    KgeRVector out;
    EXPECT_TRUE(KgeEulerSelectNearest(out, KgeRVector(), KgeRVector(179, 179, 179), KmEulerAxis[0]));
    EXPECT_EQ(out.x, 180);
    EXPECT_FALSE(KgeEulerSelectNearest(out, KgeRVector(1, 2, 3), KgeRVector(), KmEulerAxis[0]));
    EXPECT_EQ(out.x, 1);
    // If the Y angle is 90 degrees, the rotation stays the same if X and Z change by the same angle.
    KgeEulerSelectNearest(out, KgeRVector(0, 90, 0), KgeRVector(20, 90, 20), KmEulerAxis[0]);
    EXPECT_EQ(out.x, 20);
    EXPECT_EQ(out.z, 20);
}
