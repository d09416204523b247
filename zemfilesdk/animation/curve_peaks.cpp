// The peaks and valleys of a curve between two keys.

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Where the slope a·s² + b·s + c of a segment is 0; s runs from 0 to 1 over the segment, and the places
/// found may lie outside. Returns how many there are.
int FindLevelPlaces(float a, float b, float c, float (&places)[2])
{
    // Equal values with opposite slopes make a parabola, which has one.
    if (a == 0.0f) {
        places[0] = -c / b;
        return b != 0.0f ? 1 : 0;
    }
    const float discriminant = b * b - 4.0f * a * c;
    if (!(discriminant >= 0.0f)) return 0;
    const float root = std::sqrt(discriminant);
    places[0] = (-b - root) / (2.0f * a);
    places[1] = (-b + root) / (2.0f * a);
    if (places[0] > places[1]) std::swap(places[0], places[1]);
    return root > 0.0f ? 2 : 1;
}

}  // namespace

int KFCurve::FindPeaks(int index, KTime& peakTime1, KTime& peakTime2) const
{
    if (index < 0 || index >= KeyGetCount() - 1) return 0;
    const KTime start = KeyGetTime(index);
    const KTime end = KeyGetTime(index + 1);
    const double duration = KFCurveGetSeconds(start, end);

    // The segment as a Bezier curve of its values.
    const float p0 = KeyGetValue(index);
    const float p3 = KeyGetValue(index + 1);
    const float p1 = float(p0 + KeyGetRightDerivative(index) * duration / 3.0);
    const float p2 = float(p3 - KeyGetLeftDerivative(index + 1) * duration / 3.0);
    float places[2];
    const int count = FindLevelPlaces(3 * p3 - 9 * p2 + 9 * p1 - 3 * p0, 6 * p2 - 12 * p1 + 6 * p0,
                                      3 * p1 - 3 * p0, places);

    KTime* const times[] = {&peakTime1, &peakTime2};
    int inside = 0;
    for (int i = 0; i < count; ++i) {
        times[i]->SetSecondDouble(start.GetSecondDouble() + places[i] * duration);
        if (start < *times[i] && *times[i] < end) *times[inside++] = *times[i];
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

}  // namespace zemsdk_vq_infra
