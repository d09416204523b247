#include "zemfilesdk/math/affine_matrix.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

constexpr int kRounds = 2000;

static KZemXMatrix Affine(const KgeAMatrix& m)
{
    KZemXMatrix result;
    result = m;
    return result;
}

static Eigen::Vector4d Column(const KZemVector4& v)
{
    return Eigen::Map<const Eigen::Vector4d>(v);
}

TEST(AffineMatrix, ScalesThenRotatesThenTranslates)
{
    const KZemXMatrix m({1, 2, 3}, {0, 0, 90}, {2, 2, 2});
    // (1, 0, 0) is scaled to (2, 0, 0), rotated to (0, 2, 0) and moved to (1, 4, 3).
    EXPECT_CLOSE(Column(m.MultT({1, 0, 0})), Eigen::Vector4d(1, 4, 3, 0), 1e-15);
}

TEST(AffineMatrix, ProductAndInverseMatchEigen)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KZemXMatrix a = Affine(values.Transform());
        const KZemXMatrix b = Affine(values.Transform());
        const KZemVector4 point(values.Point());
        // The Eigen library calculates the expected results.
        const Eigen::Matrix4d expected = ToEigen(a) * ToEigen(b);
        const double size = ToEigen(a).norm() * ToEigen(b).norm();
        EXPECT_CLOSE(ToEigen(a * b), expected, 1e-14 * size);
        EXPECT_CLOSE(Column((a * b).MultT(point)).head<3>(), (expected * Column(point)).head<3>(),
                     1e-12 * size);
        // `*=` changes the matrix itself, and can also multiply it by itself.
        KZemXMatrix inPlace(a);
        inPlace *= b;
        EXPECT_CLOSE(ToEigen(inPlace), expected, 1e-14 * size);
        inPlace = b;
        inPlace *= inPlace;
        EXPECT_CLOSE(ToEigen(inPlace), (ToEigen(b) * ToEigen(b)).eval(), 1e-12 * size * size);

        const Eigen::Matrix4d inverse = Eigen::Affine3d(ToEigen(a)).inverse().matrix();
        EXPECT_CLOSE(ToEigen(a.Inverse()), inverse, 1e-11 * inverse.norm());
    }
    // With a scale factor of 0, there is no inverse, and the function returns the identity matrix.
    EXPECT_EQ(KZemXMatrix({1, 2, 3}, {10, 20, 30}, {1, 0, 1}).Inverse(), KZemXMatrix());
}

TEST(AffineMatrix, TranslationRotationAndScaleOfMatrixDescribeSameTransform)
{
    RandomValues values;
    for (int round = 0; round < kRounds; ++round) {
        const KZemVector4 t(values.Point());
        const KgeRVector r = values.Angles();
        const KgeSVector s = values.Scale();
        KZemXMatrix m(t, {r.x, r.y, r.z}, {s.x, s.y, s.z});
        const KZemXMatrix whole(m);
        EXPECT_EQ(m.GetT(), t);
        EXPECT_CLOSE(Column(m.GetS()).cwiseAbs().head<3>(), Eigen::Map<const Eigen::Vector3d>(s).cwiseAbs(),
                     1e-9);
        // Set the matrix to its own translation, rotation and scale. The transform must stay the same.
        m.SetTRS(m.GetT(), m.GetR(), m.GetS());
        const double tolerance = 0.0015 * ToEigen(whole).topLeftCorner<3, 3>().norm();
        EXPECT_CLOSE(ToEigen(m), ToEigen(whole), tolerance);
        m.SetQ(whole.GetQ());
        EXPECT_CLOSE(ToEigen(m), ToEigen(whole), tolerance);
        m.SetT({7, 8, 9});
        EXPECT_EQ(m.GetT(), KZemVector4(7, 8, 9));
        EXPECT_CLOSE(Column(m.GetS()), Column(whole.GetS()), 1e-9 * tolerance + 1e-9);
    }
    // If only the X scale is negative, `GetS` returns three negative factors. `GetR` returns a rotation that
    // makes up for the difference.
    const KZemXMatrix mirror({0, 0, 0}, {0, 0, 0}, {-1, 1, 1});
    EXPECT_EQ(mirror.GetS(), KZemVector4(-1, -1, -1));
    EXPECT_EQ(mirror.GetR(), KZemVector4(-180, 0, 0));
}

TEST(AffineMatrix, SetTKeepsScaleOfZeroAndSetSReplacesIt)
{
    // With a scale factor of 0, a matrix has lost the direction of an axis. If `SetS` then sets another
    // scale, the matrix must still contain a valid rotation.
    for (const KZemVector4& scale : {KZemVector4(0, 0, 0), KZemVector4(2, 0, 3), KZemVector4(0, 0, 3)}) {
        KZemXMatrix m({1, 2, 3}, {10, 20, 30}, scale);
        m.SetT({4, 5, 6});
        EXPECT_EQ(m.GetS(), scale);
        m.SetS({2, 2, 2});
        EXPECT_EQ(m.GetS(), KZemVector4(2, 2, 2)) << "the scale of 0 wasn't replaced";
        // Without the scale of 2, the matrix is a rotation.
        ExpectRotation(Block(m * 0.5));
        // If only one factor was 0, the rotation is still the original one.
        if (scale.x != 0) {
            EXPECT_EQ(m.GetR(), KZemVector4(10, 20, 30));
        }
    }
}

