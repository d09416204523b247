#include "zemfilesdk/math/kernels.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

constexpr int kRounds = 5000;

TEST(Kernels, MatrixProductsMatchEigenAndCanOverwriteTheirInput)
{
    // `product` is the tested function, and `expected` calculates the same product with Eigen. `size` is 4 to
    // compare the complete matrices, or 3 to compare only their rotation and scaling.
    using Product = void (*)(double*, const double*, const double*);
    const struct {
        const char* name;
        Product product;
        Eigen::Matrix4d (*expected)(const Eigen::Matrix4d& a, const Eigen::Matrix4d& b);
        int size;
    } cases[] = {
        {"affine", KgeAffineMult, [](auto& a, auto& b) { return Eigen::Matrix4d(a * b); }, 4},
        {"general", KgeMatrixMult, [](auto& a, auto& b) { return Eigen::Matrix4d(a * b); }, 4},
        {"rotation", KgeRotationMult,
         [](auto& a, auto& b) {
             Eigen::Matrix4d result = a;
             result.topLeftCorner<3, 3>() =
                 a.template topLeftCorner<3, 3>() * b.template topLeftCorner<3, 3>();
             return result;
         },
         3},
        {"transposed rotation", KgeRotationMultTranspose,
         [](auto& a, auto& b) {
             Eigen::Matrix4d result = a;
             result.topLeftCorner<3, 3>() =
                 a.template topLeftCorner<3, 3>().transpose() * b.template topLeftCorner<3, 3>();
             return result;
         },
         3},
    };
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeAMatrix a = values.Transform();
        const KgeAMatrix b = values.Transform();
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name);
            const Eigen::MatrixXd expected =
                c.expected(ToEigen(a), ToEigen(b)).topLeftCorner(c.size == 4 ? 4 : 3, c.size);
            const double tolerance = 1e-13 * ToEigen(a).norm() * ToEigen(b).norm();
            // Write the product to another matrix, to the first factor, and to the second factor.
            KgeAMatrix apart, first(a), second(b);
            c.product(apart, a, b);
            c.product(first, first, b);
            c.product(second, a, second);
            for (const KgeAMatrix* out : {&apart, &first, &second}) {
                EXPECT_CLOSE(ToEigen(*out).topLeftCorner(expected.rows(), expected.cols()), expected,
                             tolerance);
            }
        }
    }
}

TEST(Kernels, InverseTransformsMatchEigenAndCanOverwriteTheirInput)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeAMatrix m = values.Transform();
        const KgeAMatrix other = values.Transform();
        const Eigen::Matrix4d expected = ToEigen(m).inverse();
        const double tolerance = 1e-11 * expected.norm();

        // Write the inverse to another matrix, and then to the input itself.
        KgeAMatrix inverse, inPlace(m);
        KgeOrthoAffineInverse(inverse, m);
        EXPECT_CLOSE(ToEigen(inverse), expected, tolerance);
        KgeOrthoAffineInverse(inPlace, inPlace);
        EXPECT_CLOSE(ToEigen(inPlace), expected, tolerance);

        // `KgeAffineMultOrthoInverse` multiplies the inverse of `m` by `other`. Write the product to another
        // matrix, to the first factor, and to the second factor.
        const Eigen::Matrix4d product = expected * ToEigen(other);
        KgeAMatrix apart, first(m), second(other);
        KgeAffineMultOrthoInverse(apart, m, other);
        KgeAffineMultOrthoInverse(first, first, other);
        KgeAffineMultOrthoInverse(second, m, second);
        for (const KgeAMatrix* out : {&apart, &first, &second}) {
            EXPECT_CLOSE(ToEigen(*out), product, tolerance * ToEigen(other).norm());
        }

        // `KgeAffineInverse` supports transforms with shear too.
        KgeAMatrix sheared;
        KgeAffineMult(sheared, m, other);
        const Eigen::Matrix4d shearedInverse = ToEigen(sheared).inverse();
        if (KgeAffineInverse(inverse, sheared)) {
            // Scale the tolerance: if the transform is almost flat, its inverse has very large elements.
            EXPECT_CLOSE((ToEigen(inverse) * ToEigen(sheared)).eval(), Eigen::Matrix4d::Identity().eval(),
                         1e-13 * shearedInverse.norm() * ToEigen(sheared).norm());
        }
    }
}

