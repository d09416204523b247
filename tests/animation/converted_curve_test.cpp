#include "zemfilesdk/animation/converted_curve_p.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/animation/curve_helpers.h"

using namespace zemsdk_vq_infra;

namespace {

double Convert(double value)
{
    return std::exp(value / 5);
}

}  // namespace

TEST(ConvertedCurve, ShowsAtEachTimeWhatIsComputedFromTheValue)
{
    CurveMaker maker(1);
    for (int round = 0; round < 200; ++round) {
        KFCurve curve, converted;
        const bool isWeighted = round % 2 == 0;
        for (uint32_t i = maker.GetOneOf({1, 2, 10}); i > 0; --i) maker.AddAnyKey(curve, isWeighted);
        curve.SetPostExtrapolation(KFCURVE_EXTRAP_REPETITION);
        curve.SetPostExtrapolationCount(2);
        KFCurveConvert(curve, converted, Convert);
        // Right behind a key, a short handle bends the curve within a fraction of a frame.
        const double precision = isWeighted ? 2e-3 : 2e-4;
        const double end = curve.KeyGetTime(curve.KeyGetCount() - 1).GetSecondDouble();
        for (double seconds = -1; seconds < 2 * end + 1; seconds += 0.01) {
            const double wanted = Convert(double(curve.Evaluate(Seconds(seconds))));
            ASSERT_NEAR(double(converted.Evaluate(Seconds(seconds))), wanted, wanted * precision)
                << "round " << round << " at " << seconds;
        }
    }
}

TEST(ConvertedCurve, HasOnlyTheKeysThatItsShapeTakes)
{
    const double nan = std::nan("");
    const struct {
        const char* name;
        double period;
        std::vector<double> values;
        int fewest, most;
    } cases[] = {
        {"nothing", 1, {}, 0, 0},
        {"one key", 1, {3}, 1, 1},
        {"a short way", 1, {0, 5}, 3, 8},
        {"a long time", 3600, {0, 5}, 3, 8},
        {"samples of what stands still", 1 / 30., std::vector<double>(1000, 4.0), 2, 2},
        {"samples of a straight way", 1 / 30., {0, .1, .2, .3, .4, .5, .6, .7, .8, .9, 1}, 2, 4},
        {"a jump between two frames", 1 / 30., {0, 0, 0, 9, 9, 9}, 4, 6},
        {"no numbers", 3600, {0, nan, 0, nan, 0}, 0, 1100},
    };
    for (const auto& c : cases) {
        KFCurve curve, converted;
        for (size_t i = 0; i < c.values.size(); ++i) {
            curve.ResizeKeyBuffer(int(i) + 1);
            curve.KeySet(int(i), Seconds(c.period * double(i)), float(c.values[i]), KFCURVE_INTERP_LINEAR, 0);
        }
        KFCurveConvert(curve, converted, Convert);
        EXPECT_GE(converted.KeyGetCount(), c.fewest) << c.name;
        EXPECT_LE(converted.KeyGetCount(), c.most) << c.name;
    }
}