TEST(AffineMatrix, OnlyInPlaceOperationsKeepUnusedElementsOfFourthColumn)
{
    const auto column = [](const KZemXMatrix& m) {
        const KZemVector4 c = m.GetColumn(3);
        return std::vector<double>{c.x, c.y, c.z, c.w};
    };
    using Four = std::vector<double>;
    KZemXMatrix m({1, 2, 3}, {0, 0, 0}, {1, 1, 1});
    // The fourth column becomes (5, 6, 7, 8). Transforms don't use its first three elements.
    for (int r = 0; r < 4; ++r) m[r][3] = r + 5;

    // These operations return a new matrix, in which the three elements are 0.
    EXPECT_EQ(column(KZemXMatrix(m)), (Four{0, 0, 0, 8}));
    EXPECT_EQ(column(m * m), (Four{0, 0, 0, 1}));
    EXPECT_EQ(column(m.Inverse()), (Four{0, 0, 0, 1}));
    EXPECT_EQ(column(-m), (Four{0, 0, 0, -8}));
    // The comparison ignores the fourth column.
    EXPECT_EQ(m, KZemXMatrix({1, 2, 3}, {0, 0, 0}, {1, 1, 1})) << "the fourth column was compared";
    // These operations change the matrix itself, and keep the elements.
    m.SetR({0, 0, 9});
    m *= m;
    m *= 2.0;
    EXPECT_EQ(column(m), (Four{5, 6, 7, 8}));
    // An assignment copies only the last element of the column.
    KZemXMatrix target;
    target[0][3] = 9;
    target = m;
    EXPECT_EQ(column(target), (Four{9, 0, 0, 8}));
    m.SetTRS({1, 2, 3}, {0, 0, 0}, {1, 1, 1});
    EXPECT_EQ(column(m), (Four{5, 6, 7, 1}));
    // `Transpose` moves the fourth column to the fourth row.
    EXPECT_EQ(m.Transpose().GetRow(3), KZemVector4(5, 6, 7));
    EXPECT_EQ(column(m.Transpose()), (Four{1, 2, 3, 1}));
}

TEST(AffineMatrix, MultiplyingByNumberRemovesTranslationUnlessInPlace)
{
    // `*` and `/` return a matrix without translation, but `*=` keeps the translation.
    KZemXMatrix m({5, 5, 5}, {0, 0, 0}, {1, 1, 1});
    EXPECT_EQ((m * 2).GetT(), KZemVector4(0, 0, 0));
    EXPECT_EQ((m / 2).GetS(), KZemVector4(0.5, 0.5, 0.5));
    m *= 2;
    EXPECT_EQ(m.GetT(), KZemVector4(5, 5, 5));
    EXPECT_EQ(m.GetS(), KZemVector4(2, 2, 2));
}

TEST(AffineMatrix, MultRAndMultQCombineRotationsAndMultSCombinesScales)
{
    // `MultR` returns the angles of the combined rotation, `MultS` the combined scale, and `MultQ` the
    // quaternion of the combined rotation.
    const KZemXMatrix m({1, 2, 3}, {0, 0, 90}, {2, 3, 4});
    EXPECT_EQ(m.MultR({0, 0, 30}),
              KZemVector4(KZemXMatrix(m * KZemXMatrix({}, {0, 0, 30}, {1, 1, 1})).GetR()));
    EXPECT_EQ(m.MultS({5, 6, 7}), KZemVector4(10, 18, 28));
    const KZemXMatrix turn({}, {0, 0, 90}, {1, 1, 1});
    // Two rotations by 90 degrees are a rotation by 180 degrees about Z.
    EXPECT_EQ(turn.MultQ(turn.GetQ()), KZemQuaternion(0, 0, 1, 0));
}

TEST(AffineMatrix, RotationCanBeSetByAnglesOrQuaternion)
{
    const KZemXMatrix expected({1, 2, 3}, {10, 20, 30}, {4, 5, 6});
    KZemXMatrix m({7, 8, 9}, {40, 50, 60}, {2, 2, 2});
    // `CreateKZemXMatrixRotation` sets the rotation by angles. It keeps the translation, but removes the
    // scale.
    m.CreateKZemXMatrixRotation(10, 20, 30);
    EXPECT_CLOSE(ToEigen(m), ToEigen(KZemXMatrix({7, 8, 9}, {10, 20, 30}, {1, 1, 1})), 1e-15);
    // `SetTQS` sets the translation, the rotation as a quaternion, and the scale.
    m.SetTQS({1, 2, 3}, expected.GetQ(), {4, 5, 6});
    EXPECT_CLOSE(ToEigen(m), ToEigen(expected), 1e-14);
}

TEST(AffineMatrix, V2MConvertsAnglesToMatrixAndM2VConvertsThemBack)
{
    for (int order = eEulerXYZ; order <= eSphericXYZ; ++order) {
        const KZemVector4 angles(10, 20, 30);
        KZemXMatrix m({1, 2, 3}, {4, 5, 6}, {7, 8, 9});
        // V2M replaces the whole transform with a rotation.
        KZemXMatrix::V2M(m, angles, static_cast<ERotationOrder>(order));
        EXPECT_EQ(m.GetT(), KZemVector4(0, 0, 0));
        // M2V ignores the scale of 3, and doesn't change the fourth element, 42.
        KZemVector4 back(0, 0, 0, 42);
        KZemXMatrix::M2V(back, m * 3, static_cast<ERotationOrder>(order));
        EXPECT_EQ(back, angles) << order;
        EXPECT_EQ(back.w, 42);
    }
}
