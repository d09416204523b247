#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/math/reference.h"
#include "zemfilesdk/animation/transform.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kOrders[] = {0, 2, 4, 6, 8, 10};

Eigen::Matrix3d GetRotation(const KQDRotationOrder& order, const KgeRVector& angles)
{
    Eigen::Matrix3d turns = Eigen::Matrix3d::Identity();
    for (int i = 0; i < 3; ++i) turns = Rotation(angles[order.GetAxes()[i]], order.GetAxes()[i]) * turns;
    return turns;
}

Eigen::Affine3d Move(const KgeTVector& by)
{
    return Eigen::Affine3d(Eigen::Translation3d(by[0], by[1], by[2]));
}

KgeSMatrix Diagonal(const KgeSVector& scale)
{
    return {scale.x, scale.y, scale.z};
}

KgeTVector Get(void (KQDTransform::*getter)(KgeTVector&) const, const KQDTransform& transform)
{
    KgeTVector value;
    (transform.*getter)(value);
    return value;
}

bool IsFinite(const double* m)
{
    return std::all_of(m, m + 16, [](double value) { return std::isfinite(value); });
}

/// The local and global matrices of a node without a translation, calculated in the same way as in a scene.
struct Node {
    Node(KQDTransform& transform, const Node* parent, const KgeRVector& angles, const KgeSVector& scale)
        : mScale(scale)
    {
        transform.DoF2LRM(mLRM, angles);
        mLSM = Diagonal(scale);
        mGRM = mLRM;
        mGSM = mLSM;
        if (parent) {
            KgeRotationMult(mGRM, parent->mGRM, mLRM);
            transform.LSM2GSM(mGSM, parent->mGSM, mLSM, mLRM, parent->mScale);
        }
        transform.GTRSM2GX(mGX, {}, mGRM, mGSM);
    }

    Eigen::Matrix3d GetLocal() const { return Block(mLRM) * Block(mLSM); }

    KgeSVector mScale;
    KgeRMatrix mLRM, mGRM;
    KgeSMatrix mLSM, mGSM;
    KgeAMatrix mGX;
};

}  // namespace

TEST(RotationOrder, AnglesNearestToReferenceDescribeSameRotation)
{
    // `V2VRef` can replace angles with others that describe the same rotation and are closer to its last
    // argument. `V2M` converts angles to a matrix.
    RandomValues values;
    for (int code = eKgeXYZ; code <= eKgeSphericXYZ; ++code) {
        const KQDRotationOrder order(code);
        for (int i = 0; i < 200; ++i) {
            const KgeRVector angles = values.Angles();
            KgeRVector nearest;
            order.V2VRef(nearest, angles, values.Angles());
            KgeRMatrix before, after;
            order.V2M(before, angles);
            order.V2M(after, nearest);
            EXPECT_TRUE(Block(after).isApprox(Block(before), 1e-6)) << "order " << code;
        }
    }
}

TEST(Transform, LimitsClampValuesToEnabledMinimumsAndMaximums)
{
    KQDLimit limit;
    // The minimum of Y is above its maximum, which then takes precedence.
    limit.SetMin(-1, 5, -1);
    limit.SetMax(1, 2, 1);
    const auto apply = [&](const KgeTVector& in) {
        KgeTVector out;
        limit.Apply(out, in);
        return std::vector<double>(&out[0], &out[0] + 3);
    };
    // No minimum or maximum is enabled yet.
    limit.SetActive(true);
    EXPECT_THAT(apply({-9, 9, 9}), testing::ElementsAre(-9, 9, 9));
    limit.SetXMinEnable(true);
    limit.SetYMinEnable(true);
    limit.SetYMaxEnable(true);
    limit.SetZMaxEnable(true);
    limit.SetActive(false);  // Has no effect on `Apply`.
    EXPECT_THAT(apply({-9, 3, 9}), testing::ElementsAre(-1, 2, 1));
    EXPECT_THAT(apply({9, 3, -9}), testing::ElementsAre(9, 2, -9));
    // Y is fixed, because its minimum isn't below its maximum.
    EXPECT_FALSE(limit.GetXCenterEnable());
    EXPECT_TRUE(limit.GetYCenterEnable());
}

