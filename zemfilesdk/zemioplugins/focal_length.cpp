#include "zemfilesdk/zemioplugins/focal_length_p.h"

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/key_reducer.h"
#include "zemfilesdk/attributes/camera.h"

namespace zemsdk_vq_infra {

namespace {

double GetLens(const KZemCamera& camera, float angle)
{
    // Limit the angle, because there is no valid focal length for 0 and 180 degrees.
    constexpr double kNarrowest = 0.01, kWidest = 179.99;
    return camera.ComputeFocalLength(std::clamp(double(angle), kNarrowest, kWidest));
}

/// Converts the angles of view in `angles` to focal lengths, and appends these to `lenses` as keys. Also adds
/// keys between those of `angles`, because interpolated focal lengths don't match interpolated angles.
void AddLenses(KFCurve& lenses, const KFCurve& angles, const KZemCamera& camera)
{
    constexpr uint64_t kFrame = KTime::kSecondTicks / 30;
    // These limits keep a small file from causing millions of keys. More keys wouldn't make a visible
    // difference.
    constexpr int kMaxParts = 64, kMaxKeys = 10'000;
    const int count = angles.KeyGetCount();
    const auto mostParts = uint64_t(std::clamp(kMaxKeys / count, 1, kMaxParts));
    const KFCurveModification modification(lenses);
    for (int i = 0, hint = 0; i < count; ++i) {
        const KTime start = angles.KeyGetTime(i);
        const bool isStep = angles.KeyGetInterpolation(i) == KFCURVE_INTERP_CONSTANT;
        const uint64_t span = i + 1 < count ? KFCurveGetTicks(start, angles.KeyGetTime(i + 1)) : 0;
        const uint64_t parts = isStep ? 1 : std::clamp<uint64_t>(span / kFrame, 1, mostParts);
        for (uint64_t part = 0; part < parts; ++part) {
            const KTime time(int64_t(uint64_t(start.Get()) + span / parts * part));
            const float angle = part == 0 ? angles.KeyGetValue(i) : angles.Evaluate(time, &hint);
            const int key = lenses.KeyGetCount();
            lenses.ResizeKeyBuffer(key + 1);
            // The curve `angles` can bend or jump at its keys. Smooth interpolation would distort the bends
            // and jumps, so interpolate linearly next to the keys of `angles`.
            const bool isBesideKey = part == 0 || part + 1 == parts;
            lenses.KeySet(key, time, float(GetLens(camera, angle)),
                          isStep        ? KFCURVE_INTERP_CONSTANT
                          : isBesideKey ? KFCURVE_INTERP_LINEAR
                                        : KFCURVE_INTERP_CUBIC,
                          isStep ? angles.KeyGetConstantMode(i) : uint32_t(KFCURVE_TAN_AUTO));
        }
    }
}

}  // namespace

void KZemAnimateFocalLength(KZemCamera& camera, KZemProperty angle, const char* takeName)
{
    const KFCurve* angles = angle.GetKFCurve(nullptr, takeName);
    if (!angles || angles->KeyGetCount() == 0) return;
    KFCurve lenses;
    // Copy settings such as the extrapolation, but no keys.
    lenses.CopyFrom(*angles, false);
    const double still = camera.FocalLength.Get();
    lenses.SetValue(float(still));
    AddLenses(lenses, *angles, camera);

    constexpr double kPrecision = 1e-3;
    float shortest = lenses.KeyGetValue(0);
    for (int i = 1; i < lenses.KeyGetCount(); ++i) shortest = std::min(shortest, lenses.KeyGetValue(i));
    KFCurveFilterKeyReducer reducer;
    reducer.SetPrecision(double(shortest) * kPrecision);
    reducer.Apply(lenses);

    // Don't add a curve that only repeats the value of the property. If a host changed the property later,
    // the curve would override the new value.
    constexpr double kRounding = 1e-6;
    const bool isStill =
        !KFCurveIsAnimated(lenses) && std::abs(double(lenses.KeyGetValue(0)) - still) <= still * kRounding;
    if (!isStill) camera.FocalLength.GetKFCurveNode(true, takeName);
    if (KFCurve* own = camera.FocalLength.GetKFCurve(nullptr, takeName)) own->CopyFrom(lenses, true);
}

}  // namespace zemsdk_vq_infra
