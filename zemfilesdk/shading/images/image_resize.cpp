// Changes the width or the height of images.

#include <algorithm>
#include <cmath>
#include <new>
#include <numeric>
#include <vector>

#include "zemfilesdk/shading/images/channel_p.h"
#include "zemfilesdk/shading/images/image_p.h"

namespace zemsdk_vq_infra {

namespace {

using namespace channel;

enum class EAxis { eWidth, eHeight };

struct KFilter {
    KFilter(EScalingFilterMode mode, double width)
        : mMode(mode), mSupport(width != 0.0              ? width
                                : mode == eBoxFilter      ? 0.5
                                : mode == eGaussianFilter ? 3.0
                                                          : 1.0)
    {
    }

    /// Returns the weight of a sample at the distance `x` from the center of the filter. `MakeTaps`
    /// normalizes the weights, so constant factors are left out here.
    double WeightAt(double x) const
    {
        if (std::abs(x) > mSupport) return 0.0;
        switch (mMode) {
            case eBoxFilter:
                return 1.0;
            case eTriangleFilter:
                return mSupport - std::abs(x);
            case eGaussianFilter:
                return std::exp(-x * x / 2.0);
        }
        return 0.0;
    }

    EScalingFilterMode mMode;
    double mSupport;
};

/// Defines how a pixel of the resized image is computed: as the weighted sum of adjacent pixels in a row or
/// column of the original image. `mFirst` is the index of the first of these pixels. The sum of the weights
/// is 1.
struct KTaps {
    int mFirst = 0;
    std::vector<double> mWeights;
};

KTaps MakeTaps(const KFilter& filter, double scale, int oldSize, int sample)
{
    const double center = sample / scale;
    const KTaps nearest = {int(std::min(std::floor(center + 0.5), oldSize - 1.0)), {1.0}};
    if (!(filter.mSupport > 0.0)) return nearest;

    const double factor = std::min(scale, 1.0);
    const double support = filter.mSupport / factor;
    int left = int(std::max(std::floor(center - support), 0.0));
    int right = int(std::min(std::ceil(center + support), oldSize - 1.0));
    const double halfOfMostTaps = std::ceil(support);
    if (right - left > 2.0 * halfOfMostTaps) {
        if (left < halfOfMostTaps) {
            ++left;
        } else {
            --right;
        }
    }

    // Skip pixels with a weight of 0 at both ends of the range from `left` to `right`. They would cost time,
    // and 0 times an infinite value would make the weighted sum NaN.
    const auto weightOf = [&](int tap) { return filter.WeightAt((center - tap) * factor); };
    while (left <= right && weightOf(left) == 0.0) ++left;
    while (left <= right && weightOf(right) == 0.0) --right;
    KTaps taps = {left, {}};
    for (int tap = left; tap <= right; ++tap) taps.mWeights.push_back(weightOf(tap));
    const double sum = std::accumulate(taps.mWeights.begin(), taps.mWeights.end(), 0.0);
    if (!(sum > 0.0 && std::isfinite(sum))) return nearest;
    for (double& weight : taps.mWeights) weight /= sum;
    return taps;
}

template <class T>
T Round(double sum)
{
    // No weight is negative, and the sum of the weights is 1. So the result is in the range of the samples,
    // and needs no clamping.
    return T(std::is_floating_point_v<T> ? sum : sum + 0.5);
}

/// Resizes a row to the new width. Computes only the colors, not alpha. `allTaps` has an element for each
/// pixel of the new row.
template <class T>
void MixColumns(const unsigned char* row, size_t pixelSize, const std::vector<KTaps>& allTaps,
                unsigned char* to)
{
    for (const KTaps& taps : allTaps) {
        const unsigned char* from = row + size_t(taps.mFirst) * pixelSize;
        double first = 0.0;
        double second = 0.0;
        double third = 0.0;
        for (const double weight : taps.mWeights) {
            first += weight * Load<T>(from, 0);
            second += weight * Load<T>(from, 1);
            third += weight * Load<T>(from, 2);
            from += pixelSize;
        }
        Store(to, 0, Round<T>(first));
        Store(to, 1, Round<T>(second));
        Store(to, 2, Round<T>(third));
        to += pixelSize;
    }
}

/// Computes `count` adjacent values of a row. Each is the weighted sum of the values at the same position in
/// several rows of the original image. `count` is a template parameter so that the compiler can vectorize the
/// loops.
template <class T, size_t count>
void MixRun(const unsigned char* from, size_t rowSize, const std::vector<double>& weights, unsigned char* to)
{
    double sums[count] = {};
    for (size_t row = 0; row < weights.size(); ++row) {
        for (size_t i = 0; i < count; ++i) sums[i] += weights[row] * Load<T>(from + row * rowSize, i);
    }
    for (size_t i = 0; i < count; ++i) Store(to, i, Round<T>(sums[i]));
}

/// Computes a row of the resized image as the weighted sum of several rows of the original image. Reads many
/// adjacent values from one row before it continues with the next row, because this is faster than switching
/// rows for every value.
template <class T>
void MixRows(const unsigned char* from, size_t rowSize, const std::vector<double>& weights, unsigned char* to)
{
    constexpr size_t kRun = 256;
    size_t done = 0;
    for (; rowSize - done >= kRun * sizeof(T); done += kRun * sizeof(T))
        MixRun<T, kRun>(from + done, rowSize, weights, to + done);
    for (; done < rowSize; done += sizeof(T)) MixRun<T, 1>(from + done, rowSize, weights, to + done);
}

template <class T>
void Resample(const KZemImageData& source, const KZemImageData& destination, EAxis axis,
              const std::vector<KTaps>& allTaps)
{
    const size_t pixelSize = size_t(source.mFormat.PixelSize());
    const size_t alphaCount = source.mFormat.ChannelNumber() > kColors ? size_t(destination.mWidth) : 0;
    for (int y = 0; y < destination.mHeight; ++y) {
        unsigned char* const to = KZemPixelAt(destination, 0, y);
        if (axis == EAxis::eWidth) {
            MixColumns<T>(KZemPixelAt(source, 0, y), pixelSize, allTaps, to);
        } else {
            const KTaps& taps = allTaps[size_t(y)];
            MixRows<T>(KZemPixelAt(source, 0, taps.mFirst), KZemRowSize(source), taps.mWeights, to);
        }
        for (size_t x = 0; x < alphaCount; ++x) Store(to + x * pixelSize, kAlpha, kFullScale<T>);
    }
}

bool ResizeInto(const KZemImage& image, KZemImage& destination, EAxis axis, int newSize,
                const KFilter& filter)
{
    const KZemReadPixels from(image);
    if (!KZemHasPixels(from)) return false;
    const int width = axis == EAxis::eWidth ? newSize : from.mWidth;
    const int height = axis == EAxis::eHeight ? newSize : from.mHeight;
    destination.Init(from.mFormat, width, height);
    const KZemWritePixels to(destination);
    // Check the new size and format: subclasses of `KZemImage` can refuse changes to their properties.
    if (!to.mData || to.mWidth != width || to.mHeight != height || to.mFormat != from.mFormat) return false;

    const int oldSize = axis == EAxis::eWidth ? from.mWidth : from.mHeight;
    std::vector<KTaps> allTaps;
    try {
        allTaps.reserve(size_t(newSize));
        for (int i = 0; i < newSize; ++i)
            allTaps.push_back(MakeTaps(filter, double(newSize) / oldSize, oldSize, i));
    } catch (const std::bad_alloc&) {
        return false;
    }
    WithTypeOf(from.mFormat, [&](auto value) { Resample<decltype(value)>(from, to, axis, allTaps); });
    return true;
}

bool Resize(const KZemImage& image, KZemImage* destination, EAxis axis, int newSize, const KFilter& filter)
{
    if (!destination || newSize < 1) return false;
    if (destination != &image) return ResizeInto(image, *destination, axis, newSize, filter);

    if (newSize == (axis == EAxis::eWidth ? image.Width : image.Height).Get()) return false;
    KZemImage* before = image.TypedClone(nullptr, KZemObject::eDeepClone);
    if (!before) return false;
    const bool resized = ResizeInto(*before, *destination, axis, newSize, filter);
    if (!resized) destination->Init(before);
    before->Destroy();
    return resized;
}

}  // namespace

bool KZemImage::ResizeImageWidth(KZemImage* destination, int newWidth, EScalingFilterMode mode,
                                 double filterWidth) const
{
    return Resize(*this, destination, EAxis::eWidth, newWidth, {mode, filterWidth});
}

bool KZemImage::ResizeImageHeight(KZemImage* destination, int newHeight, EScalingFilterMode mode,
                                  double filterWidth) const
{
    return Resize(*this, destination, EAxis::eHeight, newHeight, {mode, filterWidth});
}

bool KZemImage::ResizeImageWidth(int newWidth, EScalingFilterMode mode, double filterWidth)
{
    return ResizeImageWidth(this, newWidth, mode, filterWidth);
}

bool KZemImage::ResizeImageHeight(int newHeight, EScalingFilterMode mode, double filterWidth)
{
    return ResizeImageHeight(this, newHeight, mode, filterWidth);
}

}  // namespace zemsdk_vq_infra
