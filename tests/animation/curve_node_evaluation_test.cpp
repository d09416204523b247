#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <new>

#include "tests/animation/curve_node_helpers.h"
#include "tests/system/memory.h"
#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/base/change_counter_p.h"
#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/math/kernel_types.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

/// Creates a rotation with random keys. For the same seed, they are the same rotations in every rotation
/// order.
NodePtr MakeRotation(int order, uint32_t interpolation, uint32_t tangentMode, unsigned seed)
{
    NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    node->SetRotationOrder(order);
    node->SetUseQuaternion(true);
    CurveMaker maker(seed);
    double time = 0;
    for (int key = 0; key < 6; ++key, time += maker.Get(0.5, 2)) {
        double matrix[16], angles[3];
        KgeSetIdentity(matrix);
        KgeEulerXYZToMatrix(matrix, maker.Get(-170, 170), maker.Get(-80, 80), maker.Get(-170, 170));
        KgeMatrixToAngles(angles, matrix, order);
        const float first = float(maker.Get(-50, 50)), second = float(maker.Get(-50, 50));
        for (int i = 0; i < 3; ++i) {
            KFCurve& curve = *node->Get(i)->FCurveGet();
            curve.ResizeKeyBuffer(key + 1);
            if (tangentMode == KFCURVE_TAN_TCB) {
                curve.KeySetTCB(key, Seconds(time), float(angles[i]), first / 100, second / 100);
            } else {
                curve.KeySet(key, Seconds(time), float(angles[i]), interpolation, tangentMode, first, second);
            }
        }
    }
    return node;
}

}  // namespace

TEST(CurveNodeEvaluation, ValueArraysContainValueOfNodeBeforeThoseOfItsChannels)
{
    // The order of the values is: the node itself, X, Y, the channel inside Y, Z.
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    node->FCurveSet(KFCurveCreate());
    node->FindOrCreate("Y")->FindOrCreate("below");
    const std::vector<double> values = {1, 2, 3, 4, 5};
    EXPECT_EQ(node->SetValue(values.data()), values.data() + 5);
    EXPECT_EQ(Collect([&](double* out) { return node->GetValue(out); }), values);
    EXPECT_EQ(Collect([&](double* out) { return node->Evaluate(out, KTime(0)); }), values);
    EXPECT_EQ(Evaluate(*node, 0), values);
    EXPECT_EQ(node->Get(1)->Get(0)->FCurveGet()->GetValue(), 4);
}

TEST(CurveNodeEvaluation, GetZeroValuesReturnsValuesWithWhichLayerHasNoEffect)
{
    // A layer of scalings has no effect if its values are 1, and a layer of rotations if they are 0.
    const auto getNeutral = [](const KFCurveNode& node) {
        return Collect([&](double* out) { return node.GetZeroValues(out); });
    };
    EXPECT_THAT(getNeutral(*MakeNode(KDataTypeLclScaling::DataType)), ElementsAre(1, 1, 1));
    EXPECT_THAT(getNeutral(*MakeNode(KDataTypeLclRotation::DataType)), ElementsAre(0, 0, 0));
    EXPECT_THAT(getNeutral(*MakeNode(KDataTypeNumber::DataType)), ElementsAre(0));
    EXPECT_THAT(getNeutral(*MakeQuaternionNode()), ElementsAre(0, 0, 0, 1));
    // The result is the same if none or only some of the channels have curves.
    const NodePtr withoutCurves(FCurveNodeCreateFromDataType(KDataTypeLclScaling::DataType, "S"));
    EXPECT_THAT(getNeutral(*withoutCurves), ElementsAre(1, 1, 1));
    withoutCurves->FindOrCreate("Y");
    EXPECT_THAT(getNeutral(*withoutCurves), ElementsAre(1, 1, 1));

    KFCurveNode object("object", "", nullptr);
    object.Add(MakeNode(KDataTypeLclTranslation::DataType).release());
    object.Add(MakeNode(KDataTypeMatrix::DataType).release());
    EXPECT_THAT(getNeutral(object), ElementsAre(0, 0));  // One value for each channel of `object`.
}

TEST(CurveNodeEvaluation, FunctionsWithValueArrayReturnPointerToNextElement)
{
    // Each function reads or writes one element, because the node has a single value.
    const NodePtr node = MakeNode(KDataTypeNumber::DataType);
    double values[] = {1, 2, 3, 4, 5, 0, 0};
    double* at = node->SetValue(values);
    at = node->KeyAdd(Seconds(0), at);
    at = node->KeyAppend(Seconds(1), at);
    at = node->CandidateSet(Seconds(2), at);
    at = node->CandidateSetSpecificLayer(Seconds(2), at);
    at = node->CandidateEvaluate(at, Seconds(2));
    node->Evaluate(at, Seconds(2));
    // CandidateEvaluate writes the last candidate, and Evaluate the value of the last key.
    EXPECT_THAT(values, ElementsAre(1, 2, 3, 4, 5, 5, 3));
}

