#include "zemfilesdk/animation/matrix_converter.h"

#include <gtest/gtest.h>

#include <map>

#include "tests/animation/filter_helpers.h"
#include "tests/animation/transform_node.h"

using namespace zemsdk_vq_infra;

namespace {

using Converter = KFCurveFilterMatrixConverter;
using Values = TransformNode::Values;
using Eigen::Affine3d;

constexpr KTime kFrame(KTime::kSecondTicks / 30);

/// The fixed matrices and the rotation order of the source or the destination of a conversion. They are for
/// column vectors, so the last factor of a product is applied first.
struct Side {
    std::map<int, Affine3d> matrices;
    int order = 0;

    Affine3d GetTotal(const Values& v) const
    {
        const auto c = [&](int id) { return matrices.count(id) ? matrices.at(id) : Affine3d::Identity(); };
        const Affine3d r(ToRotation(&v[3], order));
        Eigen::Vector3d offset = Eigen::Vector3d::Zero();
        if (matrices.count(8))
            offset = (c(matrices.count(3) ? 3 : 9) * r * c(matrices.count(4) ? 4 : 10) * c(8)).translation();
        return c(0) * c(1) * Eigen::Translation3d(v[0], v[1], v[2]) * c(2) * Eigen::Translation3d(offset) *
               c(11) * c(3) * r * c(4) * c(11).inverse() * c(12) * c(5) * Eigen::Scaling(v[6], v[7], v[8]) *
               c(6) * c(12).inverse() * c(7);
    }
};

KgeAMatrix ToKernel(const Affine3d& transform)
{
    KgeAMatrix matrix;
    std::copy_n(transform.data(), 16, static_cast<double*>(matrix));
    return matrix;
}

Affine3d MakeRotation(double x, double y, double z)
{
    return Affine3d(ToRotation({x, y, z}));
}

Converter MakeConverter(const Side& source, const Side& dest)
{
    Converter converter;
    for (const auto& [id, m] : source.matrices)
        converter.SetSourceMatrix(Converter::EMatrixID(id), ToKernel(m));
    for (const auto& [id, m] : dest.matrices) converter.SetDestMatrix(Converter::EMatrixID(id), ToKernel(m));
    converter.SetSrcRotateOrder(source.order);
    converter.SetDestRotateOrder(dest.order);
    converter.SetResamplingPeriod(kFrame);
    converter.SetApplyConstantKeyReducer(false);
    return converter;
}

double GetDistance(const Affine3d& a, const Affine3d& b)
{
    return (a.matrix() - b.matrix()).cwiseAbs().maxCoeff<Eigen::PropagateNaN>();
}

Side MakeRandomSide(CurveMaker& maker, int order, bool isUniform)
{
    Side side{{}, order};
    for (int id = 0; id < Converter::eMatrixCount; ++id) {
        if (maker.Get(0, 1) < 0.5 || (!isUniform && (id == 6 || id == 7))) continue;
        Affine3d matrix(Eigen::Translation3d(maker.Get(-2, 2), maker.Get(-2, 2), maker.Get(-2, 2)));
        if (id < Converter::eRotationPivot)
            matrix = matrix * MakeRotation(maker.Get(-180, 180), maker.Get(-90, 90), maker.Get(-180, 180));
        if (id < Converter::eScalingOffset && maker.Get(0, 1) < 0.2) matrix.scale(maker.Get(0.8, 1.25));
        side.matrices[id] = matrix;
    }
    return side;
}

}  // namespace

