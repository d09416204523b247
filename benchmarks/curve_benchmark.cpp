/*
 * Times the evaluation of three curves that share one hint, where the middle one has 2 keys and
 * its neighbours 10,000, against three curves of 2 keys. The ratio shows what many keys cost when
 * the hint comes from another curve.
 */
#include <random>

#include "benchmarks/compare.h"
#include "zemfilesdk/animation/curve.h"

using namespace zemsdk_vq_infra;

/// The three channels of a node, whose evaluation passes one hint from curve to curve.
struct Channels {
    KFCurve curves[3];

    Channels(int first, int second, int third, bool evenly)
    {
        const int counts[] = {first, second, third};
        std::mt19937 random(1);
        for (int i = 0; i < 3; ++i) {
            KTime time(0);
            for (int k = 0; k < counts[i]; ++k) {
                curves[i].KeyAppendFast(time, float(k % 10));
                const int64_t step = kEnd / (counts[i] - 1);
                // Random steps lie between 0 and 2 * step - 1, so on average the keys still span
                // about `kEnd`. The fixed seed repeats them in every run. A count must be at least
                // 2, as the step divides by count - 1.
                time += KTime(evenly ? step : int64_t(random()) % (2 * step));
            }
        }
    }

    float Play() const
    {
        float sum = 0;
        int hint = 0;
        for (int64_t time = 0; time < kEnd; time += kEnd / 3000) {
            for (const KFCurve& curve : curves) sum += curve.Evaluate(KTime(time), &hint);
        }
        return sum;
    }

    static constexpr int64_t kEnd = 400 * KTime::kSecondTicks;
};

static void SharedHint(benchmark::State& state)
{
    const Channels many(10000, 2, 10000, state.range(0) != 0);
    const Channels few(2, 2, 2, true);
    Compare(
        state, [&] { benchmark::DoNotOptimize(many.Play()); }, [&] { benchmark::DoNotOptimize(few.Play()); });
}
BENCHMARK(SharedHint)->ArgName("even")->Arg(1)->Arg(0)->UseManualTime();

BENCHMARK_MAIN();