TEST(Transform, LocalTransformCombinesPivotsOffsetsAndRotations)
{
    // Compares the local transform of a node with the product of all its parts. In the names, R is rotation
    // and S scaling: `SetRPivot` sets the rotation pivot. "DoF" means the animated values. `lt` is the local
    // translation, `lrm` the local rotation matrix and `lsm` the local scaling matrix.
    RandomValues values;
    for (int i = 0; i < 3000; ++i) {
        KQDTransform transform;
        const auto maybe = [&](const KgeTVector& value) { return i % 3 ? value : KgeTVector(); };
        transform.SetROffset(maybe(values.Point()));
        transform.SetRPivot(values.Below(2) ? values.Point() : KgeTVector());
        transform.SetSOffset(maybe(values.Point()));
        transform.SetSPivot(values.Below(2) ? values.Point() : KgeTVector());
        const KgeRVector pre = values.Below(3) ? values.Angles() : KgeRVector();
        const KgeRVector post = values.Below(3) ? values.Angles() : KgeRVector();
        transform.SetPreRM(pre);
        transform.SetPostRM(post);
        // An active rotation limit enables the rotation order, the pre-rotation and the post-rotation.
        transform.GetRotationLimit().SetActive(true);
        KQDRotationOrder& order = transform.GetRotationSpace().GetRotationOrder();
        order.SetOrder(kOrders[values.Below(6)]);

        const KgeTVector move = values.Point();
        const KgeRVector angles = values.Angles();
        const KgeSVector scale = values.Scale();
        const KgeSMatrix lsm = Diagonal(scale);
        KgeRMatrix lrm;
        KgeTVector lt;
        KgeAMatrix gx;
        transform.DoF2LRM(lrm, angles);
        transform.DoF2LT(lt, move, lrm, lsm);
        transform.GTRSM2GX(gx, lt, lrm, lsm);

        const Eigen::Affine3d rPivot = Move(Get(&KQDTransform::GetRPivot, transform));
        const Eigen::Affine3d sPivot = Move(Get(&KQDTransform::GetSPivot, transform));
        const Eigen::Affine3d turn(RotationXYZ(pre) * GetRotation(order, angles) *
                                   RotationXYZ(post).transpose());
        const Eigen::Affine3d expected = Move(move) * Move(Get(&KQDTransform::GetROffset, transform)) *
                                         rPivot * turn * rPivot.inverse() *
                                         Move(Get(&KQDTransform::GetSOffset, transform)) * sPivot *
                                         Eigen::Scaling(scale.x, scale.y, scale.z) * sPivot.inverse();
        EXPECT_CLOSE(ToEigen(gx), expected.matrix(), 1e-9 * expected.matrix().cwiseAbs().maxCoeff());

        // The translation and the angles can be calculated from the result.
        KgeTVector moveAgain;
        transform.LT2DoF(moveAgain, lt, lrm, lsm);
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(moveAgain[c], move[c], 1e-9 * (1 + std::abs(lt[c])));
        KgeRVector anglesAgain;
        KgeRMatrix lrmAgain;
        transform.LRM2DoF(anglesAgain, lrm);
        transform.DoF2LRM(lrmAgain, anglesAgain);
        EXPECT_CLOSE(Block(lrmAgain), Block(lrm), order.GetOrder() == eKgeXYZ ? 2e-3 : 1e-7);
    }
}

TEST(Transform, RotationSpaceAppliesOnlyIfRotationIsActive)
{
    KQDTransform transform;
    transform.SetPreRM({10, 20, 30});
    transform.SetPostRM({40, 50, 60});
    transform.GetRotationSpace().GetRotationOrder().SetOrder(10);
    const KgeRVector angles(15, -25, 35);
    // The rotation space consists of rotation order, pre-rotation and post-rotation. `plain` is the rotation
    // without it, and `full` the rotation with it.
    const Eigen::Matrix3d plain = RotationXYZ(angles);
    const Eigen::Matrix3d full = RotationXYZ(KgeRVector(10, 20, 30)) * Rotation(15, 0) * Rotation(-25, 1) *
                                 Rotation(35, 2) * RotationXYZ(KgeRVector(40, 50, 60)).transpose();

    // The rotation is active if its limit is active. If `forLimitOnly` is true, the rotation space applies
    // only to calculations for limits.
    const struct {
        bool active, forLimitOnly, forLimits;
        const Eigen::Matrix3d& expected;
    } cases[] = {{false, false, true, plain},
                 {true, false, false, full},
                 {true, true, false, plain},
                 {true, true, true, full}};
    for (const auto& c : cases) {
        transform.GetRotationLimit().SetActive(c.active);
        transform.SetRotationSpaceForLimitOnly(c.forLimitOnly);
        KgeRMatrix lrm;
        KgeRVector back;
        transform.DoF2LRM(lrm, angles, c.forLimits);
        transform.LRM2DoF(back, lrm, c.forLimits);
        EXPECT_CLOSE(Block(lrm), c.expected, 1e-12);
        EXPECT_NEAR(back.x, 15, 1e-9);
        EXPECT_NEAR(back.y, -25, 1e-9);
        EXPECT_NEAR(back.z, 35, 1e-9);
    }

    KgeRMatrix post;
    transform.GetPostRM(post);
    // `GetIAxis` and `GetKAxis` return rows of the post-rotation matrix. In the order ZYX, these are row 2
    // and row 0. Each row has four numbers, so their distance is 2 * 4 = 8.
    EXPECT_EQ(&transform.GetRotationSpace().GetIAxis()[0] - &transform.GetRotationSpace().GetKAxis()[0], 8);
    EXPECT_EQ(transform.GetRotationSpace().GetIAxis(), KgeTVector(post.m[2]));

    // Angles of 0 remove the pre-rotation.
    transform.SetPreRM({0, 0, 0});
    EXPECT_FALSE(transform.HasPreRM());
}

