#include "zemfilesdk/zemioplugins/hrl/hrl_colors.h"

#include <algorithm>
#include <array>

namespace zemsdk_vq_infra {

namespace {

// The color indices 1 to 9 are basic colors, and 250 to 255 are grays. The indices between them belong to 24
// hues. Each hue has 5 levels of brightness, and a saturated and a pale color for each level.
constexpr int kFirstHue = 10;
constexpr int kFirstGray = 250;
constexpr int kIndicesPerHue = 10;
constexpr int kHuesPerBand = 8;
constexpr int kFullLevel = 4;

constexpr std::array<double, 3> kNamedColors[kFirstHue - 1] = {
    {1, 0, 0},
    {1, 1, 0},
    {0, 1, 0},
    {0, 1, 1},
    {0, 0, 1},
    {1, 0, 1},
    {1, 1, 1},
    {0.502, 0.502, 0.502},
    {0.753, 0.753, 0.753},
};

constexpr double kShades[] = {1.0, 0.65, 0.5, 0.3, 0.15};
/// `kShadeLimits[i]` is the limit for `kShades[i]`. A color gets the first shade whose limit is lower than
/// the color's highest channel. If there is none, the color gets the last shade, which has no limit.
constexpr double kShadeLimits[] = {0.85, 0.6, 0.4, 0.2};
constexpr double kGrayLimits[] = {0.4, 0.53, 0.66, 0.8, 0.93};

// Limits for the ratio of the lowest to the highest channel. Colors with a ratio above `kGrayShare` are
// treated as gray, and other colors with a ratio above `kPaleShare` as pale.
constexpr double kGrayShare = 0.8;
constexpr double kPaleShare = 0.2;

// clang-format off
/// The first color index of each hue: `kHues[highest][middle][column]`. `highest` and `middle` are the
/// channels with the highest and the middle value (0 is red). In column 0, the two values are almost equal.
/// In the last column, the middle value is almost as low as the lowest one.
constexpr int kHues[3][3][5] = {
    {{},                        { 50,  40,  30,  20,  10}, {210, 220, 230, 240,  10}},
    {{ 50,  60,  70,  80,  90}, {},                        {130, 120, 110, 100,  90}},
    {{210, 200, 190, 180, 170}, {130, 140, 150, 160, 170}, {}},
};
// clang-format on
constexpr double kHueLimits[] = {7.0 / 8, 5.0 / 8, 3.0 / 8, 1.0 / 8};

template <size_t N, class Test>
int FindFirst(const double (&limits)[N], Test test)
{
    return int(std::find_if(limits, limits + N, test) - limits);
}

}  // namespace

void TranslateColor(int index, zemVectorTemplate3<double>& color)
{
    if (!KIsHrlColor(index)) return;
    const int variant = index % kIndicesPerHue;
    if (index < kFirstHue) {
        for (int i = 0; i < 3; ++i) color[i] = kNamedColors[index - 1][i];
    } else if (index >= kFirstGray) {
        for (int i = 0; i < 3; ++i) color[i] = variant * 0.134 + 0.33;
    } else {
        const int hue = (index - kFirstHue) / kIndicesPerHue;
        const int band = hue / kHuesPerBand;
        const int step = hue % kHuesPerBand;
        int levels[3] = {};
        levels[band] = std::min(kHuesPerBand - step, kFullLevel);
        levels[(band + 1) % 3] = std::min(step, kFullLevel);
        for (int i = 0; i < 3; ++i) {
            const double white = index % 2 ? (kFullLevel - levels[i]) * 0.125 : 0;
            color[i] = (levels[i] * 0.25 + white) * kShades[variant / 2];
        }
    }
}

int GetACIFromColor(const zemVectorTemplate3<double>& color)
{
    const std::array<double, 3> rgb = {color[0], color[1], color[2]};
    for (int index = 1; index < kFirstHue; ++index) {
        if (rgb == kNamedColors[index - 1]) return index;
    }
    if (rgb == std::array<double, 3>{}) return kFirstGray;

    const int highest = int(std::max_element(rgb.begin(), rgb.end()) - rgb.begin());
    int middle = highest == 0 ? 1 : 0;
    int lowest = highest == 2 ? 1 : 2;
    if (rgb[middle] < rgb[lowest]) std::swap(middle, lowest);
    const double low = rgb[lowest] / rgb[highest];
    const double mid = rgb[middle] / rgb[highest];

    if (low > kGrayShare) {
        const double mean = (rgb[0] + rgb[1] + rgb[2]) / 3;
        return kFirstGray + FindFirst(kGrayLimits, [&](double limit) { return mean < limit; });
    }
    const int column = FindFirst(kHueLimits, [&](double limit) { return mid > low + (1 - low) * limit; });
    const int shade = FindFirst(kShadeLimits, [&](double limit) { return rgb[highest] > limit; });
    return kHues[highest][middle][column] + 2 * shade + (low > kPaleShare ? 1 : 0);
}

}  // namespace zemsdk_vq_infra
