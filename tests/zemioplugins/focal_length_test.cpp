#include <cmath>

#include "tests/animation/curve_helpers.h"
#include "tests/zemioplugins/export_fixture.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/camera.h"

namespace zemsdk_vq_infra {

namespace {

class FocalLength : public ExportFixture {
protected:
    FocalLength()
    {
        scene->SetCurrentTake("take");
        AddNode("eye")->SetNodeAttribute(camera);
    }

    static void SetKeys(KZemTypedProperty<double>& property, const std::vector<double>& values)
    {
        property.Set(values[0]);
        KFCurve* curve = property.GetKFCurveNode(true)->FCurveGet();
        curve->KeyClear();
        curve->ResizeKeyBuffer(int(values.size()));
        for (size_t i = 0; i < values.size(); ++i)
            curve->KeySet(int(i), Seconds(double(i)), float(values[i]), KFCURVE_INTERP_LINEAR, 0);
    }

    /// Exports the scene, imports the file into a new scene, and returns the camera from there.
    KZemCamera* ExportAndImport(const std::string& name)
    {
        EXPECT_TRUE(Export(name)) << error;
        KZemScene* read = KZemScene::Create(manager, "");
        EXPECT_TRUE(ImportFile(read, folder / name, manager));
        return read->FindNodeByName("eye")->GetCamera();
    }

    /// Returns half of the width that the camera shows at a distance of 1, with the focal length at this
    /// time.
    static double GetHalfWidth(KZemCamera& from, double seconds)
    {
        const KFCurve* lens = from.FocalLength.GetKFCurve();
        const double still = from.FocalLength.Get();
        if (lens && lens->KeyGetCount() > 0) from.FocalLength.Set(double(lens->Evaluate(Seconds(seconds))));
        const double halfWidth = 1 / from.ComputePerspective(1, 1, false).Get(0, 0);
        from.FocalLength.Set(still);
        return halfWidth;
    }

    KZemCamera* const camera = KZemCamera::Create(scene, "");
};

}  // namespace

TEST_F(FocalLength, AnimatedAngleOfViewIsKeptInEveryApertureMode)
{
    // Files contain the animated angle of view. The importer converts it to an animated focal length, with
    // which the camera must show the same part of the scene as before.
    const std::vector<double> angles = {60, 20, 40};
    const struct {
        const char* file;
        /// The allowed relative error. It is larger for WXS files, because their reader removes
        /// unnecessary keys. This can change the angle of view by up to a degree.
        double precision;
    } cases[] = {{"a.dae", 2e-3}, {"a.wxs", 0.06}};
    for (const auto& c : cases) {
        for (int mode = KZemCamera::eHorizontalAndVertical; mode <= KZemCamera::eFocalLength; ++mode) {
            camera->SetApertureMode(KZemCamera::ECameraApertureMode(mode));
            std::vector<double> lenses;
            for (const double angle : angles) lenses.push_back(camera->ComputeFocalLength(angle));
            SetKeys(camera->FieldOfView, angles);
            SetKeys(camera->FieldOfViewX, angles);
            SetKeys(camera->FocalLength, lenses);
            // Export the scene, and get the camera from the imported file.
            KZemCamera& read = *ExportAndImport(c.file);
            for (double seconds = 0; seconds <= 2; seconds += 0.1) {
                // Compare half of the width that the camera shows at a distance of 1. It is the tangent of
                // half the horizontal angle of view. In the mode `eVertical`, the animated angle is vertical,
                // so multiply the tangent by the aspect ratio. In the mode `eFocalLength`, the width depends
                // on the animated focal length instead.
                const double angle = double(camera->FieldOfView.GetKFCurve()->Evaluate(Seconds(seconds)));
                const double shape = mode == KZemCamera::eVertical ? 4 / 3. : 1;
                const double halfWidth = mode == KZemCamera::eFocalLength
                                             ? GetHalfWidth(*camera, seconds)
                                             : std::tan(angle * M_PI / 360) * shape;
                EXPECT_NEAR(GetHalfWidth(read, seconds), halfWidth, halfWidth * c.precision)
                    << c.file << " in mode " << mode << " at " << seconds;
            }
        }
    }
}

TEST_F(FocalLength, ImportedFocalLengthHasNoUnnecessaryKeys)
{
    // Files contain the animated angle of view, from which the importer calculates the focal length.
    camera->SetApertureMode(KZemCamera::eHorizontal);
    // The angle of view has 201 keys on a straight line.
    std::vector<double> angles;
    for (int i = 0; i <= 200; ++i) angles.push_back(60 - 0.2 * i);
    SetKeys(camera->FieldOfView, angles);
    for (const char* name : {"a.dae", "a.wxs"}) {
        KZemCamera& read = *ExportAndImport(name);
        // The focal length doesn't change linearly, so it needs more than two keys, but far fewer than 201.
        EXPECT_LE(read.FocalLength.GetKFCurve()->KeyGetCount(), 20) << name;
    }
}

TEST_F(FocalLength, ImportedFocalLengthMatchesAngleOfViewAroundSuddenZoom)
{
    // The importer calculates the focal length from the angle of view. If the angle jumps, the focal length
    // must jump at the same time, without overshooting.
    camera->SetApertureMode(KZemCamera::eHorizontal);
    SetKeys(camera->FieldOfView, {90, 20, 21});
    // The angle is 90 degrees until it changes to 20 at second 1.
    KFCurve* angles = camera->FieldOfView.GetKFCurve();
    angles->KeySetInterpolation(0, KFCURVE_INTERP_CONSTANT);
    angles->KeySetConstantMode(0, KFCURVE_CONST_HOLD);
    KZemCamera& read = *ExportAndImport("a.dae");
    for (const double seconds : {0.99, 1.0, 1.01, 1.02, 1.05}) {
        // Half of the width that the camera shows at a distance of 1.
        const double halfWidth = std::tan(double(angles->Evaluate(Seconds(seconds))) * M_PI / 360);
        EXPECT_NEAR(GetHalfWidth(read, seconds), halfWidth, halfWidth * 2e-3) << seconds;
    }
}

TEST_F(FocalLength, ConstantFieldOfViewCreatesNoFocalLengthCurve)
{
    camera->SetApertureMode(KZemCamera::eHorizontal);
    SetKeys(camera->FieldOfView, {33.3, 33.3, 33.3});
    for (const char* name : {"a.dae", "a.wxs"}) {
        KZemCamera& read = *ExportAndImport(name);
        EXPECT_FALSE(read.FocalLength.GetKFCurve()) << name;
        // Half of the width that the camera shows at a distance of 1.
        EXPECT_NEAR(GetHalfWidth(read, 1), std::tan(33.3 * M_PI / 360), 1e-6) << name;
    }
}

}  // namespace zemsdk_vq_infra
