#include <cmath>

#include "tests/zemioplugins/wxs/export_scene_fixture.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"

namespace zemsdk_vq_infra {

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using KColor = zemVectorTemplate3<double>;

class WxsMaterialWriter : public WxsExportFixture {
protected:
    /// Adds a node with a textured quad for each texture. The nodes are called "node0", "node1" and so on,
    /// and their materials have the same names.
    void AddTextured(const std::vector<KZemTexture*>& textures)
    {
        for (size_t i = 0; i < textures.size(); ++i) {
            const std::string name = "node" + std::to_string(i);
            AddNode(name.c_str(), MakeQuads(1, {0}), {MakeMaterial(name, 0, textures[i])});
        }
    }
};

TEST_F(WxsMaterialWriter, ExportConvertsColorsFactorsAndShininess)
{
    KZemSurfacePhong* shiny = builder.Material("shiny");
    shiny->GetDiffuseColor().Set(KColor(0.2, 0.4, 0.8));
    shiny->GetDiffuseFactor().Set(0.5);
    shiny->GetSpecularColor().Set(KColor(0.2, 0.4, 0.6));
    shiny->GetSpecularFactor().Set(0.8);
    shiny->GetShininess().Set(32.0);
    shiny->GetEmissiveColor().Set(KColor(0, 0, 0.6));
    shiny->GetEmissiveFactor().Set(0.5);
    KZemSurfaceLambert* matt = KZemSurfaceLambert::Create(scene, "matt");
    matt->GetTransparentColor().Set(KColor(0.3, 0.6, 0.9));
    matt->GetTransparencyFactor().Set(0.5);
    KZemSurfacePhong* sign = builder.Material("sign");
    sign->GetDiffuseColor().Set(KColor(0, 0, 0));
    sign->GetEmissiveColor().Set(KColor(0, 0.8, 0));
    sign->GetEmissiveFactor().Set(0.5);
    AddNode("quads", MakeQuads(3, {0, 1, 2}), {shiny, matt, sign});
    Write();

    wxs::KMaterialRecord record = Material("shiny");
    // The diffuse color is multiplied by its factor.
    EXPECT_NEAR(record->diffuse.b, 0.4, 0.01);
    // The specular color isn't multiplied, because its factor is written separately.
    EXPECT_NEAR(record->specular.b, 0.6, 0.01);
    // The shininess 32 is written as log2(32) / 20.
    EXPECT_NEAR(record->shininess, 0.25, 0.01);
    // The specular factor 0.8 is written as the strength of the highlight, multiplied by 0.75.
    EXPECT_NEAR(record->shinstrength, 0.6, 0.01);
    // The strength of the emission is the mean of the emissive color, multiplied by its factor:
    // 0.6 / 3 * 0.5 = 0.1.
    EXPECT_NEAR(record->selfillumpct, 0.1, 0.01);
    EXPECT_EQ(record->twosided, 1);
    record = Material("matt");
    // The transparency is the mean of the transparent color, multiplied by its factor: 0.6 * 0.5 = 0.3.
    EXPECT_NEAR(record->transparency, 0.3, 0.01);
    // Lambert materials have no shininess.
    EXPECT_EQ(record->shininess, 0);
    // In files, materials can emit only their diffuse color. So the emissive color replaces the black
    // diffuse color: 0.8 * 0.5 = 0.4.
    record = Material("sign");
    EXPECT_NEAR(record->diffuse.g, 0.4, 0.01);
    EXPECT_EQ(record->selfillumpct, 1);
}

TEST_F(WxsMaterialWriter, TextureFilesAreCopiedUnderUniqueShortNames)
{
    // The file of each texture, and the name of its copy next to the exported file. The names of the copies
    // have at most 12 bytes.
    const struct {
        const char* file;
        const char* copy;
    } cases[] = {
        {"maps/wood.jpg", "wood.jpg"},
        {"maps/averylongtexturename.png", "averylon.png"},
        {"brick_wall_a.png", "brick_wa.png"},
        {"brick_wall_b.png", "brick_w1.png"},
        {"maps/brick_wall_c.png", "brick_w2.png"},
        {"photograph.jpeg", "photogr.jpeg"},
        {"a.long.chain.of.dots.tiff", "a.tiff"},
        // Names without the extension of an image or video get the extension ".pic".
        {"withoutAnyExtension", "withoutA.pic"},
        {"maps/.login", "_.login.pic"},
        // UTF-8 characters aren't cut in the middle.
        {"maps/\u5e8a\u306e\u6728.png", "\u5e8a\u306e.png"},
        // Another file with the name wood.jpg.
        {"other/wood.jpg", "wood1.jpg"},
        // near.png is already in the folder of the exported file, so it keeps its name.
        {"other/near.png", "near1.png"},
        {"near.png", "near.png"},
        // The folder already contains a taken.png that the scene doesn't use.
        {"maps/taken.png", "taken1.png"},
    };
    folder.Write("taken.png", "of another model");
    std::vector<KZemTexture*> textures;
    for (const auto& c : cases) textures.push_back(MakeTexture(c.file));
    AddTextured(textures);
    Write();
    for (size_t i = 0; i < textures.size(); ++i) {
        // `DescribeFaces` returns the red of each triangle's material, which is 0 here, and its texture.
        EXPECT_EQ(DescribeFaces(("node" + std::to_string(i)).c_str())[0],
                  std::string("red 0.0, ") + cases[i].copy);
        // `MakeTexture` has written the original path into each file.
        EXPECT_EQ(folder.Read(cases[i].copy), cases[i].file);
    }
    // The message reports names that are too long. "2.Mat0Tex0" is the material of the second mesh.
    EXPECT_THAT(message,
                HasSubstr("Texture filename: \"averylongtexturename.png\" is too long.\n"
                          "Texture filename changed to: \"averylon.png\" in material \"2.Mat0Tex0\" by \""));
    // The name "wood.jpg" is short enough, so it isn't reported as too long.
    EXPECT_THAT(message,
                Not(HasSubstr("\"wood.jpg\" is too long.\nTexture filename changed to: \"wood.jpg\"")));
}

TEST_F(WxsMaterialWriter, ExportingAgainKeepsNamesOfCopiedImages)
{
    AddTextured({MakeTexture("maps/wood.png")});
    // Exports and imports the scene. The imported scene stays open and uses the copied image "wood.png". The
    // second export must still choose this name for its own copy.
    ExportAndImport();
    Write();
    EXPECT_EQ(DescribeFaces("node0")[0], "red 0.0, wood.png");
    EXPECT_FALSE(std::filesystem::exists(folder / "wood1.png"));
}

TEST_F(WxsMaterialWriter, MissingTextureFilesAreReportedAndExistingFilesAreKept)
{
    // "folder.png" is a folder. The export must succeed although a texture uses it as an image.
    folder.Write("folder.png/file");
    // A texture uses "maps/kept.png". Its copy must not replace "kept.png" in the folder of the exported
    // file.
    folder.Write("maps/kept.png", "new");
    folder.Write("kept.png", "old");
    // `false` means that `MakeTexture` sets only the file name of the texture, and doesn't write the file.
    // Two materials use each file, by different paths, but the message reports it only once.
    for (const std::string parent : {"", "maps/../"})
        AddTextured({MakeTexture(parent + "gone/lost.png", false), MakeTexture(parent + "folder.png", false),
                     MakeTexture(parent + "maps/kept.png", false)});
    Write();
    for (const std::string& text : {"Unable to locate texture file \"" + folder / "gone/lost.png" + "\".\n",
                                    std::string("Texture filename: \"kept.png\" is already used")}) {
        EXPECT_NE(message.find(text), std::string::npos) << text;
        EXPECT_EQ(message.find(text), message.rfind(text)) << text;
    }
    // The material still refers to the missing file.
    EXPECT_EQ(DescribeFaces("node0")[0], "red 0.0, lost.png");
    EXPECT_EQ(folder.Read("kept.png"), "old");
}

TEST_F(WxsMaterialWriter, TextureTransformSurvivesExportAndImport)
{
    // For each texture: the translation along u and v, the angle in degrees, and the scaling along u and v.
    const struct {
        double tu, tv, angle, su, sv;
    } cases[] = {{0, 0, 0, 2, 1}, {0.25, 0.5, 0, 2, 4}, {0.25, 0.5, 30, 2, 4}, {-1, 2, -100, 0.5, 1}};
    std::vector<KZemTexture*> textures;
    for (const auto& c : cases) {
        textures.push_back(MakeTexture("image" + std::to_string(textures.size()) + ".png"));
        textures.back()->SetTranslation(c.tu, c.tv);
        textures.back()->SetRotation(0, 0, c.angle);
        textures.back()->SetScale(c.su, c.sv);
    }
    AddTextured(textures);
    KZemScene* copy = ExportAndImport();
    // Files scale an image about its center instead of its corner. So the first texture has an offset in the
    // file, although it has none in the scene. "1.Mat0Tex0" is the name of its material.
    EXPECT_NEAR(Material("1.Mat0Tex0")->texture.uoffset, -0.25, 1e-6);
    for (size_t i = 0; i < textures.size(); ++i) {
        const KZemNode* node = copy->GetRootNode()->FindChild(("node" + std::to_string(i)).c_str(), true);
        ASSERT_TRUE(node && node->GetMaterial(0));
        const KZemSurfacePhong* material = KZemCheckedCast<KZemSurfacePhong>(node->GetMaterial(0));
        const KZemTexture* texture =
            KZemCheckedCast<KZemTexture>(material->GetDiffuseColor().GetSrcObject(KZemTexture::ClassId, 0));
        ASSERT_TRUE(texture);
        const auto& c = cases[i];
        EXPECT_THAT(
            (std::vector<double>{texture->GetTranslationU(), texture->GetTranslationV(),
                                 texture->GetRotationW(), texture->GetScaleU(), texture->GetScaleV()}),
            ElementsAre(DoubleNear(c.tu, 1e-5), DoubleNear(c.tv, 1e-5), DoubleNear(c.angle, 1e-5),
                        DoubleNear(c.su, 1e-5), DoubleNear(c.sv, 1e-5)))
            << "texture " << i;
    }
}

TEST_F(WxsMaterialWriter, SphericalMappingIsReportedAndZeroScalingIsExported)
{
    KZemTexture *ball = MakeTexture("ball.png"), *flat = MakeTexture("flat.png");
    ball->SetMappingType(KZemTexture::eMappingSpherical);
    flat->SetScale(0, 0);
    AddTextured({ball, flat});
    Write();
    // The texture with spherical mapping isn't exported, so the material has no texture in the file.
    EXPECT_EQ(DescribeFaces("node0")[0], "red 0.0");
    EXPECT_THAT(message, HasSubstr("Object not supported : texture"));
    // The texture with a scaling of 0 is exported. Its offset must not become infinite.
    EXPECT_TRUE(std::isfinite(Material("2.Mat0Tex0")->texture.uoffset));
}

}  // namespace

}  // namespace zemsdk_vq_infra
