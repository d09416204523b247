#include "zemfilesdk/animation/converted_curve_p.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

/// A part of the curve that one key of the result may show. `from` is the last key at or before its start,
/// `to` the first one at or behind its stop.
struct KStretch {
    KTime start, stop;
    int from, to;
};

/// With which a cubic piece leaves its first key and reaches its last one, in value per second.
struct KSlopes {
    double start, stop;
};

KTime GetBetween(KTime start, KTime stop, uint64_t part, uint64_t partCount)
{
    return KTime(int64_t(uint64_t(start.Get()) + KFCurveGetTicks(start, stop) / partCount * part));
}

class KConversion {
public:
    KConversion(const KFCurve& curve, const std::function<double(double)>& convert)
        : mCurve(curve), mConvert(convert)
    {
    }

    double GetValue(KTime time) { return mConvert(double(mCurve.Evaluate(time, &mHint))); }

    /// Nothing when no cubic piece shows the stretch.
    std::optional<KSlopes> Fit(const KStretch& stretch)
    {
        const auto [start, stop, from, to] = stretch;
        KSlopes slopes = {GetSlope(start, eRightSide), GetSlope(stop, eLeftSide)};
        if (IsShown(stretch, slopes)) return slopes;
        // Samples of a smooth motion have corners that it doesn't have.
        if (from > 0) slopes.start = (slopes.start + GetSlope(start, eLeftSide)) / 2;
        if (to < mCurve.KeyGetCount() - 1) slopes.stop = (slopes.stop + GetSlope(stop, eRightSide)) / 2;
        return IsShown(stretch, slopes) ? std::optional(slopes) : std::nullopt;
    }

private:
    double GetSlope(KTime time, EKeySide side)
    {
        const double value = double(mCurve.Evaluate(time, &mHint));
        const double step = std::max(std::abs(value), 1.0) * 1e-4;
        const float slope = side == eLeftSide ? mCurve.EvaluateLeftDerivative(time, &mHint)
                                              : mCurve.EvaluateRightDerivative(time, &mHint);
        return double(slope) * (mConvert(value + step) - mConvert(value - step)) / (2 * step);
    }

    /// Asks at the keys, and seven times between two of them.
    bool IsShown(const KStretch& stretch, const KSlopes& slopes)
    {
        constexpr uint64_t kParts = 8;
        constexpr double kPrecision = 1e-4;
        const double span = KFCurveGetSeconds(stretch.start, stretch.stop);
        const double first = GetValue(stretch.start), last = GetValue(stretch.stop);
        const double leaving = first + slopes.start * span / 3, reaching = last - slopes.stop * span / 3;
        for (int key = stretch.from; key < stretch.to; ++key) {
            const KTime start = std::max(stretch.start, mCurve.KeyGetTime(key));
            const KTime stop = std::min(stretch.stop, mCurve.KeyGetTime(key + 1));
            for (uint64_t part = 0; part < kParts; ++part) {
                const KTime time = GetBetween(start, stop, part, kParts);
                const double wanted = GetValue(time);
                const double b = KFCurveGetSeconds(stretch.start, time) / span, a = 1 - b;
                const double shown =
                    a * a * (a * first + 3 * b * leaving) + b * b * (3 * a * reaching + b * last);
                // What is no number isn't shown either.
                if (!(std::abs(shown - wanted) <= std::abs(wanted) * kPrecision)) return false;
            }
        }
        return true;
    }

    const KFCurve& mCurve;
    const std::function<double(double)>& mConvert;
    int mHint = 0;
};

}  // namespace

void KFCurveConvert(const KFCurve& curve, KFCurve& converted, const std::function<double(double)>& convert)
{
    // How it goes from one frame to the next, nobody sees.
    constexpr uint64_t kFrame = KTime::kSecondTicks / 24, kShortest = kFrame / 8;
    const KFCurveModification modification(converted);
    converted.CopyFrom(curve, false);
    converted.SetValue(float(convert(double(curve.GetValue()))));
    const int count = curve.KeyGetCount();
    if (count == 0) return;

    KConversion conversion(curve, convert);
    const auto addKey = [&](KTime time, uint32_t interpolation, uint32_t mode, const KSlopes& slopes) {
        KFCurveKey key;
        key.Set(time, float(conversion.GetValue(time)), interpolation, mode, float(slopes.start),
                float(slopes.stop));
        converted.KeySet(converted.KeyGetCount(), key);
    };
    // What a few keys can cost is bounded.
    int64_t cutsLeft = 1000 + 4 * int64_t(count);
    std::vector<KStretch> stretches;
    if (count > 1) stretches.push_back({curve.KeyGetTime(0), curve.KeyGetTime(count - 1), 0, count - 1});
    while (!stretches.empty()) {
        const KStretch stretch = stretches.back();
        const auto [start, stop, from, to] = stretch;
        stretches.pop_back();
        const bool hasKeys = to - from > 1;
        if (!hasKeys && curve.KeyGetInterpolation(from) == KFCURVE_INTERP_CONSTANT) {
            addKey(start, KFCURVE_INTERP_CONSTANT, curve.KeyGetConstantMode(from), {});
        } else if (const std::optional<KSlopes> slopes = conversion.Fit(stretch)) {
            addKey(start, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, *slopes);
        } else if (hasKeys) {
            const int middle = from + (to - from) / 2;
            stretches.push_back({curve.KeyGetTime(middle), stop, middle, to});
            stretches.push_back({start, curve.KeyGetTime(middle), from, middle});
        } else if (KFCurveGetTicks(curve.KeyGetTime(from), curve.KeyGetTime(to)) > kFrame &&
                   KFCurveGetTicks(start, stop) > kShortest && cutsLeft-- > 0) {
            const KTime middle = GetBetween(start, stop, 1, 2);
            stretches.push_back({middle, stop, from, to});
            stretches.push_back({start, middle, from, to});
        } else {
            addKey(start, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_AUTO, {});
        }
    }
    const uint32_t interpolation = curve.KeyGetInterpolation(count - 1);
    if (interpolation == KFCURVE_INTERP_CONSTANT) {
        addKey(curve.KeyGetTime(count - 1), interpolation, curve.KeyGetConstantMode(count - 1), {});
    } else {
        addKey(curve.KeyGetTime(count - 1), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, {});
    }
}

}  // namespace zemsdk_vq_infra
