#include "zemfilesdk/animation/frame_times_p.h"

#include <cmath>
#include <cstdlib>
#include <optional>

#include "zemfilesdk/animation/curve_key.h"

namespace zemsdk_vq_infra {

namespace {

/// The start times of frames whose duration isn't a whole number of ticks.
class KFractionalFrames {
public:
    /// `period` is the duration of a frame, rounded to ticks.
    explicit KFractionalFrames(KTime period)
    {
        const int64_t ticks = period.Get();
        if (ticks <= 0 || KTime::kSecondTicks % ticks == 0) return;
        mIsFilm = ticks == kTwoFilmFrames / 2 || ticks == kTwoFilmFrames / 2 + 1;
        mTicks = double(kTwoFilmFrames) / 2;
        // Find the exact frame rate that belongs to the rounded period: a whole number, a number with up to
        // three decimals, or a fraction such as 60000 / 1001.
        for (const double part : {1.0, 1000.0, 1001.0}) {
            if (IsValid()) return;
            const double rate = std::round(double(KTime::kSecondTicks) / double(ticks) * part) / part;
            mTicks = double(KTime::kSecondTicks) / rate;
            if (KTime::TicksFromDouble(mTicks) == ticks) mRate = rate;
        }
    }

    /// Whether to calculate times with `Get`, because adding up the rounded period would be inexact. Returns
    /// false if a second is an exact multiple of the period, or if no frame rate fits the period.
    bool IsValid() const { return mIsFilm || mRate > 0; }

    KTime Get(int64_t index) const
    {
        KTime time;
        if (mIsFilm) {
            time.SetTime(0, 0, 0, int(index), 0, KTime::eRate23976);
        } else {
            time.SetSecondDouble(double(index) / mRate);
        }
        return time;
    }

    /// Returns the index of the frame whose start is nearest to `time`. Returns nothing if `IsValid` is
    /// false or the index is too large for an `int`.
    std::optional<int64_t> Find(KTime time) const
    {
        const double index = std::round(double(time.Get()) / mTicks);
        if (!IsValid() || !(std::fabs(index) < INT32_MAX)) return std::nullopt;
        return int64_t(index);
    }

    /// Whether the frame `index` starts at `time`. Tolerates a difference of one tick for each frame since
    /// time 0, because hosts with a custom frame rate add up rounded durations. At 23.976 frames per second,
    /// the time must match exactly.
    bool BeginsAt(int64_t index, KTime time) const
    {
        const int64_t distance = std::abs((Get(index) - time).Get());
        return distance <= (mIsFilm ? 0 : std::abs(index) + 1);
    }

private:
    /// The duration of two frames at 23.976 frames per second, in ticks. A single frame isn't a whole number
    /// of ticks.
    static constexpr int64_t kTwoFilmFrames = 3852695835;

    bool mIsFilm = false;
    double mRate = 0;
    /// The exact duration of a frame in ticks.
    double mTicks = 0;
};

}  // namespace

KTime KFCurveGetFramePeriod(double frameRate)
{
    // Accept rounded rates, such as 29.97 instead of 30000 / 1001.
    constexpr double kRounding = 0.001;
    const KTime::ETimeMode mode = KTime::ConvertFrameRateToTimeMode(frameRate, kRounding);
    KTime period;
    if (mode != KTime::eRateDefault && mode != KTime::eRateCustom)
        period.SetTime(0, 0, 0, 1, 0, mode);
    else if (frameRate > 0)
        period.Set(KTime::TicksFromDouble(double(KTime::kSecondTicks) / frameRate));
    return period;
}

KTime KFCurveGetFrameAt(KTime time, KTime period)
{
    const KFractionalFrames frames(period);
    const std::optional<int64_t> index = frames.Find(time);
    if (!index) return time - KTime(time.Get() % period.Get());
    if (frames.BeginsAt(*index, time)) return time;
    const KTime frame = frames.Get(*index);
    if (time >= KTime(0)) return frame > time ? frames.Get(*index - 1) : frame;
    return frame < time ? frames.Get(*index + 1) : frame;
}

KTime KFCurveGetNextFrame(KTime time, KTime period)
{
    const KFractionalFrames frames(period);
    const std::optional<int64_t> index = frames.Find(time);
    if (index && frames.BeginsAt(*index, time)) return frames.Get(*index + 1);
    return time > KFCURVE_INFINITE_TIME - period ? KFCURVE_INFINITE_TIME : time + period;
}

}  // namespace zemsdk_vq_infra
