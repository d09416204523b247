#include "zemfilesdk/math/xform.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

TEST(XForm, MatrixAnglesAndQuaternionAgreeAfterEachChange)
{
    // The rotation of a `KgeXForm` can be set and read as a matrix, as angles and as a quaternion. After each
    // random change, all three must describe the same rotation.
    RandomValues values;
    KgeXForm form;
    Eigen::Matrix4d expected = Eigen::Matrix4d::Identity();
    const auto turnTo = [&expected](const Eigen::Matrix3d& block) { expected.topLeftCorner<3, 3>() = block; };
    for (int round = 0; round < 20'000; ++round) {
        const KgeRVector angles = values.Angles();
        const KgeTVector point = values.Point();
        const KgeAMatrix other(point, angles);
        switch (values.Below(9)) {
            case 0:
                form.SetR(angles);
                turnTo(RotationXYZ(angles));
                break;
            case 1:
                form.SetQ(KgeQuaternion(angles));
                turnTo(RotationXYZ(angles));
                break;
            case 2:
                form.SetM(other);
                expected = ToEigen(other);
                break;
            case 3:
                form.SetR(angles, 10);  // The rotation order ZYX, so `angles.x` is about Z.
                turnTo(Rotation(angles.z, 0) * Rotation(angles.y, 1) * Rotation(angles.x, 2));
                break;
            case 4:
                form.SetT(point);
                expected.col(3).head<3>() = Eigen::Map<const Eigen::Vector3d>(point);
                break;
            case 5:
                form *= KgeXForm(point, angles);
                expected = ToEigen(other) * expected;
                break;
            case 6:
                form /= KgeXForm(point, KgeQuaternion(angles));
                expected = ToEigen(other).inverse() * expected;
                break;
            case 7:
                form *= form;
                expected = expected * expected;
                break;
            case 8: {
                const KgeRVector before = form.GetR();
                form.SetRY(angles.y);
                turnTo(RotationXYZ(KgeRVector(before.x, angles.y, before.z)));
                break;
            }
        }
        // Start with a random getter: the first one converts the rotation, and the others can use its result.
        const int order = values.Below(3);
        for (int i = 0; i < 3; ++i) {
            switch ((order + i) % 3) {
                case 0:
                    EXPECT_CLOSE(ToEigen(form.GetM()), expected, 0.01);
                    break;
                case 1:
                    EXPECT_CLOSE(Block(KgeRMatrix(form.GetQ())), Block(expected.data()), 0.01);
                    break;
                case 2:
                    EXPECT_CLOSE(RotationXYZ(form.GetR()), Block(expected.data()), 0.01);
                    break;
            }
        }
        if (HasFailure()) {
            FAIL() << "in round " << round;
        }
        if (expected.norm() > 1e3 || round % 50 == 0) {
            form.Init();
            expected.setIdentity();
        }
    }
}

TEST(XForm, SettingOneAngleKeepsTheOtherTwo)
{
    const KgeRVector angles(10, 20, 30);
    // All three have the same rotation. It is created from angles, from a matrix and from a quaternion.
    const KgeXForm forms[] = {KgeXForm(angles), KgeXForm(KgeAMatrix(angles)),
                              KgeXForm(KgeTVector(), KgeQuaternion(angles))};
    for (KgeXForm form : forms) {
        form.SetRX(40);
        EXPECT_EQ(form.GetR(), KgeRVector(40, 20, 30));
        form.SetQ(KgeQuaternion(angles));
        form.SetRZ(50);
        EXPECT_EQ(form.GetR(), KgeRVector(10, 20, 50));
    }
}

TEST(KernelTypes, AssignmentsCopyOnlyElementsThatTheTypeUses)
{
    // Elements that a type doesn't use keep their old values. For the matrices, these are the elements of
    // the identity. The elements of `values` are 1 to 16, row by row.
    double values[4][4];
    for (int i = 0; i < 16; ++i) values[i / 4][i % 4] = i + 1;

    KgeAMatrix affine;
    affine = values;
    EXPECT_EQ(affine.m[0][3], 0);
    EXPECT_EQ(affine.m[3][3], 16);
    KgeRMatrix rotation;
    rotation = values;
    EXPECT_EQ(rotation.m[2][2], 11);
    EXPECT_EQ(rotation.m[3][0], 0);
    KgeTMatrix translation;
    translation = values;
    EXPECT_EQ(translation.m[3][2], 15);
    EXPECT_EQ(translation.m[0][1], 0);
    KgeSMatrix scaling;
    scaling = values;
    EXPECT_EQ(scaling.m[1][1], 6);
    EXPECT_EQ(scaling.m[3][0], 0);
    // These vectors have four components, but the assignments change only x, y and z.
    KgeTVector vector;
    vector.w = 9;
    vector = values[0];
    EXPECT_EQ(vector.z, 3);
    EXPECT_EQ(vector.w, 9);
    KgVector direction(1, 0, 0, 5);
    direction *= KgVector(0, 1, 0);  // The cross product.
    EXPECT_TRUE(direction == KgVector(0, 0, 1));
    EXPECT_EQ(direction.w, 5);
}

TEST(KernelTypes, KgeSVectorOfMirroringMatrixIsNegative)
{
    // If a matrix mirrors objects, `KgeSVector` gets three negative scale factors, whichever axis was
    // mirrored. `KgeSMatrix` gets positive ones.
    const KgeAMatrix mirror(KgeTVector(), KgeRVector(10, 20, 30), KgeSVector(-2, 3, 4));
    EXPECT_EQ(KgeSVector(mirror), KgeSVector(-2, -3, -4));
    EXPECT_EQ(KgeSVector(KgeSMatrix(mirror.m)), KgeSVector(2, 3, 4));
    // Mirroring along Y is the same as mirroring along all three axes and rotating by 180 degrees about Y.
    // The XYZ angles of this rotation are (180, 0, 180). Here, X is -180 instead, which is the same angle.
    EXPECT_EQ(KgeRVector(KgeAMatrix(KgeSVector(1, -1, 1))).x, -180);
}

TEST(KernelTypes, AnglesOfTheSameRotationAreEqual)
{
    // Each rotation has a second set of XYZ angles: (x + 180, 180 - y, z + 180). Both sets count as
    // equal, and the tolerance is 1e-6.
    const KgeRVector angles(10, 20, 30);
    const struct {
        KgeRVector other;
        bool equal;
    } cases[] = {{{190, 160, 210}, true},
                 {{10, 20, 30.0000005}, true},
                 {{10, 20, 31}, false},
                 {{190, 160, 30}, false}};
    for (const auto& c : cases) EXPECT_EQ(angles == c.other, c.equal) << c.other.z;
}