TEST(MatrixConverter, KeepsAnimationWhenFixedMatricesAndRotationOrderChange)
{
    // Besides its animated translation, rotation and scaling, a node has fixed matrices, such as pivots.
    // `source` and `dest` contain these matrices and the rotation order before and after a change. The
    // converter adapts the nine curves, so that the node moves as before.
    CurveMaker maker(1);
    for (int round = 0; round < 144; ++round) {
        SCOPED_TRACE(round);
        const bool isUniform = round / 36 % 2 == 1;
        const Side source = MakeRandomSide(maker, kEulerOrders[round % 6], isUniform);
        const Side dest = MakeRandomSide(maker, kEulerOrders[round / 6 % 6], isUniform);
        TransformNode old;
        // The curves 0 to 2 are the translation, 3 to 5 the rotation, and 6 to 8 the scaling. If `isUniform`
        // is true, all axes have the same scaling.
        for (int c = 0; c < 9; ++c) {
            AddRandomKeys(maker, *old.curves[c], 5);
            old.curves[c]->KeyScaleValueAndTangeant(false, c < 3 ? 1.0f : c < 6 ? 20.0f : 0.1f);
            old.curves[c]->SetValue(float(maker.Get(0.5, 2)));
            if (isUniform && c > 6) old.curves[c]->CopyFrom(*old.curves[6]);
        }

        Converter converter = MakeConverter(source, dest);
        converter.SetResamplingOnFrameRateMultiple(round % 5 != 0);
        converter.SetGenerateLastKeyExactlyAtEndTime(round % 7 != 0);
        if (round >= 72) {
            const RandomSpan span = MakeRandomSpan(maker, *old.curves[0]);
            converter.SetStartTime(span.start);
            converter.SetStopTime(span.stop);
        }
        TransformNode now(old);
        if (maker.Get(0, 1) < 0.3) {
            // The converter also converts the values that the curves would have without keys. `GetDefaults`
            // returns these values.
            ASSERT_TRUE(converter.Apply(now.curves, 9));
            EXPECT_LT(GetDistance(dest.GetTotal(now.GetDefaults()), source.GetTotal(old.GetDefaults())),
                      1e-4);
        } else {
            ASSERT_TRUE(converter.Apply(*now.node));
        }

        const std::vector<int64_t> ticks = GetKeyTicks(*now.curves[0]);
        ASSERT_GT(ticks.size(), 5u);
        // The times of the keys ascend.
        EXPECT_EQ(std::adjacent_find(ticks.begin(), ticks.end(), std::greater_equal<>()), ticks.end());
        // At each new key, the node has the same transform as before.
        for (const int64_t time : ticks)
            ASSERT_LT(GetDistance(dest.GetTotal(now.At(time)), source.GetTotal(old.At(time))), 1e-4) << time;
    }
}

