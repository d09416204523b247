#include "zemfilesdk/math/limits.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

TEST(Limits, TranslationAndScalingAreClampedToMinAndMax)
{
    KTRSLimits limits;
    KgeTVector t;
    limits.translationMin = KgeTVector(-1, -1, -1);
    limits.translationMax = KgeTVector(1, 1, 1);
    limits.ClampT(t, KgeTVector(2, -3, 0.5));
    EXPECT_EQ(t, KgeTVector(1, -1, 0.5));
    // For `ConstraintT`, the limits are relative to the offset. So the maximum of x is 10 + 1.
    limits.translationOffset = KgeTVector(10, 0, 0);
    limits.ConstraintT(t, KgeTVector(12, 0, 0));
    EXPECT_EQ(t, KgeTVector(11, 0, 0));
    // If the minimum is larger than the maximum, the result is the maximum.
    limits.translationMin = KgeTVector(5, 5, 5);
    limits.ClampT(t, KgeTVector(2, -3, 7));
    EXPECT_EQ(t, KgeTVector(1, 1, 1)) << "the maximum wins";

    // Scale factors are limited relative to the reference: with a reference of 2, the limits 0.5 and 1 mean 1
    // and 2. With a reference of 0, the result is 0.
    KgeSVector s;
    limits.scalingReference = KgeSVector(2, 2, 0);
    limits.scalingMin = KgeSVector(0.5);
    limits.scalingMax = KgeSVector(1.0);
    limits.ConstraintS(s, KgeSVector(4, 1, 0));
    EXPECT_EQ(s, KgeSVector(2, 1, 0));
}

TEST(Limits, ConeModeLimitsYAndZAnglesTogether)
{
    // In mode 0, each angle has its own limits. Mode 1 also limits the Y and Z angles together, to a roughly
    // elliptical cone.
    KTRSLimits limits;
    limits.rotationMin = KgeRVector(-90, -30, -60);
    limits.rotationMax = KgeRVector(90, 30, 60);
    const struct {
        int mode;
        KgeRVector in, out;
    } cases[] = {
        {0, {0, 30, 60}, {0, 30, 60}},
        // The cone reduces the Y and Z angles by the same factor.
        {1, {0, 30, 60}, {0, 24.738634, 49.477268}},
        {1, {0, -30, 60}, {0, -24.738634, 49.477268}},
        {1, {100, 0, 90}, {90, 0, 60}},
        {1, {0, 10, 10}, {0, 10, 10}},
        {1, {0, 0, 0}, {0, 0, 0}},
    };
    for (const auto& c : cases) {
        limits.coneMode = c.mode;
        KgeRVector out;
        limits.ClampR(out, c.in);
        EXPECT_EQ(out, c.out) << out.y << ' ' << out.z;
    }
}

TEST(Limits, GetRAndSetRUseAnglesRelativeToPreAndPostRotation)
{
    // `GetR` converts a rotation matrix to angles, without the pre-rotation and the post-rotation. `SetR`
    // adds both rotations again, so the result is the original matrix.
    RandomValues values;
    for (int round = 0; round < 2000; ++round) {
        KTRSLimits limits;
        limits.rotationMode = round % 2;  // `eSpheric` or `eEuler`.
        const KgeRVector pre = values.Angles();
        limits.preRotation = KgeRMatrix(pre);
        KgeOrthoAffineInverse(limits.inversePreRotation, limits.preRotation);
        limits.postRotation = KgeRMatrix(values.Angles());

        const KgeRMatrix m(values.Angles());
        KgeRVector angles;
        KgeRMatrix back;
        limits.GetR(angles, m);
        limits.SetR(back, angles);
        EXPECT_CLOSE(Block(back), Block(m), 0.0015);
        // The pre-rotation is applied first, and the post-rotation last.
        KgeRMatrix turned;
        KgeAnglesToMatrix(turned, angles,
                          limits.rotationMode == KTRSLimits::eEuler ? eKgeXYZ : eKgeSphericXYZ);
        EXPECT_CLOSE(Block(back), (Block(limits.postRotation) * Block(turned) * RotationXYZ(pre)).eval(),
                     1e-9);
    }
}

TEST(Limits, ConstraintRClampsAnglesAndSetTRSComposesTransform)
{
    KTRSLimits limits;
    limits.rotationMin = KgeRVector(-10, -20, -30);
    limits.rotationMax = KgeRVector(10, 20, 30);
    KgeRMatrix m(KgeRVector(40, 5, -50));
    limits.ConstraintR(m, m);
    EXPECT_EQ(KgeRVector(m), KgeRVector(10, 5, -30));

    // Without offsets, `SetTRS` composes a matrix from exactly these values.
    KgeAMatrix out;
    out.m[0][3] = 7;
    limits.SetTRS(out, KgeTVector(1, 2, 3), KgeRVector(), KgeSVector(2.0));
    EXPECT_EQ(KgeTVector(out), KgeTVector(1, 2, 3));
    EXPECT_EQ(KgeSVector(out), KgeSVector(2.0));
    EXPECT_EQ(out.m[0][3], 7);  // `SetTRS` doesn't change column 3.
}

TEST(Limits, GetRReturns180DegreesForReversedXAxis)
{
    // In the mode `eSpheric`, a rotation that reverses the X axis has no unique angles. `GetR` then returns
    // 180 degrees.
    KTRSLimits limits;
    limits.rotationMode = KTRSLimits::eSpheric;
    KgeRVector angles(1, 2, 3);
    KgeRMatrix reversed;  // A rotation by 180 degrees about Z.
    reversed.m[0][0] = reversed.m[1][1] = -1;
    limits.GetR(angles, reversed);
    EXPECT_EQ(angles.x, 180);
    EXPECT_EQ(angles.y, 180);
    // 2 isn't a value of ERotationMode, so `GetR` doesn't change the angles, and `SetR` ignores them.
    limits.rotationMode = 2;
    angles = KgeRVector(1, 2, 3);
    limits.GetR(angles, reversed);
    EXPECT_EQ(angles, KgeRVector(1, 2, 3));
    limits.SetR(reversed, angles);
    EXPECT_EQ(reversed.m[0][0], -1);
}
