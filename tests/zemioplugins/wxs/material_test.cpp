#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"

#include <cmath>

#include "tests/zemioplugins/wxs/object_fixture.h"

namespace {

using namespace object_fixture;

std::string Entry(const std::string& name, const std::string& content = "")
{
    return Chunk(MAT_ENTRY, Chunk(MAT_NAME, Text(name)) + content);
}

std::string Percent(ulongwxs tag, int percent)
{
    return Chunk(tag, Chunk(INT_PERCENTAGE, Words(percent)));
}

std::string Color(ulongwxs tag, const std::string& bytes = std::string(3, '\0'))
{
    return Chunk(tag, Chunk(COLOR_24, bytes) + Chunk(LIN_COLOR_24, bytes));
}

std::string Map(ulongwxs tag, int percent, int tiling = 0, const std::string& rest = "")
{
    return Chunk(tag, Chunk(INT_PERCENTAGE, Words(percent)) + Chunk(MAT_MAPNAME, Text("twelve12.tif")) +
                          Chunk(MAT_MAP_TILING, Words(tiling)) + rest);
}

/// The chunks that `PutMaterialwxs` writes for a material with default values.
std::string Defaults()
{
    return Color(MAT_AMBIENT) + Color(MAT_DIFFUSE) + Color(MAT_SPECULAR) + Percent(MAT_SHININESS, 0) +
           Percent(MAT_SHIN2PCT, 0) + Percent(MAT_TRANSPARENCY, 0) + Percent(MAT_XPFALL, 0) +
           Percent(MAT_REFBLUR, 0) + Chunk(MAT_SHADING, Words(3)) + Percent(MAT_SELF_ILPCT, 0) +
           Chunk(MAT_WIRESIZE, Floats(1));
}

class WxsMaterial : public ObjectTest {
protected:
    ~WxsMaterial() override { ReleaseMaterialwxs(&mMaterial); }

    materialwxs& Fetch(const std::string& content)
    {
        ReleaseMaterialwxs(&mMaterial);
        GetMaterialByNamewxs(Load(Scene(Entry("m", content))), "m", &mMaterial);
        return *mMaterial;
    }
    void ExpectPutAs(const std::string& content)
    {
        databasewxs* database = Create();
        PutMaterialwxs(database, mMaterial);
        EXPECT_EQ(Save(database), Scene(Entry("m", content)));
    }
    void PutAndFetch(databasewxs* database)
    {
        PutMaterialwxs(database, mMaterial);
        GetMaterialByIndexwxs(database, 0, &mMaterial);
    }

