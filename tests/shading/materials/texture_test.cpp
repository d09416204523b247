#include "zemfilesdk/shading/materials/texture.h"

#include "tests/shading/shading_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

using Texture = ManagerFixture;
using T = KZemTexture;

/// Changes to a texture. `counts` is true if `operator==` compares the changed value.
const struct {
    const char* what;
    bool counts;
    void (*apply)(T&);
} kChanges[] = {
    {"file", true, [](T& t) { t.SetFileName("/maps/brick.png"); }},
    {"media", true, [](T& t) { t.SetMediaName("clip"); }},
    {"translation u", true, [](T& t) { t.SetTranslation(1, 0); }},
    {"translation v", true, [](T& t) { t.SetTranslation(0, 1); }},
    {"rotation w", true, [](T& t) { t.SetRotation(0, 0, 1); }},
    {"scale u", true, [](T& t) { t.SetScale(2, 1); }},
    {"scale v", true, [](T& t) { t.SetScale(1, 2); }},
    {"alpha", true, [](T& t) { t.SetDefaultAlpha(0.5); }},
    {"left", true, [](T& t) { t.SetCropping(1, 0, 0, 0); }},
    {"top", true, [](T& t) { t.SetCropping(0, 1, 0, 0); }},
    {"right", true, [](T& t) { t.SetCropping(0, 0, 1, 0); }},
    {"bottom", true, [](T& t) { t.SetCropping(0, 0, 0, 1); }},
    {"alpha source", true, [](T& t) { t.SetAlphaSource(T::eAlphaBlack); }},
    {"mapping", true, [](T& t) { t.SetMappingType(T::eMappingBox); }},
    {"normal", true, [](T& t) { t.SetPlanarMappingNormal(T::eNormalY); }},
    {"material use", true, [](T& t) { t.SetMaterialUse(T::eWithMaterial); }},
    {"use", true, [](T& t) { t.SetTextureUse(T::eUseLightMap); }},
    {"swap", true, [](T& t) { t.SetSwapUV(true); }},
    {"UV scaling", true,
     [](T& t) {
         t.SetUVScaling({2, 1});
     }},
    {"UV translation", true,
     [](T& t) {
         t.SetUVTranslation({0, 1});
     }},
    {"relative file", false, [](T& t) { t.SetRelativeFileName("brick.png"); }},
    {"translation z", false,
     [](T& t) {
         t.SetDefaultT({0, 0, 5, 1});
     }},
    {"scale z", false,
     [](T& t) {
         t.SetDefaultS({1, 1, 5, 1});
     }},
    {"wrap", false, [](T& t) { t.SetWrapMode(T::eWrapClamp, T::eWrapClamp); }},
    {"blend", false, [](T& t) { t.SetBlendMode(T::eBlendModulate); }},
    {"UV set", false, [](T& t) { t.mUVSet.Set("second"); }},
};

}  // namespace

TEST_F(Texture, NewTextureHasDefaultProperties)
{
    T::Create(manager, "first");
    const T* texture = T::Create(manager, "second");
    const std::string e = std::string(":") + DTEnum.GetName() + "=";
    // Each string is "name:data type=value". The value of an enumeration is its label and the number of
    // labels. UV mapping is stored as 0 in "CurrentMappingType", although the label of this value is "None".
    EXPECT_THAT(Describe(*texture),
                testing::ElementsAre("TextureTypeUse" + e + "Color/6", "Texture alpha:Number=1 animatable",
                                     "CurrentMappingType" + e + "None/11", "WrapModeU" + e + "Repeat/2",
                                     "WrapModeV" + e + "Repeat/2", "UVSwap:Bool=0",
                                     "Translation:Vector=0,0,0 animatable",
                                     "Rotation:Vector=0,0,0 animatable", "Scaling:Vector=1,1,1 animatable",
                                     "TextureRotationPivot:Vector=0,0,0", "TextureScalingPivot:Vector=0,0,0",
                                     "UseMaterial:Bool=0", "UseMipMap:Bool=0",
                                     "CurrentTextureBlendMode" + e + "Additive/4", "UVSet:KString=default"));
    EXPECT_EQ(texture->GetMappingType(), T::eMappingUV);
    EXPECT_EQ(texture->GetMaterialUse(), T::eWithoutMaterial);
    EXPECT_EQ(texture->GetUVScaling(), KZemVector2(1, 1));
    EXPECT_EQ(Text(texture->GetFileName()), "");
}

TEST_F(Texture, MappingTypeAndPlanarNormalAreStoredInSameProperty)
{
    T* texture = T::Create(manager, "");
    // `type` is an `EMappingType`, and `normal` an `EPlanarMappingNormal`. `stored` is the expected value of
    // the property "CurrentMappingType". Only planar mappings, which have type 1, also store the normal. If
    // their normal is invalid, such as 3, the property keeps its value.
    const struct {
        int type, normal, stored;
    } cases[] = {{0, 0, 10}, {1, 0, 2}, {1, 1, 3}, {1, 2, 1}, {1, 3, 1}, {2, 0, 4},
                 {3, 1, 5},  {4, 2, 8}, {5, 0, 9}, {6, 0, 0}, {7, 0, 6}, {9, 0, 10}};
    for (const auto& c : cases) {
        texture->SetPlanarMappingNormal(T::EPlanarMappingNormal(c.normal));
        texture->SetMappingType(T::EMappingType(c.type));
        EXPECT_EQ(texture->mCurrentMappingType.Get(), c.stored)
            << "type " << c.type << ", normal " << c.normal;
        EXPECT_EQ(texture->GetMappingType(), c.type);

        // Changing the normal affects only planar mappings.
        texture->SetPlanarMappingNormal(T::eNormalZ);
        EXPECT_EQ(texture->mCurrentMappingType.Get(), c.type == T::eMappingPlanar ? 1 : c.stored);
    }
}

