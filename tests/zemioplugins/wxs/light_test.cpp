#include "zemfilesdk/zemioplugins/wxs/wxsftk/light.h"

#include "tests/zemioplugins/wxs/object_fixture.h"

namespace {

using namespace object_fixture;

class WxsLight : public ObjectTest {
protected:
    ~WxsLight() override
    {
        if (mLight != nullptr) ReleaseLightwxs(&mLight);
    }
    lightwxs* mLight = nullptr;
};

std::string Light(const std::string& name, const std::string& children = "")
{
    return Object(name, Chunk(N_DIRECT_LIGHT, Floats(0, 0, 0) + children));
}

std::string Spot(const std::string& children = "")
{
    return Chunk(DL_SPOTLIGHT, Floats(1, 1, 1, 44, 45) + children);
}

TEST_F(WxsLight, GetAndPutKeepSpotlightSettingsAndReportLackOfMemory)
{
    // Each setting has a different value, so that the test detects mix-ups.
    const std::string spot =
        Floats(11, 12, 13, 14, 15) + Chunk(DL_SPOT_ROLL, Floats(16)) + Chunk(DL_SPOT_ASPECT, Floats(17)) +
        Chunk(DL_SHADOWED) + Chunk(DL_RAYSHAD) + Chunk(DL_RAY_BIAS, Floats(18)) + Chunk(DL_LOCAL_SHADOW) +
        Chunk(DL_LOCAL_SHADOW2, Floats(19, 20) + Words(40000)) + Chunk(DL_SPOT_RECTANGULAR) +
        Chunk(DL_SEE_CONE) + Chunk(DL_SPOT_OVERSHOOT) + Chunk(DL_SPOT_PROJECTOR, Text("slide.tif"));
    const std::string light = Floats(1, 2, 3) + Chunk(COLOR_F, Floats(4, 5, 6)) +
                              Chunk(DL_OUTER_RANGE, Floats(7)) + Chunk(DL_INNER_RANGE, Floats(8)) +
                              Chunk(DL_MULTIPLIER, Floats(9)) + Chunk(DL_OFF) + Chunk(DL_ATTENUATE) +
                              Chunk(DL_EXCLUDE, Text("x")) + Chunk(DL_EXCLUDE, Text("y")) +
                              Chunk(DL_SPOTLIGHT, spot);
    const std::string file = Scene(Object("lamp", Chunk(N_DIRECT_LIGHT, light)));
    GetSpotlightByNamewxs(Load(file), "lamp", &mLight);
    ASSERT_NE(mLight, nullptr);
    const spotlightwxs& s = *mLight->spot;
    EXPECT_EQ(Floats(mLight->outerrange, mLight->innerrange, mLight->multiplier), Floats(7, 8, 9));
    EXPECT_EQ(
        Floats(s.hotspot, s.falloff, s.roll, s.aspect, s.raybias, s.shadowbias, s.shadowfilter, s.shadowsize),
        Floats(14, 15, 16, 17, 18, 19, 20, 40000));
    databasewxs* target = Create();
    PutOmnilightwxs(target, mLight);  // Also stores spotlights.
    EXPECT_EQ(Save(target), file);
    // Copies the light again, with too little memory at first. Each failure must be reported as an error.
    ExpectLackOfMemoryIsReported(file, GetSpotlightByIndexwxs, PutLightwxs, ReleaseLightwxs);
}

TEST_F(WxsLight, PutSpotlightReplacesLightWithSameNameAndKeepsExtendedData)
{
    databasewxs* database = Load(Scene(Light("a", ExtendedData()) + Light("b")));
    InitSpotlightwxs(&mLight);
    std::strcpy(mLight->name, "a");
    // Flags are stored only if they are exactly 1.
    mLight->dloff = mLight->spot->shadowed = 2;
    mLight->spot->projector = 1;  // Ignored, because there is no projector name.
    PutSpotlightwxs(database, mLight);
    const std::string defaults = Chunk(COLOR_F, Floats(0.708852, 0.708852, 0.708852)) +
                                 Chunk(DL_OUTER_RANGE, Floats(100)) + Chunk(DL_INNER_RANGE, Floats(10)) +
                                 Chunk(DL_MULTIPLIER, Floats(1)) +
                                 Spot(Chunk(DL_SPOT_ROLL, Floats(0)) + Chunk(DL_RAY_BIAS, Floats(1)));
    // The new light "a" is still before "b", and has the extended data of the old light.
    EXPECT_EQ(Save(database), Scene(Light("a", defaults + ExtendedData()) + Light("b")));
}

TEST_F(WxsLight, PutLightRejectsTooLongNamesOfObjectsAndImages)
{
    // A light can exclude objects and project an image. The name of an object can have 10 characters, and
    // that of an image 12.
    const struct {
        const char *excluded, *projector;
        Codes errors;
    } cases[] = {
        {"ten.letter", "twelve12.tif", {}},
        {"elevenchars", "a.tif", {ERR_STRING_TOO_LONG}},
        {"a", "thirteen3.tif", {ERR_STRING_TOO_LONG}},
    };
    databasewxs* database = Create();
    for (const auto& c : cases) {
        InitSpotlightwxs(&mLight);
        AddToNameListwxs(&mLight->exclude, c.excluded);
        mLight->spot->projector = 1;
        mLight->spot->projectorname = ZemStrDup(c.projector);
        PutLightwxs(database, mLight);
        EXPECT_EQ(TakeErrors(), c.errors) << c.excluded;
    }
    // All lights have the same name, which is empty. The rejected lights haven't replaced the first one.
    GetSpotlightByIndexwxs(Load(Save(database)), 0, &mLight);
    EXPECT_STREQ(mLight->spot->projectorname, "twelve12.tif");
}

TEST_F(WxsLight, OmniLightAndSpotlightGettersIgnoreTheOtherKindOfLight)
{
    databasewxs* database =
        Load(Scene(Light("spot", Spot(Chunk(DL_LOCAL_SHADOW))) + Object("mesh", Chunk(N_TRI_OBJECT)) +
                   Light("omni", Chunk(COLOR_24, Text("\xFF\x33"))) + Light("second")));
    EXPECT_EQ((Codes{GetOmnilightCountwxs(database), GetSpotlightCountwxs(database)}), (Codes{2, 1}));
    EXPECT_EQ(NamesOf(database, GetOmnilightNameListwxs), (Names{"omni", "second"}));
    EXPECT_EQ(NamesOf(database, GetSpotlightNameListwxs), Names{"spot"});

    // No light of the requested kind has this name or index. This isn't an error.
    GetSpotlightByNamewxs(database, "omni", &mLight);
    GetSpotlightByNamewxs(database, "mesh", &mLight);
    GetSpotlightByIndexwxs(database, 1, &mLight);
    GetOmnilightByNamewxs(database, "spot", &mLight);
    EXPECT_EQ(TakeErrors(), Codes{});
    // Unlike `GetSpotlightByNamewxs`, this function records an error if the object isn't a light.
    GetOmnilightByNamewxs(database, "mesh", &mLight);
    EXPECT_EQ(TakeErrors(), Codes{ERR_WRONG_OBJECT});
    EXPECT_EQ(mLight, nullptr);

    // `spot` contains the additional settings of a spotlight. Reading an omni light into the same structure
    // frees `spot`, but `InitLightwxs` doesn't.
    GetSpotlightByIndexwxs(database, 0, &mLight);
    EXPECT_EQ(mLight->spot->shadowed, 1);
    InitLightwxs(&mLight);
    EXPECT_NE(mLight->spot, nullptr);
    GetOmnilightByIndexwxs(database, 0, &mLight);
    EXPECT_EQ(mLight->spot, nullptr);
    EXPECT_EQ(Bytes(mLight->color), Floats(1, 0.2, 0));  // 0xFF, 0x33 and 0 of 255.
}

TEST_F(WxsLight, ReleaseLightReportsErrorForNullPointer)
{
    // `mLight` is null, because no light has been created.
    ReleaseLightwxs(&mLight);
    EXPECT_EQ(TakeErrors(), Codes{ERR_INVALID_ARG});
}

}  // namespace