TEST(MatrixConverter, OptionsMoveFirstKeyToMultipleOfPeriodAndLastKeyToEnd)
{
    // All times are in tenths of a second, which is also the sampling period. Before the conversion, there
    // are only two keys, at `first` and `last`.
    //
    // With `onMultiple`, the first sample is moved back to a multiple of the period. With `exactEnd`, the
    // last sample is at `last`, otherwise after it.
    const struct {
        double first, last;
        bool onMultiple, exactEnd;
        std::vector<double> times;
    } cases[] = {
        {0, 2, true, true, {0, 1, 2}},
        {0, 2.01, true, true, {0, 1, 2.01}},  // No key at 2: too close to the end.
        {0, 2.5, true, true, {0, 1, 2, 2.5}},
        {0, 2, true, false, {0, 1, 2, 3}},
        {0, 1.99, true, false, {0, 1, 2, 3}},
        {0, 1.5, true, false, {0, 1, 2}},
        {1.5, 3, true, true, {1, 2, 3}},
        {1.5, 3, false, true, {1.5, 2.5, 3}},
        {2, 2, true, true, {2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TransformNode t;
        AddKeys(*t.curves[0], {{c.first / 10, 1.0f}});
        AddKeys(*t.curves[8], {{c.last / 10, 2.0f}});
        Converter converter;
        converter.SetResamplingPeriod(KTime(KTime::kSecondTicks / 10));
        converter.SetResamplingOnFrameRateMultiple(c.onMultiple);
        converter.SetGenerateLastKeyExactlyAtEndTime(c.exactEnd);
        ASSERT_TRUE(converter.Apply(t.curves, 9));
        ASSERT_EQ(t.curves[4]->KeyGetCount(), int(c.times.size()));
        for (size_t i = 0; i < c.times.size(); ++i)
            EXPECT_NEAR(t.curves[4]->KeyGetTime(int(i)).GetSecondDouble() * 10, c.times[i], 1e-8);
    }
}

TEST(MatrixConverter, KeepsShapeOfCurvesBetweenSamples)
{
    const struct {
        uint32_t interpolation, mode;
    } cases[] = {
        {KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_HOLD},
        {KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_NEXT},
        {KFCURVE_INTERP_LINEAR, 0},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Curve 0 is the X translation, and curve 4 the Y angle. Both change from 11 to 161. Beyond 90
        // degrees, a matrix is converted to other angles for the same rotation.
        TransformNode old;
        for (const int channel : {0, 4}) {
            old.curves[channel]->ResizeKeyBuffer(2);
            old.curves[channel]->KeySet(0, Seconds(0), 11, c.interpolation, c.mode, 150, 150);
            old.curves[channel]->KeySet(1, Seconds(1), 161, c.interpolation, c.mode);
        }
        const TransformNode now(old);
        Converter converter;
        // Converts the node although its fixed matrices and its rotation order don't change.
        converter.SetForceApply(true);
        converter.SetApplyConstantKeyReducer(false);
        ASSERT_TRUE(converter.Apply(*now.node));
        EXPECT_EQ(now.curves[0]->KeyGetCount(), 31);
        EXPECT_LT(GetLargestDifference(*now.curves[0], *old.curves[0], Seconds(0), Seconds(1)), 1e-3);
        if (c.interpolation == KFCURVE_INTERP_CONSTANT) continue;
        EXPECT_LT(GetLargestDifference(*now.curves[4], *old.curves[4], Seconds(0), Seconds(1)), 1e-2);
    }
}

TEST(MatrixConverter, KeepsTransformWithZeroOrNegativeScalingOrGimbalLock)
{
    // Translation, rotation and scaling.
    const Values poses[] = {
        {1, 2, 3, 10, 20, 30, 0, 2, 3},  {1, 2, 3, 10, 20, 30, 0, 0, 3},    {1, 2, 3, 10, 20, 30, 0, 0, 0},
        {1, 2, 3, 10, 20, 30, -1, 2, 3}, {1, 2, 3, 10, 89.95, 30, 1, 2, 3}, {1, 2, 3, 10, 90, 30, 1, 2, 3},
        {1, 2, 3, 10, -90, 30, 1, 2, 3},
    };
    const Affine3d pivot(Eigen::Translation3d(1, -2, 3));
    // Converts each pose in three ways: without a change, to the rotation order 10, and to the rotation order
    // 4 with an additional rotation (`eBeforeRotation`, 4) and a pivot (`eRotationPivot`, 11).
    const Side dests[] = {{}, {{}, 10}, {{{4, MakeRotation(40, 50, 60)}, {11, pivot}}, 4}};
    for (const Values& pose : poses) {
        for (const Side& dest : dests) {
            TransformNode t;
            for (int c = 0; c < 9; ++c) t.curves[c]->SetValue(float(pose[c]));
            ASSERT_TRUE(MakeConverter({}, dest).Apply(t.curves, 9));
            EXPECT_EQ(t.curves[3]->KeyGetCount(), 0);
            EXPECT_LT(GetDistance(dest.GetTotal(t.GetDefaults()), Side().GetTotal(pose)), 1e-5)
                << &pose - poses << " to " << &dest - dests;
        }
    }
}

TEST(MatrixConverter, KeepsRotationWhenScalingReachesZero)
{
    // When all axes are scaled to 0, the rotation can't be calculated from the matrix. The last sample then
    // has the rotation of the previous one.
    TransformNode t;
    t.curves[3]->SetValue(40);
    for (int c = 6; c < 9; ++c) AddKeys(*t.curves[c], {{0, 1.0f}, {1, 0.0f}}, KFCURVE_INTERP_LINEAR);
    ASSERT_TRUE(Converter().Apply(t.curves, 9));
    EXPECT_EQ(GetKeyValues(*t.curves[3]), std::vector<float>(31, 40.0f));
}

TEST(MatrixConverter, PivotsAndScalingOffsetEnableResampleTranslation)
{
    // Pivots and scaling offsets also change the translation. So the converter samples the translation
    // curves, even if `SetResampleTranslation` has turned this off.
    //
    // The ids are those of `eAfterRotation`, `eScalingOffset`, `eRotationPivot` and `eScalingPivot`. Only
    // `eAfterRotation` (3) is neither a pivot nor a scaling offset.
    for (const int id : {3, 8, 11, 12}) {
        const Side side{{{id, Affine3d(Eigen::Translation3d(1, 0, 0))}}, 0};
        for (Converter converter : {MakeConverter(side, {}), MakeConverter({}, side)}) {
            TransformNode t;
            AddKeys(*t.curves[5], {{0, 0.0f}, {1, 90.0f}});
            converter.SetResampleTranslation(false);
            ASSERT_TRUE(converter.Apply(*t.node));
            EXPECT_EQ(converter.GetResampleTranslation(), id != 3);
            EXPECT_EQ(t.curves[0]->KeyGetCount(), id != 3 ? 31 : 0);
        }
    }
}

TEST(MatrixConverter, AppliesUnrollAndKeyReducerEvenWithoutConversion)
{
    // If nothing has to be converted, `Apply` returns false. But it still runs the filters that remove jumps
    // of the angles and unnecessary keys.
    for (const bool converts : {false, true}) {
        TransformNode t;
        KFCurveNode& rotation = *t.node->FindRecursive("R");
        rotation.SetRotationOrder(2);
        AddKeys(*t.curves[0], {{0, 5.0f}, {0.5, 5.0f}, {1, 5.0f}});
        AddKeys(*t.curves[3], {{0, 170.0f}, {1, converts ? 190.0f : -170.0f}}, KFCURVE_INTERP_LINEAR);
        for (const int c : {4, 5}) AddKeys(*t.curves[c], {{0, 0.0f}, {1, 0.0f}});

        Converter converter;
        // A new rotation order requires a conversion.
        converter.SetDestRotateOrder(converts ? 10 : 0);
        // So close to the identity that no conversion is necessary.
        converter.SetSourceMatrix(Converter::eAfterAll, KgeTVector(5e-7, 0, 0));
        EXPECT_EQ(converter.Apply(*t.node), converts);
        EXPECT_EQ(converter.GetLastErrorID(), converts ? -1 : Converter::eLeftUnchanged);
        EXPECT_EQ(rotation.GetRotationOrder(), converts ? 10 : 2);
        EXPECT_EQ(t.curves[3]->KeyGetCount(), 31);
        // The X angle rises by 20 degrees. If `converts` is false, its last key was at -170 degrees, which
        // the unroll filter has replaced with 190.
        EXPECT_NEAR(t.At(Seconds(1))[3] - t.At(Seconds(0))[3], 20, 1e-3);
        // The key reducer has removed the keys of the constant translation.
        EXPECT_LE(t.curves[0]->KeyGetCount(), 1);
        EXPECT_EQ(t.At(Seconds(1))[0], 5);
    }
}

TEST(MatrixConverter, ResetRemovesSourceMatrix)
{
    const KgeAMatrix move(KgeTVector(1, 0, 0));
    Converter converter;
    converter.SetSourceMatrix(Converter::eAfterAll, move);
    converter.Reset();
    converter.SetDestMatrix(Converter::eAfterAll, move);
    TransformNode t;
    ASSERT_TRUE(converter.Apply(*t.node));
    // Only the destination has a matrix now, so the translation compensates for it.
    EXPECT_EQ(t.GetDefaults(), (Values{-1, 0, 0, 0, 0, 0, 1, 1, 1}));
}

TEST(MatrixConverter, FailedConversionLeavesCurvesUnchanged)
{
    TransformNode old;
    AddKeys(*old.curves[3], {{0, 170.0f}, {1, -170.0f}});
    TransformNode t(old);
    Converter converter;
    converter.SetDestRotateOrder(10);
    const auto expectRefusal = [&](bool result, int id, const char* text) {
        EXPECT_FALSE(result) << text;
        EXPECT_EQ(converter.GetLastErrorID(), id);
        EXPECT_STREQ(converter.GetLastErrorString(), text);
        EXPECT_TRUE(HaveSameKeys(*t.curves[3], *old.curves[3])) << text;
        EXPECT_EQ(t.node->FindRecursive("R")->GetRotationOrder(), 0);
    };
    expectRefusal(converter.Apply(*t.curves[3]), 2, "MatrixConverter, invalid apply method.");
    expectRefusal(converter.Apply(t.curves, 8), 3, "Matrix Converter, You need 9 curves.");
    converter.SetResamplingPeriod(KTime(1));  // Too many samples.
    expectRefusal(converter.Apply(*t.node), 1, "Left unchanged");
    converter.SetResamplingPeriod(kFrame);
    // Too many samples again, because of an infinite time span.
    t.curves[0]->KeyAppendFast(KFCURVE_MINUS_INFINITE_TIME, 0);
    t.curves[0]->KeyAppendFast(KFCURVE_INFINITE_TIME, 1);
    expectRefusal(converter.Apply(*t.node), 1, "Left unchanged");
    t.node->FindRecursive("S/Z")->FCurveSet(nullptr);
    expectRefusal(converter.Apply(*t.node), 3, "MatrixConverter, Missing curve.");
}