TEST(Transform, InheritTypeSelectsHowNodeInheritsScaling)
{
    // Each node inherits the scaling of its parent in another way: `first` multiplies its scale factors by
    // those of its parent, axis by axis. `second` multiplies its matrix by that of its parent. `third` does
    // the same as `second`, but ignores the parent's own scaling.
    //
    // In the names, L is local, G global, R rotation, S scaling, M a matrix and X a whole transform. For
    // example, `mGSM` is the global scaling matrix.
    RandomValues values;
    for (int i = 0; i < 3000; ++i) {
        KQDTransform perAxis, asParent, asGrandparent;
        asParent.SetInheritType(eQDInheritParent);
        asGrandparent.SetInheritType(eQDInheritGrandparent);
        const auto scale = [&] { return KgeSVector(values.Number(0.2, 5), values.Number(-5, -0.2), 1); };
        const Node grandparent(asParent, nullptr, values.Angles(), scale());
        const Node parent(asParent, &grandparent, values.Angles(), scale());
        const KgeRVector angles = values.Angles();
        const KgeSVector own = scale();
        const Node first(perAxis, &parent, angles, own);
        const Node second(asParent, &parent, angles, own);
        const Node third(asGrandparent, &parent, angles, own);

        const Eigen::Vector3d factors =
            Block(parent.mGSM).diagonal().cwiseProduct(Block(first.mLSM).diagonal());
        EXPECT_CLOSE(Block(first.mGX), (Block(first.mGRM) * factors.asDiagonal()).eval(), 1e-9);
        EXPECT_CLOSE(Block(second.mGX), (Block(parent.mGX) * second.GetLocal()).eval(), 1e-9);
        EXPECT_CLOSE(Block(third.mGX),
                     (Block(grandparent.mGX) * Block(parent.mLRM) * third.GetLocal()).eval(), 1e-9);

        const struct {
            const KQDTransform& transform;
            const Node& node;
        } cases[] = {{perAxis, first}, {asParent, second}, {asGrandparent, third}};
        for (const auto& c : cases) {
            // Local scaling can be calculated from global scaling, and the other way round.
            KgeSMatrix lsm;
            c.transform.GSM2LSM(lsm, parent.mGSM, c.node.mGSM, c.node.mLRM, parent.mScale);
            EXPECT_CLOSE(Block(lsm), Block(c.node.mLSM), 1e-9);

            KgeSVector gs, ls;
            c.transform.LS2GS(gs, parent.mGSM, own, c.node.mLRM, parent.mScale);
            c.transform.GS2LS(ls, parent.mGSM, gs, c.node.mLRM, parent.mScale);
            for (int axis = 0; axis < 3; ++axis) {
                EXPECT_NEAR(gs[axis], c.node.mGSM.m[axis][axis], 1e-9);
                EXPECT_NEAR(ls[axis], own[axis], 1e-9);
            }

            KgeSMatrix gsm;
            KgeAMatrix inverse;
            c.transform.GX2GSM(gsm, c.node.mGX, c.node.mGRM);
            EXPECT_CLOSE(Block(gsm), Block(c.node.mGSM), 1e-9);
            c.transform.GX2GXInv(inverse, c.node.mGX);
            EXPECT_CLOSE(Block(inverse) * Block(c.node.mGX), Eigen::Matrix3d::Identity(), 1e-7);
        }
    }
}

