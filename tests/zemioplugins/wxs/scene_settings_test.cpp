#include "zemfilesdk/zemioplugins/wxs/wxsftk/scene_settings.h"

#include "tests/zemioplugins/wxs/database_fixture.h"

namespace database_fixture {
namespace {

Bytes Colors(float r, float g, float b)
{
    return Chunk(COLOR_F, Floats({r, g, b})) + Chunk(LIN_COLOR_F, Floats({r, g, b}));
}

Bytes Words(std::initializer_list<int> values)
{
    Bytes bytes;
    for (const int value : values) bytes += Word(value);
    return bytes;
}

Bytes Layout(int top, const Bytes& children)
{
    return Chunk(VIEWPORT_LAYOUT, Words({0, top, 1, 0, 0, 0, 0}) + children);
}

Bytes Port(ulongwxs tag, int view, const Bytes& zoomCenterAngles = Floats({2, 0, 0, 0, 20, 30}),
           Bytes camera = "")
{
    camera.resize(11);
    return Chunk(tag, Words({1, 0, 1, 2, 600, 400, view}) + zoomCenterAngles + camera);
}

const Bytes kAtmosphere =
    Chunk(FOG, Floats({1, 2, 3, 4}) + Chunk(COLOR_F, Floats({1, 0, 0}))) +
    Chunk(LAYER_FOG, Floats({5, 6, 7}) + Dword(0x100001) + Chunk(COLOR_F, Floats({0, 1, 0}))) +
    Chunk(DISTANCE_CUE, Floats({8, 9, 10, 11}) + Chunk(DCUE_BGND)) + Chunk(USE_LAYER_FOG);
const Bytes kBackground =
    Chunk(SOLID_BGND, Colors(1, 0, 1)) + Chunk(BIT_MAP, Text("SKY.TIF")) +
    Chunk(V_GRADIENT, Floats({0.25f}) + Colors(1, 0, 0) + Colors(0, 1, 0) + Colors(0, 0, 1)) +
    Chunk(USE_V_GRADIENT);

class WxsSceneSettings : public DatabaseTest {
protected:
    void ReadBackground(databasewxs* database)
    {
        ReleaseBackgroundwxs(&mBackground);
        GetBackgroundwxs(database, &mBackground);
    }

    void TearDown() override
    {
        ReleaseAtmospherewxs(&mAtmosphere);
        ReleaseBackgroundwxs(&mBackground);
        ReleaseMeshSettingswxs(&mSettings);
        ReleaseViewportwxs(&mViewport);
        DatabaseTest::TearDown();
    }

    static chunkwxs* MeshData(databasewxs* database)
    {
        return FindNextChunkwxs(database->topchunk->children, MDATA, nullptr);
    }

