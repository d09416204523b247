// Both key reducers and the rotation filters: "ratio" is the time of 200,000 keys against that of 100,000,
// and at most 2.3.

#include <malloc.h>

#include <cmath>

#include "benchmarks/compare.h"
#include "zemfilesdk/animation/constant_key_reducer.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/gimbal_killer.h"
#include "zemfilesdk/animation/key_reducer.h"
#include "zemfilesdk/animation/unroll.h"

using namespace zemsdk_vq_infra;

namespace {

// Stairs of ten equal keys: frames 0 to 9 give 0, frames 10 to 19 give 1, and frame 70 starts
// again at 0.
float Rests(int frame)
{
    return float(frame / 10 % 7);
}

float Waves(int frame)
{
    return float(50 * std::sin(frame / 20.0) + 9 * std::sin(frame / 3.1));
}

// Alternates between 0 and 10, so no key lies on the line between its neighbours.
float Zigzag(int frame)
{
    return float(frame % 2 * 10);
}

// Turns by 3 degrees a frame and wraps: frame 119 gives 357, frame 120 gives 0.
float Spin(int frame)
{
    return float(frame * 3 % 360);
}

template <typename Filter>
void Growth(benchmark::State& state, Filter filter, float (*getValue)(int), bool onFirstHalf = false)
{
    // Else the larger run alone pays for fresh pages, which the smaller one finds waiting.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_TOP_PAD, 64 << 20);
    // Without mapped blocks the large arrays come from the heap too, where the two settings above
    // apply.
    mallopt(M_MMAP_MAX, 0);
    KFCurve many, half;
    for (int frame = 0; frame < 200000; ++frame) {
        const KTime time(frame * (KTime::kSecondTicks / 30));
        many.KeyAppendFast(time, getValue(frame));
        if (frame < 100000) half.KeyAppendFast(time, getValue(frame));
    }
    // Filters change the curves they get, so each run works on fresh copies. The copying is part
    // of the measured time on both sides.
    const auto run = [&](const KFCurve& curve) {
        KFCurve x(curve), y(curve), z(curve);
        KFCurve* curves[] = {&x, &y, &z};
        // The filter is shared by both sizes, so the stop time has to be set again before each
        // `Apply`: key 100,000 for the larger curve, key 50,000 for the smaller.
        if (onFirstHalf) filter.SetStopTime(curve.KeyGetTime(curve.KeyGetCount() / 2));
        filter.Apply(curves, 3);
    };
    // This run outside Compare makes the heap grow to what the larger size needs.
    run(many);
    Compare(
        state, [&] { run(many); }, [&] { run(half); });
}

BENCHMARK_CAPTURE(Growth, ConstantKeys, KFCurveFilterConstantKeyReducer(), Rests)->UseManualTime();
BENCHMARK_CAPTURE(Growth, FitWaves, KFCurveFilterKeyReducer(), Waves)->UseManualTime();
BENCHMARK_CAPTURE(Growth, FitRests, KFCurveFilterKeyReducer(), Rests)->UseManualTime();
BENCHMARK_CAPTURE(Growth, FitZigzag, KFCurveFilterKeyReducer(), Zigzag)->UseManualTime();
BENCHMARK_CAPTURE(Growth, Unroll, KFCurveFilterUnroll(), Spin)->UseManualTime();
BENCHMARK_CAPTURE(Growth, GimbalKiller, KFCurveFilterGimbleKiller(), Spin)->UseManualTime();
BENCHMARK_CAPTURE(Growth, UnrollSpan, KFCurveFilterUnroll(), Spin, true)->UseManualTime();
BENCHMARK_CAPTURE(Growth, GimbalKillerSpan, KFCurveFilterGimbleKiller(), Spin, true)->UseManualTime();

}  // namespace

BENCHMARK_MAIN();
