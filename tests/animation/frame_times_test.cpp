#include "zemfilesdk/animation/frame_times_p.h"

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

namespace {

TEST(FrameTimes, SamplesDoNotDriftAwayFromFrames)
{
    // At some frame rates, the duration of a frame isn't a whole number of ticks. If samples were created by
    // adding the rounded duration again and again, they would drift away from the frames.
    for (const double rate : {12.0, 24.0, 47.952, 59.94, 60000 / 1001.0, 72.0, 90.0, 119.88}) {
        const KTime period = KFCurveGetFramePeriod(rate);
        KTime sample, frame;
        for (int i = 0; i < 100'000; ++i) {
            frame.SetSecondDouble(i / rate);
            ASSERT_EQ(sample, frame) << rate << ", frame " << i;
            // Halfway to the next frame, `KFCurveGetFrameAt` returns the start of the current frame.
            ASSERT_EQ(KFCurveGetFrameAt(frame + period / KTime(2), period), frame) << rate << ", frame " << i;
            sample = KFCurveGetNextFrame(sample, period);
        }
        // Hosts can add up rounded durations of frames. The result can differ slightly from the start of the
        // frame, but must still count as its start.
        const KTime counted(period.Get() * 99'999);
        EXPECT_EQ(KFCurveGetFrameAt(counted, period), counted) << rate;
        EXPECT_EQ(KFCurveGetNextFrame(counted, period), sample) << rate;
    }
}

}  // namespace