TEST(Kernels, KgeAffineInverseInvertsTinyScalingButNotFlatTransforms)
{
    // `regular` is whether the function can invert the transform. A scale factor of 0 makes the transform
    // flat, so it has no inverse. A scaling of 1e-104 is too tiny even for this function: the determinant is
    // too small to divide by.
    const struct {
        KgeSVector scale;
        bool regular;
    } cases[] = {
        {KgeSVector(0.00046), true}, {KgeSVector(1e-20), true}, {KgeSVector(1e-104), false},
        {{1e-3, 1, 1e3}, true},      {{1, 0, 1}, false},        {{0, 0, 0}, false},
    };
    for (const auto& c : cases) {
        const KgeAMatrix m({1, 2, 3}, KgeRVector(10, 20, 30), c.scale);
        KgeAMatrix inverse;
        EXPECT_EQ(KgeAffineInverse(inverse, m), c.regular) << c.scale.x;
        // If there is no inverse, the output remains the identity.
        KgeAffineMult(inverse, inverse, m);
        EXPECT_CLOSE(ToEigen(inverse), c.regular ? Eigen::Matrix4d::Identity().eval() : ToEigen(m), 1e-9);
    }
    // A flat transform stays flat if it is rotated.
    KgeAMatrix flat({1, 2, 3}, KgeRVector(10, 20, 30), KgeSVector(1, 0, 1));
    KgeAffineMult(flat, KgeAMatrix(KgeRVector(40, 50, 60)), flat);
    KgeAMatrix inverse;
    EXPECT_FALSE(KgeAffineInverse(inverse, flat));
}

TEST(Kernels, KgeOrthoAffineInverseOfFlatTransformRestoresOtherTwoAxes)
{
    // The scale factor of Y is 0, so Y coordinates are lost. The inverse restores X and Z.
    const KgeAMatrix m({1, 2, 3}, KgeRVector(10, 20, 30), KgeSVector(2, 0, 4));
    KgeAMatrix inverse;
    KgeOrthoAffineInverse(inverse, m);
    KgeAffineMult(inverse, inverse, m);
    const Eigen::Vector4d kept(1, 0, 1, 1);
    EXPECT_CLOSE(ToEigen(inverse), Eigen::Matrix4d(kept.asDiagonal()), 1e-12);
}

TEST(Kernels, QuaternionConversionsAndProductsMatchRotationMatrices)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeRMatrix m(values.Angles());
        const KgeRMatrix other(values.Angles());
        // Converting a rotation matrix results in a quaternion of length 1.
        KgeQuaternion q(m);
        const KgeQuaternion p(other);
        const Eigen::Map<const Eigen::Quaterniond> mapped(q);
        EXPECT_NEAR(mapped.norm(), 1, 1e-9);
        EXPECT_CLOSE(mapped.toRotationMatrix(), Block(m), 1e-9);

        // The product of quaternions combines their rotations.
        KgeQuaternionMult(q, q, p);
        EXPECT_CLOSE(mapped.toRotationMatrix(), (Block(m) * Block(other)).eval(), 1e-9);
        // Neither the length nor the sign of a quaternion changes its rotation.
        for (double& component : {std::ref(q.x), std::ref(q.y), std::ref(q.z), std::ref(q.w)})
            component *= -7;
        EXPECT_CLOSE(Block(KgeRMatrix(q)), (Block(m) * Block(other)).eval(), 1e-9);
    }
    // A quaternion of length 0 is converted to the identity.
    EXPECT_CLOSE(Block(KgeRMatrix(KgeQuaternion(0, 0, 0, 0))), Eigen::Matrix3d::Identity().eval(), 0);
}

TEST(Kernels, TinyAndHugeQuaternionsAreConvertedToRotationMatrix)
{
    // These quaternions are rotations by 90 degrees about Z. The squares of their components are too small or
    // too large for exact calculations.
    for (const double size : {5e-324, 1e-160, 1e160, 1e308}) {
        EXPECT_CLOSE(Block(KgeRMatrix(KgeQuaternion(0, 0, size, size))), Rotation(90, 2), 1e-15) << size;
    }
}