TEST(CurveNodeEvaluation, RotationsBetweenLinearKeysAreBlendedAsQuaternions)
{
    for (const int order : kEulerOrders) {
        for (unsigned seed = 0; seed < 20; ++seed) {
            const NodePtr node = MakeRotation(order, KFCURVE_INTERP_LINEAR, 0, seed);
            const KFCurve& x = *node->Get(0)->FCurveGet();
            for (int key = 0; key + 1 < x.KeyGetCount(); ++key) {
                const double start = x.KeyGetTime(key).GetSecondDouble();
                const double length = x.KeyGetTime(key + 1).GetSecondDouble() - start;
                const Eigen::Quaterniond from(ToRotation(Evaluate(*node, start), order));
                Eigen::Quaterniond to(ToRotation(Evaluate(*node, start + length), order));
                // A quaternion and its negative are the same rotation. Use the one that is nearer to `from`.
                if (from.dot(to) < 0) to.coeffs() = -to.coeffs();
                for (const double at : {0.1, 0.5, 0.8}) {
                    // Blend the quaternions of both keys.
                    Eigen::Quaterniond expected;
                    expected.coeffs() = (1 - at) * from.coeffs() + at * to.coeffs();
                    const Eigen::Matrix3d shown = ToRotation(Evaluate(*node, start + at * length), order);
                    EXPECT_TRUE(shown.isApprox(expected.normalized().toRotationMatrix(), 2e-3))
                        << order << " " << seed << " " << key;
                }
            }
        }
    }
}

TEST(CurveNodeEvaluation, CubicRotationSegmentIgnoresTangentModeOfLinearKeyAfterIt)
{
    // Files contain the tangent mode only for cubic keys. If linear keys used it, the rotation would change
    // when a scene is saved and read again.
    const auto evaluate = [](uint32_t tangentMode) {
        const NodePtr node = MakeRotation(0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO, 1);
        KFCurve& x = *node->Get(0)->FCurveGet();
        x.KeySetInterpolation(1, KFCURVE_INTERP_LINEAR);
        x.KeySetTangeantMode(1, tangentMode);
        return Evaluate(*node, x.KeyGetTime(1).GetSecondDouble() / 2);
    };
    EXPECT_EQ(evaluate(KFCURVE_TAN_AUTO), evaluate(0));
}

TEST(CurveNodeEvaluation, RotationWithAutoOrTcbTangentsIsSameInEveryEulerOrder)
{
    // For the same seed, `MakeRotation` creates the same rotations in every rotation order, with different
    // angles.
    for (const uint32_t mode : {KFCURVE_TAN_AUTO, KFCURVE_TAN_TCB}) {
        for (unsigned seed = 0; seed < 20; ++seed) {
            const NodePtr reference = MakeRotation(0, KFCURVE_INTERP_CUBIC, mode, seed);
            const double stop = reference->GetLastKeyTime().GetSecondDouble();
            for (const int order : kEulerOrders) {
                const NodePtr node = MakeRotation(order, KFCURVE_INTERP_CUBIC, mode, seed);
                for (int i = 0; i <= 50; ++i) {
                    const double time = stop * i / 50;
                    EXPECT_TRUE(ToRotation(Evaluate(*node, time), order)
                                    .isApprox(ToRotation(Evaluate(*reference, time)), 3e-3))
                        << order << " " << seed << " " << time;
                }
            }
        }
    }
}

TEST(CurveNodeEvaluation, BezierPointsOfRotationMatchAnglesOfUserTangents)
{
    // Between two keys, the rotation is a Bezier curve of quaternions. The four points of this curve must be
    // the same rotations as the Bezier points of the three angles.
    for (const int order : kEulerOrders) {
        for (unsigned seed = 0; seed < 20; ++seed) {
            const NodePtr node = MakeRotation(order, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, seed);
            // This time is between the keys 2 and 3.
            const KTime time = node->Get(0)->FCurveGet()->KeyGetTime(2) + Seconds(0.2);
            KgeQuaternion points[4];
            node->GetQuaternionInterpolationBezierPoints(time, points[0], points[1], points[2], points[3]);

            double angles[4][3];
            for (int i = 0; i < 3; ++i) {
                const KFCurve& curve = *node->Get(i)->FCurveGet();
                angles[0][i] = curve.KeyGetValue(2);
                angles[1][i] = curve.KeyGetRightBezierTangeant(2);
                angles[2][i] = curve.KeyGetLeftBezierTangeant(3);
                angles[3][i] = curve.KeyGetValue(3);
            }
            for (int i = 0; i < 4; ++i) {
                const Eigen::Quaterniond q(points[i].w, points[i].x, points[i].y, points[i].z);
                EXPECT_TRUE(q.toRotationMatrix().isApprox(ToRotation(angles[i], order), 1e-6)) << order;
            }
        }
    }
}