    atmospherewxs* mAtmosphere = nullptr;
    backgroundwxs* mBackground = nullptr;
    meshsetwxs* mSettings = nullptr;
    viewportwxs* mViewport = nullptr;
};

TEST_F(WxsSceneSettings, GetPutAndCopyKeepAtmosphereAndBackground)
{
    const Bytes file = Scene(kBackground + kAtmosphere, "");
    databasewxs* source = Load(file);
    GetAtmospherewxs(source, &mAtmosphere);
    ReadBackground(source);
    EXPECT_EQ(mAtmosphere->fog.farplane, 3);
    EXPECT_EQ(mAtmosphere->fog.background, 0);
    EXPECT_EQ(mAtmosphere->layerfog.falloff, 2u);
    EXPECT_EQ(mAtmosphere->distancecue.neardimming, 9);
    EXPECT_EQ(mAtmosphere->active, WXS_LAYER_FOG);
    EXPECT_STREQ(mBackground->bitmap, "SKY.TIF");
    EXPECT_EQ(Raw(mBackground->gradient), Floats({0.25f, 1, 0, 0, 0, 1, 0, 0, 0, 1}));
    EXPECT_EQ(mBackground->active, WXS_GRADIENT_BACKGROUND);

    // One scene gets the settings from the structures, the other directly from the source.
    databasewxs* put = Create();
    databasewxs* copied = Create();
    // The second time, the settings replace the existing ones, so the files don't grow.
    for (int time = 0; time < 2; ++time) {
        PutAtmospherewxs(put, mAtmosphere);
        PutBackgroundwxs(put, mBackground);
        CopyAtmospherewxs(copied, source);
        CopyBackgroundwxs(copied, source);
        EXPECT_EQ(Save(put), file) << time;
        EXPECT_EQ(Save(copied).size(), file.size()) << time;
    }
    ReadBackground(Load(Save(copied)));
    EXPECT_STREQ(mBackground->bitmap, "SKY.TIF");
}

TEST_F(WxsSceneSettings, AtmosphereAndBackgroundHaveDefaultValuesIfFileHasNone)
{
    // `mAtmosphere` first gets the values of another file, which must not remain.
    GetAtmospherewxs(Load(Scene(kAtmosphere, "")), &mAtmosphere);
    databasewxs* bare = Load(Chunk(M3DMAGIC));
    GetAtmospherewxs(bare, &mAtmosphere);
    ReadBackground(bare);
    EXPECT_EQ(mAtmosphere->fog.farplane, 1000);
    EXPECT_EQ(mAtmosphere->active, WXS_NO_ATMOSPHERE);
    EXPECT_EQ(mBackground->bitmap, nullptr);
}

TEST_F(WxsSceneSettings, PutAtmosphereActivatesOnlyTheRequestedEffect)
{
    for (const ulongwxs active : {WXS_NO_ATMOSPHERE, WXS_FOG, WXS_LAYER_FOG, WXS_DISTANCE_CUE}) {
        databasewxs* database = Load(Scene(Chunk(LAYER_FOG, Floats({0, 0, 0}) + Dword(0x100003)) +
                                               Chunk(USE_LAYER_FOG) + Chunk(USE_FOG),
                                           ""));
        // The file activates two effects, and has the flags of both falloff types. Fog and type 1 take
        // precedence.
        GetAtmospherewxs(database, &mAtmosphere);
        EXPECT_EQ(mAtmosphere->active, WXS_FOG);
        EXPECT_EQ(mAtmosphere->layerfog.falloff, 1u);
        // Request one of the effects, or none. The two old effects must not take precedence over it.
        mAtmosphere->active = active;
        PutAtmospherewxs(database, mAtmosphere);
        GetAtmospherewxs(Load(Save(database)), &mAtmosphere);
        EXPECT_EQ(mAtmosphere->active, active);
        EXPECT_EQ(mAtmosphere->layerfog.falloff, 1u);
    }
}

TEST_F(WxsSceneSettings, CopyReplacesActiveAtmosphereAndBackgroundIfSourceHasAny)
{
    // At first, the target has fog, and a bitmap as its background.
    databasewxs* target = Load(Scene(Chunk(USE_BIT_MAP) + Chunk(USE_FOG), ""));
    // Each case: the settings of the source, and what is active in the target after copying them. The first
    // source has no settings, so nothing changes.
    const struct {
        Bytes source;
        ulongwxs atmosphere, background;
    } copies[] = {
        {"", WXS_FOG, WXS_BITMAP_BACKGROUND},
        {kBackground + kAtmosphere, WXS_LAYER_FOG, WXS_GRADIENT_BACKGROUND},
    };
    for (const auto& copy : copies) {
        databasewxs* source = Load(Scene(copy.source, ""));
        CopyAtmospherewxs(target, source);
        CopyBackgroundwxs(target, source);
        GetAtmospherewxs(target, &mAtmosphere);
        ReadBackground(target);
        EXPECT_EQ(mAtmosphere->active, copy.atmosphere);
        EXPECT_EQ(mBackground->active, copy.background);
    }
}

TEST_F(WxsSceneSettings, PutBackgroundRejectsBitmapNamesWithMoreThan12Characters)
{
    databasewxs* database = Create();
    backgroundwxs background = {};
    char twelve[] = "twelve12.tif", thirteen[] = "thirteen3.tif";
    for (char* name : {twelve, thirteen}) {
        background.bitmap = name;
        PutBackgroundwxs(database, &background);
    }
    EXPECT_EQ(TakeErrors(), Codes{ERR_STRING_TOO_LONG});
    // The rejected name hasn't replaced the first one.
    ReadBackground(Load(Save(database)));
    EXPECT_STREQ(mBackground->bitmap, twelve);
}

TEST_F(WxsSceneSettings, LinearColorsTakePrecedenceOverOthersAndFloatsOverBytes)
{
    // Files can contain a color in several formats. Bytes are divided by 256 here, so 0x80 becomes 0.5.
    const Bytes bytes = Chunk(COLOR_24, Bytes("\x80\x40\0", 3));
    const Bytes floats = Chunk(COLOR_F, Floats({1, 1, 0}));
    const Bytes linearBytes = Chunk(LIN_COLOR_24, "\x20\x20\x20");
    const Bytes linearFloats = Chunk(LIN_COLOR_F, Floats({0, 0, 1}));
    const struct {
        Bytes children, color;
    } cases[] = {
        {"", Floats({0.39216f, 0.39216f, 0.39216f})},  // The default.
        {bytes, Floats({0.5f, 0.25f, 0})},
        {floats + bytes, Floats({1, 1, 0})},
        {linearBytes + floats, Floats({0.125f, 0.125f, 0.125f})},
        {linearFloats + linearBytes, Floats({0, 0, 1})},
    };
    for (const auto& c : cases) {
        GetMeshSettingswxs(Load(Scene(Chunk(AMBIENT_LIGHT, c.children), "")), &mSettings);
        EXPECT_EQ(Raw(mSettings->ambientlight), c.color);
    }
    // A gradient consists of a midpoint and three colors. The linear color replaces the first color, and the
    // fourth is ignored.
    const Bytes gradient = Floats({0.5f}) + linearFloats + floats + floats + floats + floats;
    ReadBackground(Load(Scene(Chunk(V_GRADIENT, gradient), "")));
    EXPECT_EQ(Raw(mBackground->gradient), Floats({0.5f, 0, 0, 1, 1, 1, 0, 1, 1, 0}));
}

TEST_F(WxsSceneSettings, GetAndPutKeepMeshSettings)
{
    // These settings apply to the whole scene: its scale, shadows, construction plane and ambient light.
    const Bytes file = Scene(Chunk(MASTER_SCALE, Floats({2})) + Chunk(LO_SHADOW_BIAS, Floats({3})) +
                                 Chunk(SHADOW_MAP_SIZE, Word(64)) + Chunk(SHADOW_FILTER, Floats({4})) +
                                 Chunk(RAY_BIAS, Floats({5})) + Chunk(O_CONSTS, Floats({6, 7, 8})) +
                                 Chunk(AMBIENT_LIGHT, Colors(0, 1, 0)),
                             "");
    GetMeshSettingswxs(Load(file), &mSettings);
    EXPECT_EQ(
        Floats({mSettings->masterscale, mSettings->shadowbias, mSettings->shadowfilter, mSettings->raybias}),
        Floats({2, 3, 4, 5}));
    databasewxs* database = Create();
    PutMeshSettingswxs(database, mSettings);
    EXPECT_EQ(Save(database), file);
}

TEST_F(WxsSceneSettings, PutViewportStoresViewInLayoutsAndAsDefaultView)
{
    // The zoom, the center and the two angles of an orthographic view.
    const Bytes ortho = Floats({2, 1, 2, 3, 20, 30});
    // Each case: the type and its number in files, the expected view and camera name in the layouts, and the
    // DEFAULT_VIEW. Instead of the zoom, DEFAULT_VIEW contains the width of the view: 600 divided by the
    // zoom.
    const struct {
        ulongwxs type;
        int number;
        Bytes values, camera, view;
    } cases[] = {
        {WXS_TOP_VIEW, 1, ortho, "", Chunk(VIEW_TOP, Floats({300, 1, 2, 3}))},
        {WXS_BACK_VIEW, 6, ortho, "", Chunk(VIEW_BACK, Floats({300, 1, 2, 3}))},
        {WXS_USER_VIEW, 7, Floats({4, 5, 6, 7, 8, 9}), "", Chunk(VIEW_USER, Floats({150, 8, 9, 0, 5, 6, 7}))},
        {WXS_CAMERA_VIEW, 0xFFFF, Floats({0, 0, 0, 0, 20, 30}), "Eye", Chunk(VIEW_CAMERA, Text("Eye"))},
        {WXS_VIEW_18, 18, ortho, "Eye", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE("viewport type " + std::to_string(c.type));
        // This viewport contains an orthographic view, a user view and the name of a camera. The type selects
        // what is written.
        const viewportwxs viewport = {c.type, {1, 2, 600, 400}, {{1, 2, 3}, 2}, {{5, 6, 7}, 4, 8, 9}, "Eye"};
        databasewxs* database = Create();
        PutViewportwxs(database, &viewport);
        Bytes ports = Chunk(VIEWPORT_SIZE, Words({1, 2, 600, 400}));
        // A layout contains five viewports in the newer format, and the same five in the older format.
        for (int i = 0; i < 10; ++i)
            ports += Port(i < 5 ? VIEWPORT_DATA_3 : VIEWPORT_DATA, c.number, c.values, c.camera);
        const Bytes file = Save(database);
        EXPECT_THAT(file, testing::HasSubstr(Layout(0, ports) + Chunk(DEFAULT_VIEW, c.view)));

        // Copying and reading keep the view.
        databasewxs* copied = Create();
        CopyViewportwxs(copied, Load(file));
        EXPECT_EQ(Save(copied), file);
        GetViewportwxs(copied, &mViewport);
        ASSERT_NE(mViewport, nullptr);
        EXPECT_EQ(mViewport->type, c.type);
        EXPECT_EQ(Raw(mViewport->user.zoom) + Raw(mViewport->user.center), c.values.substr(0, 16));
        EXPECT_EQ(mViewport->camera, c.camera);

        // `GetDefaultViewwxs` reads the type and the zoom from the DEFAULT_VIEW.
        viewportwxs view = {};
        view.size = viewport.size;
        GetDefaultViewwxs(MeshData(copied), &view);
        EXPECT_EQ(view.type, c.view.empty() ? WXS_NO_VIEW : c.type);
        EXPECT_EQ(view.ortho.zoom, c.type <= WXS_BACK_VIEW ? 2 : 0);
        EXPECT_EQ(view.user.zoom, c.type == WXS_USER_VIEW ? 4 : 0);
    }
}

TEST_F(WxsSceneSettings, DefaultViewGetsDefaultZoomIfZoomIsZero)
{
    InitViewportwxs(&mViewport);
    // The width of the viewport can be 0 too. This must not cause a division by zero.
    for (const ushortwxs width : {1000, 0}) {
        mViewport->size.width = width;
        mViewport->ortho.zoom = 0;
        chunkwxs* mdata = MeshData(Create());
        PutDefaultViewwxs(mdata, mViewport);
        GetDefaultViewwxs(mdata, mViewport);
        EXPECT_FLOAT_EQ(mViewport->ortho.zoom, 0.7395f) << width;
    }
}

TEST_F(WxsSceneSettings, GetViewportReturnsActiveViewportOfLayout)
{
    // Viewports in the older and the newer format. The second argument is the number of the view: 2 is the
    // bottom view, 3 the left and 4 the right view.
    const Bytes older = Port(VIEWPORT_DATA, 2) + Port(VIEWPORT_DATA, 3);
    const Bytes newer = Port(VIEWPORT_DATA_3, 4) + Port(VIEWPORT_DATA_3, 99);
    // The first argument of `Layout` is the index of the active viewport.
    const struct {
        Bytes file;
        int type;  ///< The type of the returned viewport, or -1 if no layout is found.
    } cases[] = {
        {Scene("", Layout(1, older)), WXS_LEFT_VIEW},
        // Newer viewports take precedence. 99 is an unknown view.
        {Scene("", Layout(1, newer + older)), WXS_NO_VIEW},
        // There is no such viewport, so the result is the default.
        {Scene("", Layout(2, newer + older)), WXS_TOP_VIEW},
        // The layout in MDATA is used only if the file has no KFDATA.
        {Scene(Layout(0, newer), ""), -1},
        {Chunk(M3DMAGIC, Chunk(MDATA, Layout(0, newer))), WXS_RIGHT_VIEW},
    };
    for (const auto& c : cases) {
        // If there is no layout, the pointer becomes null, but the structure isn't freed.
        viewportwxs own = {};
        viewportwxs* viewport = &own;
        GetViewportwxs(Load(c.file), &viewport);
        EXPECT_EQ(viewport != nullptr ? int(viewport->type) : -1, c.type);
    }
}

TEST_F(WxsSceneSettings, MissingEmptyAndMaterialDatabasesAndClosedFilesCauseErrors)
{
    const struct {
        databasewxs* database;
        ulongwxs code;
    } cases[] = {{nullptr, ERR_INVALID_ARG},
                 {Empty(), ERR_INVALID_DATABASE},
                 {Create(WXS_MATERIAL_FILE), ERR_WRONG_DATABASE}};
    InitMeshSettingswxs(&mSettings);
    for (const auto& c : cases) {
        ReadBackground(c.database);
        EXPECT_EQ(TakeErrors(), Codes{c.code});
        PutMeshSettingswxs(c.database, mSettings);
        EXPECT_EQ(TakeErrors(), Codes{c.code});
        CopyViewportwxs(Create(), c.database);
        EXPECT_EQ(TakeErrors(), Codes{c.code});
    }

    // The file is closed before the layout has been read, so the view keeps its default.
    databasewxs* database = Load(Scene("", Layout(0, Port(VIEWPORT_DATA, 2))));
    ReleaseAllFileswxs();
    GetViewportwxs(database, &mViewport);
    EXPECT_EQ(TakeErrors(), (Codes{ERR_READING_FILE, ERR_GET_FAILED}));
    EXPECT_EQ(mViewport->type, WXS_TOP_VIEW);
}

}  // namespace
}  // namespace database_fixture
