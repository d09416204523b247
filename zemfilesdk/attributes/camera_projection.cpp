// Projection matrices and visibility tests of cameras.

#include "zemfilesdk/attributes/camera.h"

namespace zemsdk_vq_infra {

namespace {

constexpr double kCentimetersPerInch = 2.54;
constexpr double kMillimetersPerCentimeter = 10;
constexpr int kBoxCornerCount = 8;

/// The six planes of the view frustum, as bits.
enum EBound : unsigned {
    eNear = 1,
    eFar = 2,
    eLeft = 4,
    eRight = 8,
    eBottom = 16,
    eTop = 32,
    eAllBounds = 63
};

/// Returns one coordinate of the transformed point, without dividing it by w.
double Transform(const KZemMatrix& matrix, const KZemVector4& point, int column)
{
    return point.DotProduct(matrix.GetColumn(column)) + matrix.Get(3, column);
}

}  // namespace

KZemMatrix KZemCamera::ComputePerspective(int width, int height, bool postPerspective) const
{
    const double nearPlane = NearPlane.Get();
    const double farPlane = FarPlane.Get();
    const int type = CameraProjectionType.Get();
    const bool isDefined = height > 0 && FilmWidth.Get() > 0 && FocalLength.Get() > 0 && nearPlane > 0 &&
                           nearPlane < farPlane && (type == ePerspective || type == eOrthogonal);
    if (!isDefined) return KZemMatrix();

    const double zoom = type == eOrthogonal ? OrthoZoom.Get() : 1;
    const double filmWidth = zoom * FilmWidth.Get() * kCentimetersPerInch;
    const double filmHeight = zoom * FilmHeight.Get() * kCentimetersPerInch;
    // The height of the film only matters for the film offset. The height of the view follows from the
    // viewport, so that the image isn't stretched.
    if (filmWidth == 0 || (filmHeight == 0 && postPerspective)) return KZemMatrix();

    KZemMatrix projection;
    const double depth = farPlane - nearPlane;
    if (type == ePerspective) {
        const double scale = 2 * (FocalLength.Get() / kMillimetersPerCentimeter) / filmWidth;
        projection.Set(0, 0, scale);
        projection.Set(1, 1, scale * width / height);
        projection.Set(2, 2, -(farPlane + nearPlane) / depth);
        projection.Set(2, 3, -1);
        projection.Set(3, 2, -2 * farPlane * nearPlane / depth);
        projection.Set(3, 3, 0);
    } else {
        projection.Set(0, 0, 2 / filmWidth);
        projection.Set(1, 1, 2 / filmWidth * width / height);
        projection.Set(2, 2, -2 / depth);
        projection.Set(3, 2, -(farPlane + nearPlane) / depth);
    }
    if (!postPerspective) return projection;

    const zemVectorTemplate2<double> offset = FilmOffset.Get();
    KZemMatrix shift;
    shift.Set(3, 0, -2 * offset[0] * kCentimetersPerInch * zoom / filmWidth);
    shift.Set(3, 1, -2 * offset[1] * kCentimetersPerInch * zoom / filmHeight);
    return shift * projection;
}

KZemMatrix KZemCamera::ComputeWorldToScreen(int width, int height, const KZemXMatrix& worldToCamera) const
{
    const KZemMatrix projection = ComputePerspective(width, height, true);
    if (projection == KZemMatrix()) return KZemMatrix();
    // Rotate by 90 degrees about Y, because cameras look along X, but the projection looks along -Z. Set the
    // elements directly to avoid rounding errors.
    KZemMatrix turn;
    turn.SetRow(0, {0, 0, -1, 0});
    turn.SetRow(2, {1, 0, 0, 0});
    return projection * turn * KZemMatrix(worldToCamera);
}

bool KZemCamera::IsPointInView(const KZemMatrix& worldToScreen, const KZemMatrix& worldToCamera,
                               const KZemVector4& point) const
{
    const double depth = worldToCamera.MultNormalize(point).x;
    if (depth < NearPlane.Get() || depth > FarPlane.Get()) return false;
    const KZemVector4 screen = worldToScreen.MultNormalize(point);
    return screen.x >= -1 && screen.x <= 1 && screen.y >= -1 && screen.y <= 1;
}

bool KZemCamera::IsBoundingBoxInView(const KZemMatrix& worldToScreen, const KZemMatrix& worldToCamera,
                                     const KZemVector4* corners) const
{
    if (!corners) return false;
    const double nearPlane = NearPlane.Get();
    const double farPlane = FarPlane.Get();
    unsigned kept = 0;  // Planes with at least one corner on their inner side.
    for (int i = 0; i < kBoxCornerCount; ++i) {
        const double depth = worldToCamera.MultNormalize(corners[i]).x;
        // Don't divide by w. It is negative for corners behind the camera, so the division would move them to
        // the opposite side of the screen.
        const double x = Transform(worldToScreen, corners[i], 0);
        const double y = Transform(worldToScreen, corners[i], 1);
        const double w = Transform(worldToScreen, corners[i], 3);
        if (depth >= nearPlane) kept |= eNear;
        if (depth <= farPlane) kept |= eFar;
        if (x > -w) kept |= eLeft;
        if (x < w) kept |= eRight;
        if (y > -w) kept |= eBottom;
        if (y < w) kept |= eTop;
    }
    return kept == eAllBounds;
}

}  // namespace zemsdk_vq_infra