TEST_F(Texture, TextureUseIsStoredAsIndexOfItsLabel)
{
    // `use` is an `ETextureUse`, which is passed to the texture. `stored` is the value of the property
    // "TextureTypeUse" afterwards, and `read` the result of `GetTextureUse`. The last use is invalid.
    T* texture = T::Create(manager, "");
    const struct {
        int use, stored, read;
    } cases[] = {{0, 0, 0}, {1, 3, 1}, {2, 4, 2}, {3, 1, 3}, {4, 2, 4}, {5, 5, 5}, {7, 0, 0}};
    for (const auto& c : cases) {
        texture->SetTextureUse(T::ETextureUse(c.use));
        EXPECT_EQ(texture->mTextureTypeUse.Get(), c.stored);
        EXPECT_EQ(texture->GetTextureUse(), c.read);
    }
    // Invalid indices mean the standard use.
    for (const int stored : {-1, 6}) {
        texture->mTextureTypeUse.Set(stored);
        EXPECT_EQ(texture->GetTextureUse(), T::eUseStandard);
    }
}

TEST_F(Texture, SetTranslationAndSetScaleResetThirdComponent)
{
    T* texture = T::Create(manager, "");
    KZemVector4 vector(9, 9, 9, 9);
    texture->SetDefaultT(vector);
    texture->SetDefaultS(vector);
    texture->SetDefaultR({1, 2, 3, 4});
    texture->SetTranslation(4, 5);
    texture->SetScale(2, 3);
    // The third component of the translation is 0 again, and that of the scaling is 1. The fourth component
    // is always 1.
    EXPECT_EQ(texture->GetDefaultT(vector), KZemVector4(4, 5, 0, 1));
    EXPECT_EQ(texture->GetDefaultR(vector), KZemVector4(1, 2, 3, 1));
    EXPECT_EQ(texture->GetDefaultS(vector), KZemVector4(2, 3, 1, 1));
}

TEST_F(Texture, SetCroppingSetsAllFourSides)
{
    T* texture = T::Create(manager, "");
    // The arguments are left, top, right and bottom.
    texture->SetCropping(1, 2, 3, 4);
    EXPECT_EQ((std::vector{texture->GetCroppingLeft(), texture->GetCroppingTop(), texture->GetCroppingRight(),
                           texture->GetCroppingBottom()}),
              (std::vector{1, 2, 3, 4}));
}

TEST_F(Texture, EqualityIgnoresNumberAtEndOfName)
{
    // The textures differ only in their names. Spaces around the number are ignored too.
    const struct {
        const char *a, *b;
        bool equal;
    } cases[] = {{"Brick 01", "Brick7", true},
                 {"12 ", "", true},
                 {"Brick", "Bricks", false},
                 {"Brick", "brick", false},
                 {"1Brick", "2Brick", false}};
    for (const auto& c : cases) {
        EXPECT_EQ(*T::Create(manager, c.a) == *T::Create(manager, c.b), c.equal) << c.a;
    }
}

TEST_F(Texture, ClonesCopyAllValuesAndEqualityComparesMostOfThem)
{
    const T* plain = T::Create(manager, "");
    // Each function in `kChanges` sets a different value of the texture.
    for (const auto& change : kChanges) {
        T* texture = T::Create(manager, "");
        change.apply(*texture);
        // `counts` is false for values that `==` ignores, such as the wrap mode.
        EXPECT_EQ(*texture == *plain, !change.counts) << change.what;
        for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
            const T* clone = texture->TypedClone(nullptr, type);
            EXPECT_TRUE(*clone == *texture) << change.what;
            EXPECT_EQ(Describe(*clone), Describe(*texture));
            EXPECT_EQ(clone->GetRelativeURI(), texture->GetRelativeURI());
        }
    }
}

TEST_F(Texture, ResetClearsCroppingAndMappingButKeepsFileName)
{
    T* texture = T::Create(manager, "");
    // Changes many values of the texture, including its cropping, mapping, alpha and file name.
    for (const auto& change : kChanges) change.apply(*texture);
    texture->Reset();
    EXPECT_EQ(texture->GetCroppingBottom(), 0);
    EXPECT_EQ(texture->GetMappingType(), T::eMappingUV);
    EXPECT_EQ(texture->GetUVScaling(), KZemVector2(1, 1));
    // The alpha is a property, and `Reset` keeps the values of properties.
    EXPECT_EQ(texture->GetDefaultAlpha(), 0.5);
    EXPECT_EQ(Text(texture->GetFileName()), "/maps/brick.png");
}
