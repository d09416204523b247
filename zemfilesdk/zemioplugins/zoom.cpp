#include "zemfilesdk/zemioplugins/zoom_p.h"

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/converted_curve_p.h"
#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/attributes/camera.h"

namespace zemsdk_vq_infra {

void KZemMoveLens(KZemCamera& camera, KZemProperty angle, const char* takeName)
{
    const KFCurve* angles = angle.GetKFCurve(nullptr, takeName);
    if (!angles || angles->KeyGetCount() == 0) return;
    KFCurve lens;
    KFCurveConvert(*angles, lens, [&camera](double degrees) {
        // Beyond, there is no picture.
        constexpr double kNarrowest = 0.01, kWidest = 179.99;
        return camera.ComputeFocalLength(std::clamp(degrees, kNarrowest, kWidest));
    });
    const double still = camera.FocalLength.Get();
    lens.SetValue(float(still));
    // A curve that only repeats the property would hold the lens when a host changes that.
    constexpr double kRounding = 1e-6;
    const bool isStill =
        !KFCurveMoves(lens) && std::abs(double(lens.KeyGetValue(0)) - still) <= still * kRounding;
    if (!isStill) camera.FocalLength.GetKFCurveNode(true, takeName);
    if (KFCurve* own = camera.FocalLength.GetKFCurve(nullptr, takeName)) own->CopyFrom(lens, true);
}

}  // namespace zemsdk_vq_infra
