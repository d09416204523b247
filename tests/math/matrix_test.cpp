#include "zemfilesdk/math/matrix.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

constexpr int kRounds = 3000;

static KZemMatrix Diagonal(double x, double y, double z)
{
    return KZemMatrix({0, 0, 0}, KZemVector4(0, 0, 0), {x, y, z});
}

TEST(Matrix, ProductsAndInversesMatchEigen)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        KZemMatrix a, b;
        for (int i = 0; i < 16; ++i) {
            // Every other `a` contains small integers, so that pivots are often 0 or equal.
            a.Set(i / 4, i % 4, round % 2 ? values.Below(5) - 2 : values.Number(-9, 9));
            b.Set(i / 4, i % 4, values.Number(-9, 9));
        }
        EXPECT_CLOSE(ToEigen(a * b), (ToEigen(a) * ToEigen(b)).eval(), 1e-12);
        KZemMatrix inPlace(a);
        inPlace *= inPlace;
        EXPECT_CLOSE(ToEigen(inPlace), (ToEigen(a) * ToEigen(a)).eval(), 1e-12);

        if (std::fabs(ToEigen(a).determinant()) > 1e-3) {
            const Eigen::Matrix4d inverse = ToEigen(a).inverse();
            EXPECT_CLOSE(ToEigen(a.Inverse()), inverse, 1e-10 * (1 + inverse.squaredNorm()));
        }
    }
}

TEST(Matrix, InverseOfSingularMatrixIsIdentity)
{
    KZemMatrix m;
    m.SetRow(2, KZemVector4(0, 0, 0, 0));
    EXPECT_EQ(m.Inverse(), KZemMatrix());
    m.SetRow(2, m.GetRow(1));
    EXPECT_EQ(m.Inverse(), KZemMatrix());
}

TEST(Matrix, EqualityComparesAll16Elements)
{
    KZemXMatrix affine({1, 2, 3}, {4, 5, 6}, {7, 8, 9});
    KZemMatrix m(affine);
    EXPECT_EQ(m, affine);
    // In affine matrices, this element is always 0. The difference is larger than the tolerance of 1e-6.
    m.Set(0, 3, 2e-6);
    EXPECT_NE(m, affine);
    EXPECT_NE(m, KZemMatrix(affine));
}

TEST(Matrix, MultNormalizeDividesTransformedPointByItsW)
{
    KZemMatrix m;
    m.SetColumn(3, KZemVector4(0, 0, 1, 0));              // Sets the w of transformed points to their z.
    const KZemVector4 p = m.MultNormalize({1, 2, 3, 7});  // Ignores the 7.
    EXPECT_EQ(p, KZemVector4(1. / 3, 2. / 3, 1));
    EXPECT_EQ(p.w, 1);
}

TEST(Matrix, SetTRSKeepsFirstThreeElementsOfLastColumn)
{
    // Only the last element of this column changes: `SetTRS` sets it to 1.
    KZemMatrix m;
    m.Set(2, 3, 7);
    m.Set(3, 3, 5);
    m.SetTRS({1, 2, 3}, {0, 0, 0}, {1, 1, 1});
    EXPECT_EQ(m.Get(2, 3), 7);
    EXPECT_EQ(m.Get(3, 3), 1);
}

TEST(Matrix, GetElementsMatchesQRDecomposition)
{
    // `GetElements` decomposes a matrix into translation, rotation, shear and scaling. A QR decomposition of
    // the block has the last three parts: Q is the rotation, and R contains the scaling and the shear.
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KgeAMatrix a = values.Transform();
        KZemXMatrix affine;
        affine = a;
        KZemXMatrix other;
        other = values.Transform();
        if (round % 2) {  // Adds shear.
            affine *= other;
        }
        const KZemMatrix m(affine);
        const double size = Block(m).norm();
        if (std::fabs(Block(m).determinant()) < 1e-6 * size * size * size) {
            continue;  // The matrix is almost flat, so rounding errors would be too large.
        }
        KZemVector4 t, h, s;  // Translation, shear and scaling.
        KZemQuaternion q;
        double sign = 0;
        m.GetElements(t, q, h, s, sign);

        const Eigen::HouseholderQR<Eigen::Matrix3d> qr(Block(m));
        Eigen::Matrix3d expected = qr.matrixQR().triangularView<Eigen::Upper>();
        // Scale factors are never negative, but Eigen's diagonal can be.
        for (int r = 0; r < 3; ++r) {
            if (expected(r, r) < 0) {
                expected.row(r) *= -1;
            }
        }
        Eigen::Matrix3d upper;
        upper << s.x, h.x * s.y, h.y * s.z, 0, s.y, h.z * s.z, 0, 0, s.z;
        EXPECT_CLOSE(upper, expected, 1e-9 * size);
        EXPECT_EQ(sign, Block(m).determinant() < 0 ? -1 : 1);
        EXPECT_CLOSE((sign * Eigen::Map<const Eigen::Quaterniond>(q).toRotationMatrix() * upper).eval(),
                     Block(m), 1e-8 * size);
        EXPECT_EQ(t, KZemVector4(affine.GetT()));
    }
}

TEST(Matrix, GetElementsSupportsFlatAndMirroredTransforms)
{
    // A flat transform scales objects to 0 along at least one direction. `GetElements` then leaves `sign`
    // unchanged, here at 42. Otherwise, it sets `sign` to -1 if the transform mirrors objects, and to 1 if it
    // doesn't.

    // `parent` is flat, and so are its products with `child`.
    const KZemXMatrix parent({1, 2, 3}, {40, 50, 60}, {1, 0, 1});
    const KZemXMatrix child({1, 2, 3}, {10, 20, 30}, {1, 1, 1});
    const struct {
        KZemMatrix m;
        KZemVector4 scaling;
        double sign;
        bool known;  // Whether to check the scaling and the rotation.
        KZemQuaternion q;
    } cases[] = {
        {Diagonal(2, 3, 4), {2, 3, 4}, 1, true, {0, 0, 0, 1}},
        {Diagonal(-1, 1, 1), {1, 1, 1}, -1, true, {1, 0, 0, 0}},
        {Diagonal(2, 0, 4), {2, 0, 4}, 42, true, {0, 0, 0, 1}},
        {Diagonal(0, 0, 0), {0, 0, 0}, 42, true, {0, 0, 0, 1}},
        {KZemMatrix(parent * child), {}, 42, false, {}},
        {KZemMatrix(child * parent),
         {1, 0, 1},
         42,
         true,
         (child * KZemXMatrix({}, {40, 50, 60}, {1, 1, 1})).GetQ()},
    };
    for (const auto& c : cases) {
        KZemVector4 t, h, s;  // Translation, shear and scaling.
        KZemQuaternion q;
        double sign = 42;
        c.m.GetElements(t, q, h, s, sign);
        EXPECT_EQ(sign, c.sign);
        // Dividing rounding errors by a scale factor close to 0 would result in a huge shear.
        EXPECT_LT(h.Length(), 1000) << "the shear was calculated from rounding errors";
        ExpectRotation(Eigen::Map<const Eigen::Quaterniond>(q).toRotationMatrix());
        if (c.known) {
            EXPECT_EQ(s, c.scaling);
            EXPECT_EQ(q, c.q);
        }
    }
}
