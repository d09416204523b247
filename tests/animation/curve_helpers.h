/*
 * Supplies test data for curves: times given in seconds, the key values of a curve, and random
 * keys. A `CurveMaker` appends keys one at a time, and each new key starts from the time of the
 * curve's last one. Its random choices all draw from one seeded generator, so an added or removed
 * draw changes the data that follows.
 */
#pragma once

#include <random>
#include <vector>

#include "zemfilesdk/animation/curve.h"

inline zemsdk_vq_infra::KTime Seconds(double seconds)
{
    zemsdk_vq_infra::KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

inline std::vector<float> GetKeyValues(const zemsdk_vq_infra::KFCurve& curve)
{
    std::vector<float> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i) values.push_back(curve.KeyGetValue(i));
    return values;
}

/// Adds random keys to curves. The keys are 0.2 to 2 seconds apart, with values between -10 and 10.
class CurveMaker {
public:
    explicit CurveMaker(unsigned seed) : mRandom(seed) {}

    double Get(double low, double high) { return std::uniform_real_distribution<>(low, high)(mRandom); }

    // The list must not be empty, because `size() - 1` would wrap around. Repeating a value makes
    // it more likely.
    uint32_t GetOneOf(std::initializer_list<uint32_t> values)
    {
        return values.begin()[std::uniform_int_distribution<size_t>(0, values.size() - 1)(mRandom)];
    }

    /// Appends a key with random tangent data: auto values if its tangents are automatic, otherwise slopes.
    void AddKey(zemsdk_vq_infra::KFCurve& curve, uint32_t interpolation, uint32_t tangentMode,
                bool weighted = false)
    {
        using namespace zemsdk_vq_infra;
        const int index = curve.KeyGetCount();
        // The gap is always positive, so keys stay in ascending order.
        const KTime time = index == 0 ? Seconds(0) : curve.KeyGetTime(index - 1) + Seconds(Get(0.2, 2.0));
        const double range = tangentMode & KFCURVE_TAN_AUTO ? 150.0 : 20.0;
        curve.ResizeKeyBuffer(index + 1);
        // Weights are drawn even if the mask is 0, so `weighted` doesn't change the number of
        // draws here.
        curve.KeySet(index, time, float(Get(-10, 10)), interpolation, tangentMode, float(Get(-range, range)),
                     float(Get(-range, range)), weighted ? KFCURVE_WEIGHT_MASK : 0u, float(Get(0.05, 0.5)),
                     float(Get(0.05, 0.5)));
    }

    /// Appends a key with a random interpolation and tangent mode. Never uses TCB tangents.
    void AddAnyKey(zemsdk_vq_infra::KFCurve& curve, bool weighted = false)
    {
        using namespace zemsdk_vq_infra;
        // Cubic is listed three times out of five, so about 60% of the keys are cubic.
        const uint32_t interpolation =
            GetOneOf({KFCURVE_INTERP_CUBIC, KFCURVE_INTERP_CUBIC, KFCURVE_INTERP_CUBIC, KFCURVE_INTERP_LINEAR,
                      KFCURVE_INTERP_CONSTANT});
        const uint32_t mode =
            interpolation == KFCURVE_INTERP_CUBIC
                ? GetOneOf({KFCURVE_TAN_AUTO, KFCURVE_TAN_AUTO_BREAK, KFCURVE_TAN_AUTO | KFCURVE_TAN_CLAMP,
                            KFCURVE_TAN_USER, KFCURVE_TAN_USER_BREAK})
                : GetOneOf({KFCURVE_CONST_HOLD, KFCURVE_CONST_NEXT});
        // Linear keys discard the drawn mode. If `weighted` is true, about 70% of the keys get
        // weights.
        AddKey(curve, interpolation, interpolation == KFCURVE_INTERP_LINEAR ? 0 : mode,
               weighted && Get(0, 1) < 0.7);
    }

private:
    std::mt19937 mRandom;
};
