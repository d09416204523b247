// Finds the peaks and valleys of a curve between two keys, and calculates the rotation between two
// directions.

#include "zemfilesdk/animation/curve_peaks.h"

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

namespace {

/// Finds the parameters at which a cubic Bezier curve has a slope of 0, and returns how many there are.
/// `first`, `middle` and `last` are the differences between successive control points. The curve has
/// parameters from 0 to 1, but the results can be outside this range.
int FindZeroSlopes(double first, double middle, double last, double (&parameters)[2])
{
    // The slope at the parameter s is 3 * (a * s^2 + b * s + c).
    const double a = first - 2 * middle + last, b = 2 * (middle - first), c = first;
    const double discriminant = 4 * (middle * middle - first * last);
    if (!(discriminant >= 0)) return 0;

    // This variant of the quadratic formula avoids the difference of two similar numbers, which would be
    // inaccurate if `a` is close to 0, as for a symmetric peak.
    const double q = -(b + std::copysign(std::sqrt(discriminant), b)) / 2;
    int count = 0;
    if (a != 0) parameters[count++] = q / a;
    if (q != 0 && (count == 0 || discriminant > 0)) parameters[count++] = c / q;
    if (count == 2 && parameters[0] > parameters[1]) std::swap(parameters[0], parameters[1]);
    // If the slope at the end of the curve is 0, one result has to be exactly 1. If rounding errors made it
    // smaller, the end would count as a peak.
    if (count > 0 && last == 0)
        parameters[count == 2 && std::abs(parameters[1] - 1) < std::abs(parameters[0] - 1) ? 1 : 0] = 1;
    return count;
}

}  // namespace

int KFCurve::FindPeaks(int index, KTime& peakTime1, KTime& peakTime2) const
{
    if (index < 0 || index >= KeyGetCount() - 1) return 0;
    const KTime start = KeyGetTime(index);
    const KTime end = KeyGetTime(index + 1);
    const double duration = KFCurveGetSeconds(start, end);

    const double first = KeyGetRightDerivative(index) * duration / 3;
    const double last = KeyGetLeftDerivative(index + 1) * duration / 3;
    const double middle = double(KeyGetValue(index + 1)) - KeyGetValue(index) - first - last;
    double parameters[2];
    const int count = FindZeroSlopes(first, middle, last, parameters);

    KTime* const times[] = {&peakTime1, &peakTime2};
    int inside = 0;
    for (int i = 0; i < count; ++i) {
        times[i]->SetSecondDouble(start.GetSecondDouble() + parameters[i] * duration);
        if (0 < parameters[i] && parameters[i] < 1 && start < *times[i] && *times[i] < end)
            *times[inside++] = *times[i];
    }
    return inside;
}

int KFCurve::FindPeaks(int index, KTime& peakTime1, float& peak1, KTime& peakTime2, float& peak2) const
{
    const int count = FindPeaks(index, peakTime1, peakTime2);
    if (count > 0) peak1 = Evaluate(peakTime1);
    if (count > 1) peak2 = Evaluate(peakTime2);
    return count;
}

int KFCurve::FindPeaks(int index, float& peak1, float& peak2) const
{
    KTime time1, time2;
    return FindPeaks(index, time1, peak1, time2, peak2);
}

bool AxisAlignmentInEulerAngle(const double* origin, const double* from, const double* to, double* angles)
{
    const auto toVector = [](const double* point) { return KZemVector4(point[0], point[1], point[2]); };
    KZemVector4 result;
    KZemVector4::AxisAlignmentInEulerAngle(toVector(origin), toVector(from), toVector(to), result);
    for (int i = 0; i < 3; ++i) angles[i] = result[i];
    return true;
}

}  // namespace zemsdk_vq_infra
