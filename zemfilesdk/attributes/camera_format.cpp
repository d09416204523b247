// Camera settings that depend on each other: output frame, film back, lens and clipping planes.

#include <algorithm>
#include <cmath>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/core/notification_batch_p.h"

namespace zemsdk_vq_infra {

namespace {

// Applies camera presets and keeps settings that depend on each other consistent. Choosing a frame
// or film back preset copies its values from a constant table into the camera's properties.
// Changing one of those values by hand goes the other way and marks the format as custom, which is
// in neither table, so the calls between the setters end there. The lens functions derive focal
// length and field of view from the stored film size, and the clipping plane setters move the
// other plane when the two would cross.
struct KFrame {
    KZemCamera::ECameraFormat mFormat;
    unsigned int mWidth;
    unsigned int mHeight;
    double mScreenRatio;
};

// Width and height are in inches, as GetFilmSize multiplies them by 25.4. The squeeze ratio widens
// only the horizontal film size.
struct KFilmBack {
    KZemCamera::ECameraApertureFormat mFormat;
    double mWidth;
    double mHeight;
    double mSqueezeRatio;
};

// Don't add more digits: files contain pixel aspect ratios that are calculated from these rounded values.
constexpr double kFourToThree = 1.3333333333;
constexpr double kSixteenToNine = 1.7777777777;

// clang-format off
constexpr KFrame kFrames[] = {
    {KZemCamera::eD1NTSC,      720,  486, kFourToThree},
    {KZemCamera::eNTSC,        640,  480, kFourToThree},
    {KZemCamera::ePAL,         570,  486, kFourToThree},
    {KZemCamera::eD1PAL,       720,  576, kFourToThree},
    {KZemCamera::eHD,         1920, 1080, kSixteenToNine},
    {KZemCamera::e640x480,     640,  480, kFourToThree},
    {KZemCamera::e320x200,     320,  200, kFourToThree},
    {KZemCamera::e320x240,     320,  240, kFourToThree},
    {KZemCamera::eFullScreen, 1280, 1024, kFourToThree},
};

constexpr KFilmBack kFilmBacks[] = {
    {KZemCamera::e16mmTheatrical,    0.404, 0.295, 1},
    {KZemCamera::eSuper16mm,         0.493, 0.292, 1},
    {KZemCamera::e35mmAcademy,       0.864, 0.630, 1},
    {KZemCamera::e35mmTVProjection,  0.816, 0.612, 1},
    {KZemCamera::e35mmFullAperture,  0.980, 0.735, 1},
    {KZemCamera::e35mm185Projection, 0.825, 0.446, 1},
    {KZemCamera::e35mmAnamorphic,    0.864, 0.732, 2},
    {KZemCamera::e70mmProjection,    2.066, 0.906, 1},
    {KZemCamera::eVistaVision,       1.485, 0.991, 1},
    {KZemCamera::eDynaVision,        2.080, 1.480, 1},
    {KZemCamera::eIMax,              2.772, 2.072, 1},
};
// clang-format on

constexpr double kMinPixels = 1;
constexpr double kMinRatio = 0.001;
// Keeps the film height above zero when it is set by hand, because SetApertureFormat divides by
// it.
constexpr double kMinFilmValue = 0.0001;
constexpr double kMillimetersPerInch = 25.4;
constexpr double kRadiansPerDegree = 0.017453292519943295;
constexpr double kDegreesPerRadian = 57.29577951308232;

// Searches by format, not by size: eNTSC and e640x480 are both 640 by 480. Null means that the
// format has no preset, and callers then treat it as custom.
template <class Preset, size_t count, class Format>
const Preset* FindPreset(const Preset (&presets)[count], Format format)
{
    for (const Preset& preset : presets) {
        if (preset.mFormat == format) return &preset;
    }
    return nullptr;
}

/// Sets the property to the value, limited to the property's range. Doesn't use `std::clamp`: its behavior is
/// undefined if the minimum is greater than the maximum, and files can contain such a range.
void SetWithinLimits(KZemTypedProperty<double>& property, double value)
{
    const double low = property.GetMinLimit();
    property.Set(value < low ? low : std::min(value, property.GetMaxLimit()));
}

void SetFilmValue(KZemCamera& camera, KZemTypedProperty<double>& property, double value)
{
    const KZemNotificationBatch changes;
    // Setting the current value again must not turn a preset into the custom format.
    if (value == property.Get()) return;
    property.Set(std::max(value, kMinFilmValue));
    // The custom format has no preset, so this call leaves the new value alone and only updates
    // the format index and the film aspect ratio.
    camera.SetApertureFormat(KZemCamera::eCustomApertureFormat);
}

/// Returns the size of the film in millimeters, in the direction in which the field of view is measured: the
/// height in the aperture mode `eVertical`, otherwise the width.
double GetFilmSize(const KZemCamera& camera)
{
    return camera.GetApertureMode() == KZemCamera::eVertical
               ? camera.GetApertureHeight() * kMillimetersPerInch
               : camera.GetApertureWidth() * kMillimetersPerInch * camera.GetSqueezeRatio();
}

}  // namespace

// Output frame.

KZemCamera::ECameraFormat KZemCamera::GetFormat() const
{
    return ECameraFormat(CameraFormat.Get());
}

void KZemCamera::SetFormat(ECameraFormat format)
{
    const KZemNotificationBatch changes;
    const KFrame* frame = FindPreset(kFrames, format);
    if (!frame) {
        CameraFormat.Set(eCustomFormat);
        return;
    }

    // Read the mode first, because SetAspect overwrites it with eFixedResolution.
    const ECameraAspectRatioMode mode = GetAspectRatioMode();
    SetAspect(eFixedResolution, frame->mWidth, frame->mHeight);
    SetPixelRatio(ComputePixelRatio(frame->mWidth, frame->mHeight, frame->mScreenRatio));
    // Store the format after SetAspect and SetPixelRatio, since both can reset it to
    // eCustomFormat.
    CameraFormat.Set(format);

    const double width = AspectWidth.Get();
    const double height = AspectHeight.Get();
    // Express the resolution in the units of the previous mode. For eD1NTSC, eFixedRatio gives a
    // width of 720 / 486 * 0.9, about 1.333, with height 1. For eHD, eFixedWidth gives a height of
    // 1080 / 1920 = 0.5625.
    if (mode == eFixedRatio) {
        AspectWidth.Set(width / height * GetPixelRatio());
        AspectHeight.Set(1.0);
    } else if (mode == eFixedWidth) {
        AspectHeight.Set(height / width);
    } else if (mode == eFixedHeight) {
        AspectWidth.Set(width / height);
    } else {
        // A camera that was in eWindowSize stays in eFixedResolution, as the preset needs a
        // definite size.
        return;
    }
    // Set the property directly: SetAspect would discard the format stored above.
    AspectRatioMode.Set(mode);
}

KZemCamera::ECameraAspectRatioMode KZemCamera::GetAspectRatioMode() const
{
    return ECameraAspectRatioMode(AspectRatioMode.Get());
}

void KZemCamera::SetAspect(ECameraAspectRatioMode mode, double width, double height)
{
    const KZemNotificationBatch changes;
    const auto store = [this](double newWidth, double newHeight) {
        AspectWidth.Set(newWidth);
        AspectHeight.Set(newHeight);
    };
    // The mode decides what the two numbers mean. In eFixedWidth the width is in pixels and the
    // height is a fraction of it; eFixedHeight is the reverse. Each has its own lower limit, while
    // eWindowSize stores both unchanged.
    switch (mode) {
        case eWindowSize:
            store(width, height);
            break;
        case eFixedRatio:
            store(std::max(width, kMinRatio), 1);
            break;
        case eFixedResolution:
            store(std::max(width, kMinPixels), std::max(height, kMinPixels));
            break;
        case eFixedWidth:
            store(std::max(width, kMinPixels), std::max(height, kMinRatio));
            break;
        case eFixedHeight:
            store(std::max(width, kMinRatio), std::max(height, kMinPixels));
            break;
    }
    SetFormat(eCustomFormat);
    AspectRatioMode.Set(mode);
}

double KZemCamera::GetPixelRatio() const
{
    return PixelAspectRatio.Get();
}

void KZemCamera::SetPixelRatio(double ratio)
{
    const KZemNotificationBatch changes;
    if (ratio == GetPixelRatio()) return;
    SetWithinLimits(PixelAspectRatio, ratio);
    SetFormat(eCustomFormat);
}

double KZemCamera::ComputePixelRatio(unsigned int width, unsigned int height, double screenRatio)
{
    // Divides the screen ratio by the ratio of the pixel counts: 720 by 486 at 4:3 gives 1.3333 /
    // 1.4815, about 0.9. A size of 0 counts as 1, and the cast prevents integer division.
    return screenRatio / (double(std::max(width, 1u)) / std::max(height, 1u));
}

// Film back.

KZemCamera::ECameraApertureFormat KZemCamera::GetApertureFormat() const
{
    return ECameraApertureFormat(FilmFormatIndex.Get());
}

void KZemCamera::SetApertureFormat(ECameraApertureFormat format)
{
    const KZemNotificationBatch changes;
    const KFilmBack* back = FindPreset(kFilmBacks, format);
    // A format without a preset is stored as custom, and the film keeps its current size.
    FilmFormatIndex.Set(back ? format : eCustomApertureFormat);
    if (back) {
        FilmWidth.Set(back->mWidth);
        FilmHeight.Set(back->mHeight);
        FilmSqueezeRatio.Set(back->mSqueezeRatio);
    }
    FilmAspectRatio.Set(FilmWidth.Get() / FilmHeight.Get());
}

KZemCamera::ECameraApertureMode KZemCamera::GetApertureMode() const
{
    return ECameraApertureMode(ApertureMode.Get());
}

void KZemCamera::SetApertureMode(ECameraApertureMode mode)
{
    ApertureMode.Set(mode);
}

double KZemCamera::GetApertureWidth() const
{
    return FilmWidth.Get();
}

void KZemCamera::SetApertureWidth(double value)
{
    SetFilmValue(*this, FilmWidth, value);
}

double KZemCamera::GetApertureHeight() const
{
    return FilmHeight.Get();
}

void KZemCamera::SetApertureHeight(double value)
{
    SetFilmValue(*this, FilmHeight, value);
}

double KZemCamera::GetSqueezeRatio() const
{
    return FilmSqueezeRatio.Get();
}

void KZemCamera::SetSqueezeRatio(double value)
{
    SetFilmValue(*this, FilmSqueezeRatio, value);
}

// Lens.

double KZemCamera::ComputeFocalLength(double fieldOfView) const
{
    // The tangent of a zero angle would make the division below infinite. ComputeFieldOfView
    // likewise maps 0 to 0.
    if (fieldOfView == 0) return 0;
    // Half the film size divided by the tangent of half the angle. A film width of 21.9456 mm
    // (0.864 inches) and 40 degrees give about 30.15 mm.
    return GetFilmSize(*this) / std::tan(fieldOfView * kRadiansPerDegree * 0.5) * 0.5;
}

double KZemCamera::ComputeFieldOfView(double focalLength) const
{
    if (focalLength == 0) return 0;
    return 2 * std::atan(GetFilmSize(*this) / focalLength * 0.5) * kDegreesPerRadian;
}

// Clipping planes.

double KZemCamera::GetNearPlane() const
{
    return NearPlane.Get();
}

void KZemCamera::SetNearPlane(double value)
{
    const KZemNotificationBatch changes;
    SetWithinLimits(NearPlane, value);
    // Uses the near plane as stored, after limiting. With the far plane at 40, a near plane of 50
    // moves the far plane to 50.
    FarPlane.Set(std::max(GetFarPlane(), GetNearPlane()));
}

double KZemCamera::GetFarPlane() const
{
    return FarPlane.Get();
}

void KZemCamera::SetFarPlane(double value)
{
    const KZemNotificationBatch changes;
    SetWithinLimits(FarPlane, value);
    // Here the near plane gives way: with it at 10, a far plane of 5 pulls it down to 5.
    NearPlane.Set(std::min(GetNearPlane(), GetFarPlane()));
}

}  // namespace zemsdk_vq_infra