TEST(Kernels, RotationsBy180AndMinus180DegreesHaveSameQuaternion)
{
    // Each rotation has two quaternions, `q` and `-q`. For 180 and -180 degrees, w is 0, and the result is
    // the quaternion with a positive x, y or z.
    const struct {
        KgeRVector angles;
        Eigen::Vector4d q;
    } cases[] = {
        {{180, 0, 0}, {1, 0, 0, 0}},
        {{-180, 0, 0}, {1, 0, 0, 0}},
        {{0, 180, 0}, {0, 1, 0, 0}},
        {{0, -180, 0}, {0, 1, 0, 0}},
        {{0, 0, 180}, {0, 0, 1, 0}},
        {{0, 0, -180}, {0, 0, 1, 0}},
        // For these angles, w is positive.
        {{0, 0, 179.99}, {0, 0, 1, 0.0000872665}},
        {{0, 0, 180.01}, {0, 0, -1, 0.0000872665}},
    };
    for (const auto& c : cases) {
        const KgeQuaternion q{KgeRMatrix(c.angles)};
        EXPECT_CLOSE(Eigen::Map<const Eigen::Vector4d>(q), c.q, 1e-8);
    }
}

TEST(Kernels, GetQuaternionFromPositionToPositionFindsShortestRotation)
{
    // The rotation about (0, 0, 0) moves the point `from` into the direction of the point `to`.
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeTVector from = values.Point();
        const KgeTVector to = values.Point();
        KgeQuaternion q;
        GetQuaternionFromPositionToPosition(q, from, to);
        const auto expected = Eigen::Quaterniond::FromTwoVectors(Eigen::Map<const Eigen::Vector3d>(from),
                                                                 Eigen::Map<const Eigen::Vector3d>(to));
        EXPECT_CLOSE(Eigen::Map<const Eigen::Quaterniond>(q).normalized().coeffs(), expected.coeffs(), 1e-9);

        // This overload rotates about the point `origin` instead.
        const double origin[] = {1, 2, 3};
        const double movedFrom[] = {from.x + 1, from.y + 2, from.z + 3};
        const double movedTo[] = {to.x + 1, to.y + 2, to.z + 3};
        GetQuaternionFromPositionToPosition(q, origin, movedFrom, movedTo);
        EXPECT_CLOSE(Eigen::Map<const Eigen::Quaterniond>(q).normalized().coeffs(), expected.coeffs(), 1e-7);
    }
    // Opposite directions have no single shortest rotation, so all components are 0.
    KgeQuaternion opposite;
    GetQuaternionFromPositionToPosition(opposite, KgeTVector(3, 4, 0), KgeTVector(-6, -8, 0));
    EXPECT_EQ(Eigen::Map<const Eigen::Vector4d>(opposite).norm(), 0);
}

TEST(Kernels, KgeCompleteRotationReplacesAxesOfLengthZero)
{
    // If an object is scaled to 0 along an axis, this axis of its matrix is lost. `KgeCompleteRotation` finds
    // new directions for such axes, and keeps the others.
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeRMatrix whole(values.Angles());
        const int missing = round % 8;  // Each bit represents an axis that is set to 0.
        KgeRMatrix m(whole);
        for (int r = 0; r < 3; ++r) {
            if (missing >> r & 1) {
                m.m[r][0] = m.m[r][1] = m.m[r][2] = 0;
            }
        }
        KgeCompleteRotation(m);
        ExpectRotation(Block(m));
        for (int r = 0; r < 3; ++r) {
            if (!(missing >> r & 1)) {
                EXPECT_CLOSE(Block(m).col(r), Block(whole).col(r), 1e-12);
            }
        }
        // A single missing axis follows from the other two.
        if (missing == 1 || missing == 2 || missing == 4) {
            EXPECT_CLOSE(Block(m), Block(whole), 1e-9);
        }
    }
    // Only the X axis is left, at (1, 0, 0), so the result is the identity.
    KgeRMatrix unturned;
    unturned.m[1][1] = unturned.m[2][2] = 0;
    KgeCompleteRotation(unturned);
    EXPECT_CLOSE(Block(unturned), Eigen::Matrix3d::Identity().eval(), 0);

    // The Z axis is missing, and the Y axis is replaced too, since it is opposite to the X axis.
    KgeRMatrix parallel;
    parallel.m[1][0] = -1;
    parallel.m[1][1] = parallel.m[2][2] = 0;
    KgeCompleteRotation(parallel);
    ExpectRotation(Block(parallel));
}
