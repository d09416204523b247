#include <malloc.h>

#include "benchmarks/compare.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/key_sync.h"

using namespace zemsdk_vq_infra;

/// Three channels of which no two have a key at the same time.
struct Channels {
    KFCurve curves[3];

    explicit Channels(int keyCount)
    {
        for (int k = 0; k < keyCount; ++k)
            curves[k % 3].KeyAppendFast(KTime(k * KTime::kSecondTicks / 30), float(k % 10));
    }

    void SyncCopies() const
    {
        KFCurve copies[] = {curves[0], curves[1], curves[2]};
        KFCurve* group[] = {&copies[0], &copies[1], &copies[2]};
        KFCurveFilterKeySync().Apply(group, 3);
    }
};

/// Twice the keys may take 2.3 times as long.
static void KeySyncOfTwiceTheKeys(benchmark::State& state)
{
    // Else the larger run alone pays for fresh pages, which the smaller one finds waiting.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_TOP_PAD, 64 << 20);
    const Channels many(200000), half(100000);
    Compare(
        state, [&] { many.SyncCopies(); }, [&] { half.SyncCopies(); });
}
BENCHMARK(KeySyncOfTwiceTheKeys)->Iterations(10)->UseManualTime();

BENCHMARK_MAIN();
