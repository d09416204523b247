/*
 * Checks the defaults of a light, how it stores its file name, and what cloning and `Init` keep or
 * drop. The shadow texture is the special case in the last two tests: a deep clone doesn't get it,
 * while `Init` leaves it connected although it resets the other settings checked there.
 */
#include "zemfilesdk/attributes/light.h"

#include <string>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class Light : public ManagerFixture {
protected:
    KZemLight* light = KZemLight::Create(manager, "light");
};

// Makes the inaccessible method `Init` callable. Naming it through the derived class satisfies the
// access check, but the resulting pointer belongs to the base class that declares it, so it can be
// applied to any `KZemLight`.
struct LightAccess : KZemLight {
    static void CallInit(KZemLight& light) { (light.*&LightAccess::Init)(); }
};

}  // namespace

TEST_F(Light, DefaultColorIsWhiteAndAnimatable)
{
    for (KZemLight* each : {light, KZemLight::Create(manager, "later")}) {
        // Starts as black, so that the white must come from the call.
        KZemColor color(0, 0, 0, 0.5);
        EXPECT_EQ(each->GetDefaultColor(color), KZemColor(1, 1, 1, 0.5));  // Alpha doesn't change.
        // `Color` is the color property that all node attributes have.
        EXPECT_EQ(each->Color, each->mColor);
        EXPECT_TRUE(each->mColor.GetFlag(ZemPropertyFlags::eFlagAnimatable));
    }
    // A plain node attribute is gray.
    EXPECT_EQ(KZemNodeAttribute::Create(manager, "plain")->GetColor(), KZemColor(0.8, 0.8, 0.8, 1));
}

TEST_F(Light, GetFileNameReturnsLongPathCompletelyAndNullForEmptyPath)
{
    const std::string path(5000, 'x');
    EXPECT_TRUE(light->SetFileName(path.c_str()));
    // Passes the light a pointer to its own stored name, which must not be cleared before it is
    // read.
    light->SetFileName(light->GetFileName());  // Changes nothing.
    EXPECT_EQ(light->GetFileName(), path);
    for (const char* none : {"", static_cast<const char*>(nullptr)}) {
        // Sets a name first, so that null can only mean that the next line has removed it.
        light->SetFileName("gobo.tif");
        light->SetFileName(none);
        EXPECT_EQ(light->GetFileName(), nullptr);
    }
}

TEST_F(Light, DeepCloneHasAllValuesButNoShadowTexture)
{
    light->SetLightType(KZemLight::eSpotLight);
    light->SetShadowColor(KZemColor(0.1, 0.2, 0.3, 0));
    light->FarAttenuationEnd.Set(70);
    KZemTypedProperty<int>(KZemProperty::Create(light, "Group", DTInteger)).Set(4);
    light->SetShadowTexture(KZemTexture::Create(manager, "shadow"));
    light->CreateTakeNode("Dim");
    light->SetCurrentTakeNode("Dim");
    light->Intensity.CreateKFCurveNode("Dim");
    light->Intensity.GetKFCurve(nullptr, "Dim")->SetValue(17);
    // The clone has the settings, the custom property "Group" and the animation of the original.
    KZemLight* clone = light->TypedClone(nullptr, KZemObject::eDeepClone);
    // Changed after cloning, to show that the clone keeps its own value.
    light->SetLightType(KZemLight::ePointLight);

    EXPECT_EQ(clone->GetLightType(), KZemLight::eSpotLight);
    EXPECT_EQ(clone->LightType.GetEnumCount(), 3);
    EXPECT_EQ(clone->GetShadowColor(), KZemColor(0.1, 0.2, 0.3, 1));  // Alpha is always 1.
    EXPECT_EQ(clone->FarAttenuationEnd.Get(), 70);
    EXPECT_EQ(clone->Intensity.GetKFCurve(nullptr, "Dim")->GetValue(), 17);
    EXPECT_EQ(KZemGet<int>(clone->FindProperty("Group")), 4);
    EXPECT_EQ(clone->GetShadowTexture(), nullptr);
}

TEST_F(Light, InitRestoresDefaultsButKeepsShadowTexture)
{
    // `GetShadowTexture` returns the first connected texture.
    KZemTexture* first = KZemTexture::Create(manager, "first");
    light->SetShadowTexture(first);
    // Connects another texture without replacing the first.
    light->SetShadowTexture(KZemTexture::Create(manager, "second"));
    // The values set from here on differ from the defaults, for example 5 instead of 100, so the
    // checks can tell that `Init` has reset them.
    light->SetDefaultIntensity(5);
    light->SetDefaultColor(KZemColor(0, 1, 0, 1));
    light->SetDecayType(KZemLight::eCubicDecay);
    light->SetFileName("gobo.tif");
    LightAccess::CallInit(*light);

    EXPECT_EQ(light->GetDefaultIntensity(), 100);
    EXPECT_EQ(light->GetColor(), KZemColor(1, 1, 1, 1));
    EXPECT_EQ(light->GetDecayType(), KZemLight::eNoDecay);
    EXPECT_EQ(light->GetFileName(), nullptr);
    EXPECT_EQ(light->GetShadowTexture(), first);
}
