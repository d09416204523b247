#include "zemfilesdk/animation/frame_times_p.h"

#include <cmath>
#include <optional>

#include "zemfilesdk/animation/curve_key.h"

namespace zemsdk_vq_infra {

namespace {

/// Two frames of 23.976 a second.
constexpr int64_t kTwoFilmFrames = 3852695835;

bool IsFilmFrame(KTime period)
{
    return period.Get() == kTwoFilmFrames / 2 || period.Get() == kTwoFilmFrames / 2 + 1;
}

KTime GetFilmFrame(int64_t number)
{
    KTime time;
    time.SetTime(0, 0, 0, int(number), 0, KTime::eRate23976);
    return time;
}

/// The number of the frame next to a time. Nothing where frames can't be numbered any more.
std::optional<int64_t> FindFilmFrame(KTime time)
{
    const double number = std::round(double(time.Get()) / (double(kTwoFilmFrames) / 2));
    if (!(std::fabs(number) < INT32_MAX)) return std::nullopt;
    return int64_t(number);
}

}  // namespace

KTime KFCurveGetFramePeriod(double frameRate)
{
    // Rates like 30000 / 1001 are given with few digits.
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
    const std::optional<int64_t> number = IsFilmFrame(period) ? FindFilmFrame(time) : std::nullopt;
    if (!number) return time - KTime(time.Get() % period.Get());
    const KTime frame = GetFilmFrame(*number);
    if (time >= KTime(0)) return frame > time ? GetFilmFrame(*number - 1) : frame;
    return frame < time ? GetFilmFrame(*number + 1) : frame;
}

KTime KFCurveGetNextFrame(KTime time, KTime period)
{
    const std::optional<int64_t> number = IsFilmFrame(period) ? FindFilmFrame(time) : std::nullopt;
    if (number && GetFilmFrame(*number) == time) return GetFilmFrame(*number + 1);
    return time > KFCURVE_INFINITE_TIME - period ? KFCURVE_INFINITE_TIME : time + period;
}

}  // namespace zemsdk_vq_infra
