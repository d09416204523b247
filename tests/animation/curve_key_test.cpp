#include "zemfilesdk/animation/curve_key.h"

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

TEST(CurveKey, WeightsAndVelocitiesAreLimitedAndTruncatedToSteps)
{
    // Keys store both in 16 bits, in steps of 1/9999. Weights are limited to the range from 1/9999 to 0.99,
    // and velocities to what fits into 16 bits.
    const struct {
        int index;
        double value;
        int stored;  // The expected value, in steps of 1/9999.
    } cases[] = {
        {eRightWeight, 0.0, 1},
        {eNextLeftWeight, 1.0, 9899},
        {eRightWeight, 0.5, 4999},
        {eRightWeight, 0.001, 9},
        {eRightVelocity, -2.0, -19998},
        {eNextLeftVelocity, 100.0, 32767},
        {eNextLeftVelocity, -100.0, -32768},
    };
    for (const auto& c : cases) {
        KFCurveKey key;
        key.SetDataDouble(c.index, c.value);
        EXPECT_EQ(key.GetDataDouble(c.index), double(c.stored / 9999.0f)) << c.index << ' ' << c.value;
    }
}

TEST(CurveKey, WeightThatIsMultipleOfStorageStepIsKeptExactly)
{
    // Keys store weights in steps of 1/9999, from 1 to 9899 steps.
    KFCurveKey key;
    for (int stored = 1; stored <= 9899; ++stored) {
        const double weight = stored / 9999.0f;
        key.SetDataDouble(eRightWeight, weight);
        ASSERT_EQ(key.GetDataDouble(eRightWeight), weight);
    }
}

TEST(CurveKey, SetInterpolationResetsWeightsAndVelocitiesOnlyIfKeyBecomesCubic)
{
    KFCurveKey key;
    key.SetInterpolation(KFCURVE_INTERP_LINEAR);
    key.SetDataDouble(eRightWeight, 0.5);
    key.SetDataDouble(eRightVelocity, 0.5);
    key.SetTangeantWeightMode(KFCURVE_WEIGHT_RIGHT);
    key.SetTangeantVelocityMode(KFCURVE_VELOCITY_RIGHT);

    key.SetInterpolation(KFCURVE_INTERP_CUBIC);
    EXPECT_EQ(key.GetDataDouble(eRightWeight), double(KFCURVE_DEFAULT_WEIGHT));
    EXPECT_EQ(key.GetDataDouble(eRightVelocity), 0.0);
    EXPECT_EQ(key.GetTangeantWeightMode() | key.GetTangeantVelocityMode(), 0u);

    // The key is already cubic, so it keeps its weight.
    key.SetDataDouble(eRightWeight, 0.5);
    key.SetTangeantWeightMode(KFCURVE_WEIGHT_RIGHT);
    key.SetInterpolation(KFCURVE_INTERP_CUBIC);
    EXPECT_NEAR(key.GetDataDouble(eRightWeight), 0.5, 1e-4);
    EXPECT_EQ(key.GetTangeantWeightMode(), KFCURVE_WEIGHT_RIGHT);
}

TEST(CurveKey, SettingWeightsDoesNotChangeBiasOfTcbKey)
{
    KFCurveKey key;
    key.Set(KTime(0), 1.0f, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 0.0f, 0.0f, KFCURVE_WEIGHT_MASK, 0.5f,
            0.7f);
    // Keys with TCB tangents (tension, continuity, bias) have no weights: they store the bias in the same
    // memory.
    key.SetTCB(KTime(0), 1.0f, 0.1f, 0.2f, 0.3f);
    EXPECT_EQ(key.GetTangeantWeightMode(), 0u);

    // None of these functions changes the key.
    key.SetDataDouble(eRightWeight, 0.9);
    key.SetDataDouble(eNextLeftWeight, 0.9);
    key.SetTangentWeightAndAdjustTangent(eRightWeight, 0.9);
    key.SetTangeantWeightMode(KFCURVE_WEIGHT_MASK);
    EXPECT_EQ(key.GetDataFloat(eTcbBias), 0.3f);
    EXPECT_EQ(key.GetTangeantWeightMode(), 0u);

    // A key that becomes cubic gets the default weights, but not if it has TCB tangents.
    key.SetInterpolation(KFCURVE_INTERP_LINEAR);
    key.SetInterpolation(KFCURVE_INTERP_CUBIC);
    EXPECT_EQ(key.GetDataFloat(eTcbBias), 0.3f);

    // With user tangents, the key has weights again.
    key.SetTangeantMode(KFCURVE_TAN_USER);
    EXPECT_EQ(key.GetDataDouble(eRightWeight), double(KFCURVE_DEFAULT_WEIGHT));
    EXPECT_EQ(key.GetDataDouble(eNextLeftWeight), double(KFCURVE_DEFAULT_WEIGHT));
}

TEST(CurveKey, SetTangentWeightAndAdjustTangentKeepsShapeForSmallWeights)
{
    // Weights are truncated to steps of 1/9999. The shape of the curve depends on the product of slope and
    // weight.
    for (const double weight : {0.00005, 0.00019, 0.0051234, 0.3}) {
        KFCurveKey key;
        key.Set(KTime(0), 0.0f, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 100.0f, 100.0f);
        key.SetTangentWeightAndAdjustTangent(eNextLeftWeight, weight);
        EXPECT_EQ(key.GetDataFloat(eRightDerivative), 100.0f);
        // For weights below 0.01, the slope is adjusted so that the product stays exact.
        EXPECT_NEAR(key.GetDataFloat(eNextLeftDerivative) * key.GetDataDouble(eNextLeftWeight) /
                        (100.0 * weight),
                    1.0, weight < 0.01 ? 1e-6 : 1e-3)
            << weight;
    }
}

TEST(CurveKey, SetSelectedKeepsInterpolationAndConstantMode)
{
    // A key stores all these settings as flags of the same number.
    KFCurveKey key;
    key.Set(KTime(5), 2.0f, KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_NEXT);
    key.SetSelected(true);
    EXPECT_TRUE(key.GetSelected());
    key.SetSelected(false);
    EXPECT_FALSE(key.GetSelected());
    EXPECT_EQ(key.GetConstantMode(), KFCURVE_CONST_NEXT);
    EXPECT_EQ(key.GetInterpolation(), KFCURVE_INTERP_CONSTANT);
}