TEST(CurveNodeEvaluation, InterpolatesAnglesSeparatelyUnlessQuaternionsAreUsed)
{
    // X rotates from 0 to 360 degrees in a second.
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    for (const double seconds : {0.0, 1.0}) {
        const std::vector<double> angles = {seconds * 360, 0, 0};
        node->KeyAdd(Seconds(seconds), angles.data());
    }
    for (int i = 0; i < 3; ++i) node->Get(i)->FCurveGet()->KeySetInterpolation(0, KFCURVE_INTERP_LINEAR);
    EXPECT_THAT(Evaluate(*node, 0.5), ElementsAre(180, 0, 0));
    node->SetUseQuaternion(true);
    EXPECT_NEAR(Evaluate(*node, 0.5)[0], 0, 1e-6);  // 0 and 360 degrees are the same rotation.
    EXPECT_THAT(Evaluate(*node, 1), ElementsAre(360, 0, 0));
    // With constant interpolation, the node keeps the angles of the first key until the next key.
    node->Get(0)->FCurveGet()->KeySetInterpolation(0, KFCURVE_INTERP_CONSTANT);
    node->Get(0)->FCurveGet()->KeySetConstantMode(0, KFCURVE_CONST_HOLD);
    EXPECT_THAT(Evaluate(*node, 0.5), ElementsAre(0, 0, 0));
}

// The address sanitizer replaces these operators itself.
#ifndef __SANITIZE_ADDRESS__

static int gAllocations = 0;

// Counts the allocations with `new`, including those of the library. If these functions were inlined, the
// compiler would warn about mismatched allocation functions.
ZEMSDK_NOINLINE void* operator new(size_t size)
{
    ++gAllocations;
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}

ZEMSDK_NOINLINE void operator delete(void* block) noexcept
{
    std::free(block);
}

ZEMSDK_NOINLINE void operator delete(void* block, size_t) noexcept
{
    std::free(block);
}

TEST(CurveNodeEvaluation, RepeatedGeneralEvaluateAllocatesNoMemory)
{
    // `gAllocations` counts the calls of `operator new`.
    ShareOperatorNewWithLibrary();
    const NodePtr rotation = MakeRotation(4, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 1);
    rotation->CreateLayerAt(1);
    rotation->CreateLayerAt(2);
    const NodePtr quaternion = MakeQuaternionNode();
    quaternion->CreateLayerAt(1);
    double values[4];
    int hint = 0;
    // The first evaluation with candidates allocates memory for them.
    rotation->GeneralEvaluate(values, Seconds(0), &hint, true);
    const int before = gAllocations;
    for (int i = 0; i < 100; ++i) {
        rotation->GeneralEvaluate(values, Seconds(i * 0.1), &hint, i % 2 == 0);
        quaternion->GeneralEvaluate(values, Seconds(i * 0.1), &hint);
    }
    EXPECT_EQ(gAllocations, before);
}

#endif

TEST(CurveNodeEvaluation, ChangeCounterCountsEditsButNotEvaluation)
{
    const NodePtr node = MakeRotation(0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO, 1);
    node->CreateLayerAt(1);
    // The version of the counter changes with each change that can affect the values of the node.
    const auto counter = KChangeCounter::Create();
    KFCurveAttachTo(*node, *counter);
    const uint64_t before = counter->GetVersion();
    for (const double time : {0.0, 0.3, 1.0}) {
        for (const bool candidate : {false, true}) Evaluate(*node, time, candidate);
    }
    EXPECT_EQ(counter->GetVersion(), before);

    const std::vector<double> angles(3);
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"order", [&] { node->SetRotationOrder(2); }},
        {"quaternion", [&] { node->SetUseQuaternion(false); }},
        {"type", [&] { node->SetLayerType(KFCURVENODE_LAYER_ADD); }},
        {"layer", [&] { node->RemoveLayer(1); }},
        {"candidate", [&] { node->CandidateSet(KTime(0), angles.data()); }},
        {"no candidate", [&] { node->CandidateClear(); }},
        {"keys", [&] { node->KeyAppend(Seconds(100), angles.data()); }},
    };
    for (const auto& change : changes) {
        const uint64_t count = counter->GetVersion();
        change.second();
        EXPECT_GT(counter->GetVersion(), count) << change.first;
    }
}