    materialwxs* mMaterial = nullptr;
};

TEST_F(WxsMaterial, GetAndPutKeepColorsAndOtherSettings)
{
    const std::string content =
        Color(MAT_AMBIENT, "\x33zz") + Color(MAT_DIFFUSE, "z\x66z") + Color(MAT_SPECULAR, "zz\xFF") +
        Percent(MAT_SHININESS, 10) + Percent(MAT_SHIN2PCT, 20) + Percent(MAT_TRANSPARENCY, 30) +
        Percent(MAT_XPFALL, 25) + Chunk(MAT_XPFALLIN) + Percent(MAT_REFBLUR, 40) +
        Chunk(MAT_SHADING, Words(4)) + Percent(MAT_SELF_ILPCT, 50) + Chunk(MAT_TWO_SIDE) +
        Chunk(MAT_WIRESIZE, Floats(2)) +
        Chunk(MAT_REFLMAP, Chunk(INT_PERCENTAGE, Words(60)) + Chunk(MAT_MAPNAME, Text(""))) +
        Chunk(MAT_ACUBIC, Words(0, 0x11) + Bytes(256, 3));
    // `Fetch` reads a material that consists of these chunks into `mMaterial`.
    const materialwxs& m = Fetch(content);
    // Colors are bytes in the file: 0x33, 0x66 and 0xFF of 255. The other components, written as `z`, are
    // arbitrary.
    EXPECT_EQ(Floats(m.ambient.r, m.diffuse.g, m.specular.b), Floats(0.2, 0.4, 1));
    // MAT_XPFALLIN makes `transfalloff` negative.
    EXPECT_EQ(Floats(m.shininess, m.shinstrength, m.transparency, m.transfalloff, m.blur, m.selfillumpct),
              Floats(0.1, 0.2, 0.3, -0.25, 0.4, 0.5));
    EXPECT_EQ((Codes{m.useauto, m.firstframe, m.flatmirror, m.automapsize, m.nthframe}),
              (Codes{1, 0, 1, 256, 3}));
    // `ExpectPutAs` writes `mMaterial` to a new file and compares its chunks.
    ExpectPutAs(content);
}

TEST_F(WxsMaterial, GetAndPutMaterialReportLackOfMemory)
{
    // Copies a material to a new scene until there is enough memory, with one more available block each time.
    // Each failed copy must report the lack of memory.
    const std::string entry = Entry("m", Defaults() + Map(MAT_TEXMAP, 1) + Chunk(MAT_SXP_TEXT_DATA, "data"));
    ExpectLackOfMemoryIsReported(Scene(entry), GetMaterialByIndexwxs, PutMaterialwxs, ReleaseMaterialwxs);
}

TEST_F(WxsMaterial, GetAndPutKeepFlagsExceptUsewire)
{
    const std::pair<ulongwxs, ubytewxs materialwxs::*> cases[] = {
        {MAT_USE_REFBLUR, &materialwxs::useblur},  {MAT_USE_XPFALL, &materialwxs::usefall},
        {MAT_SELF_ILLUM, &materialwxs::selfillum}, {MAT_ADDITIVE, &materialwxs::additive},
        {MAT_WIREABS, &materialwxs::usewireabs},   {MAT_FACEMAP, &materialwxs::facemap},
        {MAT_PHONGSOFT, &materialwxs::soften},
    };
    // `Fetch` reads a material that consists of these chunks into `mMaterial`. `ExpectPutAs` writes
    // `mMaterial` to a new file and compares its chunks.
    for (const auto& [tag, flag] : cases) {
        EXPECT_EQ(Fetch(Chunk(tag)).*flag, 1) << "the chunk has the tag " << tag;
        ExpectPutAs(Defaults() + Chunk(tag));
    }

    // `usewire` is written as MAT_WIRE, but reading this chunk changes the shading instead of `usewire`.
    Fetch("").usewire = 1;
    ExpectPutAs(Defaults() + Chunk(MAT_WIRE));
    EXPECT_EQ(Fetch(Chunk(MAT_WIRE)).shading, WXS_SHADING_WIRE);
    EXPECT_EQ(mMaterial->usewire, 0);
}

TEST_F(WxsMaterial, GetAndPutKeepTextureMapsAndParametersOfProceduralTextures)
{
    // The tag of each texture map except MAT_REFLMAP, and the tag of the parameters of its procedural
    // texture.
    const std::pair<ulongwxs, ulongwxs> slots[] = {
        {MAT_TEXMAP, MAT_SXP_TEXT_DATA},       {MAT_TEXMASK, MAT_SXP_TEXT_MASKDATA},
        {MAT_TEX2MAP, MAT_SXP_TEXT2_DATA},     {MAT_TEX2MASK, MAT_SXP_TEXT2_MASKDATA},
        {MAT_OPACMAP, MAT_SXP_OPAC_DATA},      {MAT_OPACMASK, MAT_SXP_OPAC_MASKDATA},
        {MAT_BUMPMAP, MAT_SXP_BUMP_DATA},      {MAT_BUMPMASK, MAT_SXP_BUMP_MASKDATA},
        {MAT_SPECMAP, MAT_SXP_SPEC_DATA},      {MAT_SPECMASK, MAT_SXP_SPEC_MASKDATA},
        {MAT_SHINMAP, MAT_SXP_SHIN_DATA},      {MAT_SHINMASK, MAT_SXP_SHIN_MASKDATA},
        {MAT_SELFIMAP, MAT_SXP_SELFI_DATA},    {MAT_SELFIMASK, MAT_SXP_SELFI_MASKDATA},
        {MAT_REFLMASK, MAT_SXP_REFL_MASKDATA},
    };
    // Each map has a different percentage and a different number of bytes as parameters, so that the test
    // detects mix-ups.
    std::string content = Defaults();
    int size = 0;
    for (const auto& [tag, dataTag] : slots) {
        ++size;
        content += Map(tag, size, 0, tag == MAT_BUMPMAP ? Chunk(MAT_BUMP_PERCENT, Words(size)) : "") +
                   Chunk(dataTag, std::string(size, 'd'));
    }
    // `Fetch` reads a material that consists of these chunks. `ExpectPutAs` writes `mMaterial` to a new file
    // and compares its chunks.
    materialwxs& m = Fetch(content);
    ExpectPutAs(content);

    size = 0;
    for (texmapwxs* map :
         {&m.texture, &m.texmask, &m.tex2, &m.tex2mask, &m.opacity, &m.opacitymask, &m.bump, &m.bumpmask,
          &m.specularmap, &m.specularmask, &m.shinmap, &m.shinmask, &m.selfimap, &m.selfimask, &m.reflmask}) {
        ++size;
        EXPECT_EQ(Floats(map->datasize, map->percent), Floats(size, size / 100.0));
        // Without a file name, these maps aren't written.
        map->name[0] = '\0';
    }
    ExpectPutAs(Defaults());
    // MAT_BUMP_PERCENT takes precedence over the percentage of the map.
    EXPECT_EQ(Fetch(Map(MAT_BUMPMAP, 100, 0, Chunk(MAT_BUMP_PERCENT, Words(250)))).bump.percent, 2.5);
}

TEST_F(WxsMaterial, GetAndPutKeepSettingsOfTextureMaps)
{
    const std::string tints = Chunk(MAT_MAP_COL1, "abc") + Chunk(MAT_MAP_COL2, "def");
    const std::string components =
        Chunk(MAT_MAP_RCOL, "abc") + Chunk(MAT_MAP_GCOL, "def") + Chunk(MAT_MAP_BCOL, "ghi");
    const struct {
        int word;          ///< The value of the MAT_MAP_TILING chunk.
        std::string rest;  ///< The other chunks of the map.
        Codes fields;      ///< The settings that `word` contains, in the order of the check below.
    } cases[] = {
        // TEX_DECAL and TEX_NOWRAP.
        {0x011, Chunk(MAT_MAP_USCALE, Floats(1)) + Chunk(MAT_MAP_VSCALE, Floats(2)), {2, 0, 0, 0, 0, 0}},
        // TEX_DECAL and TEX_ALPHA_SOURCE.
        {0x041, Chunk(MAT_MAP_UOFFSET, Floats(3)) + Chunk(MAT_MAP_VOFFSET, Floats(0)), {3, 0, 0, 0, 0, 1}},
        // TEX_MIRROR and TEX_DONT_USE_ALPHA.
        {0x102, Chunk(MAT_MAP_ANG, Floats(4)) + Chunk(MAT_MAP_TEXBLUR, Floats(5)), {1, 1, 0, 1, 0, 0}},
        // TEX_SAT and TEX_TINT.
        {0x0A0, tints, {1, 0, 1, 0, 0, 2}},
        // TEX_INVERT, TEX_ALPHA_SOURCE and TEX_TINT.
        {0x0C8, tints, {1, 0, 0, 0, 1, 3}},
        // TEX_DONT_USE_ALPHA and TEX_RGB_TINT.
        {0x300, components, {1, 1, 0, 0, 0, 4}},
    };
    for (const auto& c : cases) {
        // Reads a material with this texture map from a file, and writes it to another file.
        const std::string slot = Map(MAT_TEXMAP, 75, c.word, c.rest);
        const texmapwxs& t = Fetch(slot).texture;
        EXPECT_EQ((Codes{t.tiling, t.ignorealpha, t.filter, t.mirror, t.negative, t.source}), c.fields)
            << "the value of MAT_MAP_TILING is " << c.word;
        ExpectPutAs(Defaults() + slot);
    }
}

TEST_F(WxsMaterial, PutTexMapSkipsMapWithoutFileNameAndRoundsPercentage)
{
    texmapwxs map, fetched;
    InitTexMapwxs(&map);
    InitTexMapwxs(&fetched);
    chunkwxs* slot = nullptr;
    InitChunkAswxs(&slot, MAT_TEXMAP);
    PutTexMapwxs(slot, &map);
    EXPECT_EQ(slot->children, nullptr);
    // With a file name, the map is written. Its strength of 99.9% becomes 100%.
    std::strcpy(map.name, "a.tif");
    map.percent = 0.999f;
    PutTexMapwxs(slot, &map);
    GetTexMapFromChunkwxs(slot, &fetched);
    EXPECT_STREQ(fetched.name, "a.tif");
    EXPECT_EQ(fetched.percent, 1);
    ReleaseChunkwxs(&slot);
}

TEST_F(WxsMaterial, GetMaterialPrefersLinearColorsToBytesAndBytesToFloats)
{
    // Files can contain a color in several formats. Each format has a different red component here: 0.5 as a
    // float, 0x33 of 255 as a byte, and 0x66 of 255 as a linear color.
    const std::string floats = Chunk(COLOR_F, Floats(0.5, 0, 0));
    const std::string bytes = Chunk(COLOR_24, "\x33zz");
    const std::string linear = Chunk(LIN_COLOR_24, "\x66zz");
    const std::pair<std::string, float> cases[] = {
        {"", 0},
        {Chunk(LIN_COLOR_F, Floats(1, 1, 1)), 0},  // Ignored in materials.
        {floats, 0.5f},
        {bytes + floats, 0.2f},
        {linear + bytes, 0.4f},
    };
    for (const auto& [content, red] : cases) EXPECT_EQ(Fetch(Chunk(MAT_AMBIENT, content)).ambient.r, red);
}

TEST_F(WxsMaterial, GetMaterialFailsAtInvalidChunkAndKeepsEarlierSettings)
{
    // Each case: a part of a material, and the errors that reading it records.
    const std::pair<std::string, Codes> cases[] = {
        {Chunk(MAT_DIFFUSE), {ERR_UNFOUND_CHUNK}},  // No color.
        {Chunk(MAT_SPECULAR, Chunk(LIN_COLOR_24, "abc")), {ERR_UNFOUND_CHUNK}},
        {Chunk(MAT_DECAL), {ERR_INVALID_CHUNK}},  // Not part of a material.
        {Chunk(NULL_CHUNK, "data"), {ERR_INVALID_CHUNK}},
        // These are ignored without an error.
        {ExtendedData() + Chunk(0x80FF) + Percent(MAT_SHIN3PCT, 1), {}},
    };
    for (const auto& [content, errors] : cases) {
        // MAT_SHININESS is before this part, so it is always read. MAT_TWO_SIDE is after it, and is read only
        // if there was no error.
        Fetch(Chunk(MAT_SHININESS, Chunk(FLOAT_PERCENTAGE, Floats(0.125))) + content + Chunk(MAT_TWO_SIDE));
        EXPECT_EQ(TakeErrors(), errors);
        EXPECT_EQ(mMaterial->shininess, 0.125);
        EXPECT_EQ(mMaterial->twosided, errors.empty());
    }
}

TEST_F(WxsMaterial, PutAndGetKeepColorsAndPercentagesThatNeedNoRounding)
{
    // Files contain colors as bytes and percentages as integers. Multiples of 1/255 and 1/100 must not
    // change.
    databasewxs* database = Create(WXS_MATERIAL_FILE);
    InitMaterialwxs(&mMaterial);
    for (int n = 0; n <= 255; ++n) {
        mMaterial->diffuse.g = n / 255.0f;
        mMaterial->shininess = n / 100.0f;
        mMaterial->blur = -n / 100.0f;
        PutAndFetch(database);
        ASSERT_EQ(Floats(mMaterial->diffuse.g, mMaterial->shininess, mMaterial->blur),
                  Floats(n / 255.0f, n / 100.0f, -n / 100.0f))
            << n;
    }
}

TEST_F(WxsMaterial, PutTruncatesAndClampsColorsAndPercentages)
{
    // Colors are stored as bytes, and percentages as 16-bit integers. Each case: the value that is written,
    // and what is read again as the component of a color and as a percentage.
    const struct {
        float value, channel, fraction;
    } cases[] = {
        {0.999f, 254 / 255.0f, 0.99f}, {1.2f, 1, 1.2f}, {1e30f, 1, 327.67f},
        {-INFINITY, 0, -327.68f},      {NAN, 0, 0},
    };
    InitMaterialwxs(&mMaterial);
    for (const auto& c : cases) {
        mMaterial->specular.r = mMaterial->transparency = c.value;
        PutAndFetch(Create());
        EXPECT_EQ(mMaterial->specular.r, c.channel) << c.value;
        EXPECT_FLOAT_EQ(mMaterial->transparency, c.fraction) << c.value;
    }
}

TEST_F(WxsMaterial, PutMaterialReplacesMaterialWithSameNameAndKeepsExtendedData)
{
    databasewxs* database = Load(Scene(Entry("m", ExtendedData() + Chunk(MAT_TWO_SIDE)) + Entry("n")));
    InitMaterialwxs(&mMaterial);
    std::strcpy(mMaterial->name, "m");
    PutMaterialwxs(database, mMaterial);
    // The new material "m" is still before "n". It has the extended data of the old material, but not its
    // MAT_TWO_SIDE.
    EXPECT_EQ(Save(database), Scene(Entry("m", Defaults() + ExtendedData()) + Entry("n")));
}

TEST_F(WxsMaterial, CopyReplacesMaterialWithSameNameAndDeleteRemovesMaterial)
{
    // Both files contain a material "b". Only the "b" of the library has a MAT_DECAL chunk.
    const std::string foreign = Entry("b", Chunk(MAT_DECAL));
    databasewxs* library = Load(Chunk(MLIBMAGIC, Entry("a") + foreign));
    databasewxs* scene = Load(Scene(Entry("b") + Entry("c") + Entry("d")));
    CopyMaterialByNamewxs(scene, library, "b");
    CopyMaterialByIndexwxs(scene, library, 0);  // Copies "a".
    CopyMaterialByIndexwxs(scene, library, 2);  // There is no such material.
    CopyMaterialByNamewxs(scene, scene, "c");   // Moves "c" to the end.
    EXPECT_EQ(NamesOf(scene, GetMaterialNameListwxs), (Names{"d", "b", "a", "c"}));

    DeleteMaterialByIndexwxs(scene, 0);  // Deletes "d".
    DeleteMaterialByNamewxs(scene, "a");
    DeleteMaterialByNamewxs(scene, "a");  // No effect, because "a" no longer exists.
    EXPECT_EQ(GetMaterialCountwxs(scene), 2u);
    // The remaining "b" was copied from the library.
    EXPECT_EQ(Save(scene), Scene(foreign + Entry("c")));

    CopyMaterialByNamewxs(library, scene, "c");
    EXPECT_EQ(Save(library), Chunk(MLIBMAGIC, Entry("a") + foreign + Entry("c")));
}

}  // namespace