TEST(Transform, LocalScalingIsOneWhereGlobalScalingIsZero)
{
    // In the names, L is local, G global, S scaling, M a matrix and X a whole transform. For example,
    // `GSM2LSM` converts a global scaling matrix to a local one.
    RandomValues values;
    for (int i = 0; i < 3000; ++i) {
        const auto scale = [&] {
            KgeSVector some(values.Number(0.2, 5), values.Number(0.2, 5), values.Number(0.2, 5));
            some[values.Below(3)] = 0;
            if (values.Below(3) == 0) some = KgeSVector(0.0);
            return some;
        };
        for (const kQDInheritType type : {eQDInheritPerAxis, eQDInheritParent, eQDInheritGrandparent}) {
            KQDTransform transform;
            transform.SetInheritType(type);
            const Node parent(transform, nullptr, values.Angles(), scale());
            const KgeSVector own(2, 3, 4);
            const Node node(transform, &parent, i % 2 ? values.Angles() : KgeRVector(0, 0, 90), own);
            ASSERT_TRUE(IsFinite(node.mGX));

            KgeAMatrix inverse;
            transform.GX2GXInv(inverse, node.mGX);
            EXPECT_TRUE(IsFinite(inverse));

            // Where a global scale factor is 0, the local one can't be calculated, and is 1.
            KgeSMatrix lsm;
            KgeSVector ls, gs;
            transform.GSM2LSM(lsm, parent.mGSM, node.mGSM, node.mLRM, parent.mScale);
            transform.LS2GS(gs, parent.mGSM, own, node.mLRM, parent.mScale);
            transform.GS2LS(ls, parent.mGSM, gs, node.mLRM, parent.mScale);
            for (int axis = 0; axis < 3; ++axis) {
                const double expected = KgeLength(node.mGSM.m[axis]) > 0 ? own[axis] : 1;
                EXPECT_NEAR(lsm.m[axis][axis], expected, 1e-6);
                EXPECT_NEAR(ls[axis], gs[axis] != 0 ? own[axis] : 1, 1e-6);
            }
            // With this type, the node doesn't inherit its parent's own scaling.
            if (type == eQDInheritGrandparent) {
                EXPECT_CLOSE(Block(node.mGSM), Block(node.mLSM), 1e-12);
            }
        }
    }
}

TEST(Transform, InvertsMatrixOfRotatedNodeInVeryThinParent)
{
    // The parent scales X and Y to a millionth, which also shears the rotated node.
    KQDTransform transform;
    transform.SetInheritType(eQDInheritParent);
    const Node parent(transform, nullptr, {}, {1e-6, 1e-6, 1});
    const Node node(transform, &parent, {10, 20, 30}, {1, 1, 1});
    KgeAMatrix inverse;
    transform.GX2GXInv(inverse, node.mGX);
    EXPECT_CLOSE(Block(inverse) * Block(node.mGX), Eigen::Matrix3d::Identity(), 1e-3);
}

TEST(Transform, SplittingAndCombiningKeepsMatricesWithNegativeScaling)
{
    // `GX2GTRSM` splits a global matrix into translation, rotation and scaling, and `GTRSM2GX` combines them.
    const KQDTransform transform;
    RandomValues values;
    for (int i = 0; i < 200; ++i) {
        const KgeAMatrix gx = values.Transform();
        KgeTVector gt;
        KgeRMatrix grm;
        KgeSMatrix gsm;
        KgeAMatrix again;
        transform.GX2GTRSM(gt, grm, gsm, gx);
        transform.GTRSM2GX(again, gt, grm, gsm);
        ExpectRotation(Block(grm));
        EXPECT_CLOSE(ToEigen(again), ToEigen(gx), 1e-9 * ToEigen(gx).cwiseAbs().maxCoeff());
    }
}

TEST(Transform, UnknownInheritTypeLeavesResultsUnchanged)
{
    // 3 isn't a valid inherit type. The functions write their results to the first argument, which must keep
    // its 7s.
    KQDTransform transform;
    transform.SetInheritType(kQDInheritType(3));
    KgeSMatrix scaling(7);
    KgeSVector factors(7);
    KgeAMatrix matrix{KgeTVector(7, 7, 7)};
    const KgeRMatrix rotation(KgeRVector(10, 20, 30));
    const KgeSMatrix other(2);
    transform.LSM2GSM(scaling, other, other, rotation, KgeSVector(2));
    transform.GSM2LSM(scaling, other, other, rotation, KgeSVector(2));
    transform.LS2GS(factors, other, KgeSVector(2), rotation, KgeSVector(2));
    transform.GS2LS(factors, other, KgeSVector(2), rotation, KgeSVector(2));
    transform.GTRSM2GX(matrix, {}, rotation, other);
    transform.GX2GXInv(matrix, KgeAMatrix());
    EXPECT_EQ(scaling.m[1][1], 7);
    EXPECT_EQ(factors.y, 7);
    EXPECT_EQ(ToEigen(matrix), ToEigen(KgeAMatrix(KgeTVector(7, 7, 7))));
}

TEST(Transform, BlendRUsesShortestRotationUnlessRotationIsActive)
{
    KQDTransform transform;
    KgeRVector out;
    // From 170 to -170 degrees, the shortest rotation passes 180 degrees.
    transform.BlendR(out, {0, 0, 170}, {0, 0, -170}, 0.5, 0.5);
    EXPECT_NEAR(std::abs(out.z), 180, 1e-9);
    // The rotation is active if its limit is active. `BlendR` then adds half of both angles.
    transform.GetRotationLimit().SetActive(true);
    transform.BlendR(out, {0, 0, 170}, {0, 0, -170}, 0.5, 0.5);
    EXPECT_EQ(out.z, 0);
}
