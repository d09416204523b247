#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

#include "tests/zemioplugins/wxs/database_fixture.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"

namespace database_fixture {
namespace {

using WxsMotion = DatabaseTest;

/// A track with one key at frame 0.
Bytes OneKeyTrack(ulongwxs tag, const Bytes& value)
{
    return Chunk(tag, Word(0) + Dword(0) + Dword(0) + Dword(1) + Dword(0) + Word(0) + value);
}

/// A track with keys at frames 0 and 10. The second key has a bias.
Bytes TwoKeyTrack(ulongwxs tag, int flags, const Bytes& first, const Bytes& second)
{
    return Chunk(tag, Word(flags) + Dword(0) + Dword(0) + Dword(2) + Dword(0) + Word(0) + first + Dword(10) +
                          Word(WXS_KEY_BIAS) + Floats({0.5f}) + second);
}

Bytes ExtendedData(const std::string& application)
{
    return Chunk(XDATA_SECTION, Chunk(XDATA_ENTRY, Chunk(XDATA_APPNAME, Text(application))));
}

const Bytes kZeros = Floats({0, 0, 0});
const Bytes kOnes = Floats({1, 1, 1});
const Bytes kPivot = Chunk(PIVOT, kZeros);
const Bytes kZeroPosition = OneKeyTrack(POS_TRACK_TAG, kZeros);

/// Owns a record, and releases it at the end of the scope.
template <class M, void (*Release)(M**)>
struct Held {
    ~Held() { Release(&record); }
    M* operator->() const { return record; }
    M* record = nullptr;
};
using ObjectMotion = Held<kfmeshwxs, ReleaseObjectMotionwxs>;
using CameraMotion = Held<kfcamerawxs, ReleaseCameraMotionwxs>;
using OmniMotion = Held<kfomniwxs, ReleaseOmnilightMotionwxs>;
using SpotMotion = Held<kfspotwxs, ReleaseSpotlightMotionwxs>;
using AmbientMotion = Held<kfambientwxs, ReleaseAmbientMotionwxs>;

TEST_F(WxsMotion, InitMotionFunctionsFillNewKeysWithDefaultValues)
{
    ObjectMotion object;
    CameraMotion camera;
    OmniMotion omni;
    SpotMotion spot;
    AmbientMotion ambient;
    // The numbers are the key counts of the tracks: each track gets one key.
    InitObjectMotionwxs(&object.record, 1, 1, 1, 1, 1);
    InitCameraMotionwxs(&camera.record, 1, 1, 1, 1);
    InitOmnilightMotionwxs(&omni.record, 1, 1);
    InitSpotlightMotionwxs(&spot.record, 1, 1, 1, 1, 1, 1);
    InitAmbientMotionwxs(&ambient.record, 1);
    object->flags2 = 1;  // Without this flag, MORPH_SMOOTH isn't written.

    databasewxs* database = Create();
    PutOmnilightMotionwxs(database, omni.record);
    PutAmbientMotionwxs(database, ambient.record);
    PutObjectMotionwxs(database, object.record);
    PutCameraMotionwxs(database, camera.record);
    PutSpotlightMotionwxs(database, spot.record);

    // `OneKeyTrack` and `kZeroPosition` are tracks with one key. Their values are the expected defaults.
    const Bytes roll = OneKeyTrack(ROLL_TRACK_TAG, Floats({0}));
    EXPECT_EQ(
        Save(database),
        Scene("", Chunk(OBJECT_NODE_TAG,
                        Chunk(NODE_ID, Word(0)) + Header("", -1, 0, 1) + Chunk(MORPH_SMOOTH, Floats({24})) +
                            kPivot + kZeroPosition + OneKeyTrack(ROT_TRACK_TAG, Floats({0, 0, 0, 1})) +
                            OneKeyTrack(SCL_TRACK_TAG, kOnes) + OneKeyTrack(MORPH_TRACK_TAG, Text(" ")) +
                            OneKeyTrack(HIDE_TRACK_TAG, "")) +
                      Node(TARGET_NODE_TAG, 1, "", -1, kZeroPosition) +
                      Node(CAMERA_NODE_TAG, 2, "", -1,
                           kZeroPosition + OneKeyTrack(FOV_TRACK_TAG, Floats({60})) + roll) +
                      Node(L_TARGET_NODE_TAG, 3, "", -1, kZeroPosition) +
                      Node(SPOTLIGHT_NODE_TAG, 4, "", -1,
                           kZeroPosition + OneKeyTrack(COL_TRACK_TAG, kZeros) +
                               OneKeyTrack(HOT_TRACK_TAG, Floats({90})) +
                               OneKeyTrack(FALL_TRACK_TAG, Floats({90})) + roll) +
                      Node(AMBIENT_NODE_TAG, -1, "$AMBIENT$", -1, OneKeyTrack(COL_TRACK_TAG, kOnes)) +
                      Node(LIGHT_NODE_TAG, 5, "", -1, kZeroPosition + OneKeyTrack(COL_TRACK_TAG, kOnes))));
}

TEST_F(WxsMotion, InitObjectMotionKeepsTracksWhoseNewKeyCountIsZero)
{
    ObjectMotion motion;
    // The numbers are the key counts of the tracks: here, 2 for the position and 1 for hiding the object.
    InitObjectMotionwxs(&motion.record, 2, 0, 0, 0, 1);
    motion->pos[1].x = motion->msangle = 5;
    motion->npflag = motion->nhflag = 3;
    // Replaces only the last track, which now gets 4 keys.
    InitObjectMotionwxs(&motion.record, 0, 0, 0, 0, 4);
    EXPECT_EQ((Codes{motion->npkeys, motion->npflag, motion->nrkeys, motion->nhkeys, motion->nhflag}),
              (Codes{2, 3, 0, 4, 0}));
    EXPECT_EQ(motion->pos[1].x, 5);
    EXPECT_EQ(motion->msangle, 5);
}

TEST_F(WxsMotion, GetAndPutMotionKeepTracksParentsAndFlagsOfNodes)
{
    // Each node has different flags. Each track has a different number, which is the second argument of
    // `points`, `angles` and `TwoKeyTrack`. So the test detects if nodes or tracks are mixed up.
    const auto node = [](ulongwxs tag, int id, const char* name, int parent, const Bytes& rest) {
        return Chunk(tag, Chunk(NODE_ID, Word(id)) + Header(name, parent, 0x4000 + tag % 16, 0x11 + id * 2) +
                              rest);
    };
    const auto points = [](ulongwxs tag, int n) {
        return TwoKeyTrack(tag, n, Floats({1, 2, 3}), Floats({4, 5, 1.f * n}));
    };
    const auto angles = [](ulongwxs tag, int n) {
        return TwoKeyTrack(tag, n, Floats({7}), Floats({1.f * n}));
    };
    const Bytes bytes = Scene(
        "",
        node(OBJECT_NODE_TAG, 0, "$$$DUMMY", 2,
             Instance("d") + Chunk(BOUNDBOX, Floats({1, 2, 3, 4, 5, 6})) + Chunk(MORPH_SMOOTH, Floats({12})) +
                 Chunk(PIVOT, Floats({7, 8, 9})) + points(POS_TRACK_TAG, 1) +
                 TwoKeyTrack(ROT_TRACK_TAG, 2, Floats({1, 0, 1, 0}), Floats({2, 1, 0, 0})) +
                 points(SCL_TRACK_TAG, 3) + TwoKeyTrack(MORPH_TRACK_TAG, 4, Text("a"), Text("tenletters")) +
                 TwoKeyTrack(HIDE_TRACK_TAG, 5, "", "")) +
            node(TARGET_NODE_TAG, 1, "cam", 0, points(POS_TRACK_TAG, 6)) +
            node(CAMERA_NODE_TAG, 2, "cam", 5,
                 points(POS_TRACK_TAG, 7) + angles(FOV_TRACK_TAG, 8) + angles(ROLL_TRACK_TAG, 9)) +
            node(L_TARGET_NODE_TAG, 3, "spot", 2, points(POS_TRACK_TAG, 10)) +
            node(SPOTLIGHT_NODE_TAG, 4, "spot", 0,
                 points(POS_TRACK_TAG, 11) + points(COL_TRACK_TAG, 12) + angles(HOT_TRACK_TAG, 13) +
                     angles(FALL_TRACK_TAG, 14) + angles(ROLL_TRACK_TAG, 15)) +
            node(AMBIENT_NODE_TAG, -1, "$AMBIENT$", -1, points(COL_TRACK_TAG, 16)) +
            node(LIGHT_NODE_TAG, 5, "omni", -1, points(POS_TRACK_TAG, 17) + points(COL_TRACK_TAG, 18)));

    databasewxs* source = Load(bytes);
    // Read the nodes into structures.
    ObjectMotion object;
    CameraMotion camera;
    OmniMotion omni;
    SpotMotion spot;
    AmbientMotion ambient;
    GetObjectMotionByNamewxs(source, "$$$DUMMY.d", &object.record);
    GetCameraMotionByIndexwxs(source, 0, &camera.record);
    GetOmnilightMotionByIndexwxs(source, 0, &omni.record);
    GetSpotlightMotionByNamewxs(source, "spot", &spot.record);
    GetAmbientMotionwxs(source, &ambient.record);
    ASSERT_TRUE(object.record && camera.record && omni.record && spot.record && ambient.record);
    // Structures contain the names of parents instead of their ids.
    EXPECT_STREQ(camera->parent, "omni");
    EXPECT_STREQ(camera->tparent, "$$$DUMMY.d");
    EXPECT_EQ((std::vector<float>{object->bmax.z, object->scale[1].z, camera->tpos[1].z, spot->hotspot[1],
                                  spot->falloff[1], spot->fkeys[1].bias}),
              (std::vector<float>{6, 3, 6, 13, 14, 0.5f}));

    // Reading the nodes hasn't changed the scene. Writing them to a new scene gives the same file.
    EXPECT_EQ(Save(source), bytes);

    databasewxs* target = Create();
    const auto putAll = [&] {
        PutObjectMotionwxs(target, object.record);
        PutCameraMotionwxs(target, camera.record);
        PutOmnilightMotionwxs(target, omni.record);
        PutSpotlightMotionwxs(target, spot.record);
        PutAmbientMotionwxs(target, ambient.record);
    };
    putAll();
    EXPECT_EQ(Save(target), bytes);
    putAll();
    // The nodes are replaced, not added again.
    EXPECT_EQ(Save(target).size(), bytes.size());
    EXPECT_EQ((Codes{GetObjectNodeCountwxs(target), GetCameraNodeCountwxs(target),
                     GetOmnilightNodeCountwxs(target)}),
              (Codes{1, 1, 1}));
}

TEST_F(WxsMotion, PutObjectMotionReplacesOnlyNodeOfTheSameInstance)
{
    // The scene contains two nodes of the mesh "box". The second one is its instance "b".
    const Bytes original = Node(OBJECT_NODE_TAG, 0, "box", -1, ExtendedData("one"));
    databasewxs* database =
        Load(Scene("", original + Node(OBJECT_NODE_TAG, 1, "box", -1, Instance("b") + ExtendedData("two"))));
    ObjectMotion motion;
    GetObjectMotionByIndexwxs(database, 2, &motion.record);  // There is no such node.
    EXPECT_EQ(motion.record, nullptr);
    GetObjectMotionByIndexwxs(database, 1, &motion.record);
    EXPECT_EQ(motion->msangle, 0);  // The file contains no MORPH_SMOOTH.
    // Make the first node the parent of the instance, and write the instance again.
    std::strcpy(motion->parent, "box");
    motion->bmax = {1, 1, 1};  // Only written for dummies.
    PutObjectMotionwxs(database, motion.record);
    // The new node has the extended data of the old one.
    EXPECT_EQ(Save(database), Scene("", original + Node(OBJECT_NODE_TAG, 1, "box", 0,
                                                        Instance("b") + kPivot + ExtendedData("two"))));
}

TEST_F(WxsMotion, PutCameraMotionDeletesTargetWithoutKeys)
{
    // The camera "cam" and its target are separate nodes with the same name.
    const Bytes bytes = Scene("", Node(TARGET_NODE_TAG, 0, "cam", -1, kZeroPosition + ExtendedData("one")) +
                                      Node(CAMERA_NODE_TAG, 1, "cam", -1, ExtendedData("two")));
    databasewxs* database = Load(bytes);
    CameraMotion motion;
    GetCameraMotionByNamewxs(database, "cam", &motion.record);
    // The target has a key, so its node is kept. Both nodes keep their extended data.
    PutCameraMotionwxs(database, motion.record);
    EXPECT_EQ(Save(database), bytes);
    motion->ntkeys = 0;  // The number of keys of the target.
    PutCameraMotionwxs(database, motion.record);
    EXPECT_EQ(Save(database), Scene("", Node(CAMERA_NODE_TAG, 0, "cam", -1, ExtendedData("two"))));
}

TEST_F(WxsMotion, PutOmnilightMotionTruncatesNameWithoutTerminator)
{
    kfomniwxs motion = {};
    // The name fills its field completely, so there is no space for a terminator.
    std::memcpy(motion.name, "elevenchars", sizeof motion.name);
    databasewxs* database = Create();
    PutOmnilightMotionwxs(database, &motion);
    EXPECT_EQ(Save(database), Scene("", Node(LIGHT_NODE_TAG, 0, "elevenchar")));
}

TEST_F(WxsMotion, PutObjectMotionRejectsMorphNamesWithMoreThan10Characters)
{
    databasewxs* database = Create();
    ObjectMotion motion, fetched;
    // Creates a morph track with two keys, and no other tracks.
    InitObjectMotionwxs(&motion.record, 0, 0, 0, 2, 0);
    for (const char* name : {"ten.letter", "elevenchars"}) {
        std::strcpy(motion->morph[1], name);
        PutObjectMotionwxs(database, motion.record);
    }
    EXPECT_EQ(TakeErrors(), Codes{ERR_STRING_TOO_LONG});
    // The rejected motion hasn't replaced the first one.
    GetObjectMotionByIndexwxs(Load(Save(database)), 0, &fetched.record);
    ASSERT_EQ(fetched->nmkeys, 2u);
    EXPECT_STREQ(fetched->morph[1], "ten.letter");
}

TEST_F(WxsMotion, GetObjectMotionRejectsMissingDamagedAndCameraNodes)
{
    // This track claims 1000 keys, but contains none.
    const Bytes cutTrack = Chunk(POS_TRACK_TAG, Word(0) + Dword(0) + Dword(0) + Dword(1000));
    const std::pair<Bytes, ulongwxs> cases[] = {
        {"", ERR_INVALID_ARG},  // No node.
        {Node(CAMERA_NODE_TAG, 0, "a"), ERR_WRONG_OBJECT},
        {Chunk(OBJECT_NODE_TAG, kPivot), ERR_UNFOUND_CHUNK},  // No header.
        {Node(OBJECT_NODE_TAG, 0, "a", -1, cutTrack), ERR_READING_FILE},
    };
    for (const auto& [node, code] : cases) {
        chunkwxs* kfdata = nullptr;
        GetKfDatawxs(Load(Scene("", node))->topchunk, &kfdata);
        ObjectMotion motion;
        // The node is the second child, after the KFHDR chunk.
        GetObjectMotionFromChunkwxs(kfdata->children->next, &motion.record);
        EXPECT_EQ(TakeErrors(), Codes{code});
    }
}

TEST_F(WxsMotion, PutMotionFunctionsRejectMissingEmptyAndMaterialDatabases)
{
    // The functions record different errors for the same database. `PutCameraMotionwxs` also rejects project
    // files.
    const struct {
        databasewxs* database;
        Codes object, camera, ambient;
    } cases[] = {
        {nullptr, {ERR_INVALID_ARG}, {ERR_INVALID_ARG}, {ERR_INVALID_ARG}},
        {Empty(), {ERR_INVALID_DATABASE}, {ERR_INVALID_DATA}, {ERR_INVALID_DATA}},
        {Create(WXS_PROJECT_FILE), {}, {ERR_INVALID_DATA}, {}},
        {Create(WXS_MATERIAL_FILE), {ERR_WRONG_DATABASE}, {ERR_INVALID_DATA}, {ERR_WRONG_DATABASE}},
    };
    const kfmeshwxs object = {};
    const kfcamerawxs camera = {};
    const kfambientwxs ambient = {};
    for (const auto& c : cases) {
        PutObjectMotionwxs(c.database, &object);
        EXPECT_EQ(TakeErrors(), c.object);
        PutCameraMotionwxs(c.database, &camera);
        EXPECT_EQ(TakeErrors(), c.camera);
        PutAmbientMotionwxs(c.database, &ambient);
        EXPECT_EQ(TakeErrors(), c.ambient);
    }
}

TEST_F(WxsMotion, ComputeMeshBoundsReturnsBoundingBoxOfVertices)
{
    pointwxs vertices[] = {{1, -5, 3}, {2, -4, 1}, {4, -6, 2}};
    meshwxs mesh = {};
    kfmeshwxs motion = {};
    // A mesh without vertices has no bounding box.
    ComputeMeshBoundswxs(&mesh, &motion);
    EXPECT_EQ(TakeErrors(), Codes{ERR_INVALID_DATA});
    mesh.nvertices = 3;
    mesh.vertexarray = vertices;
    ComputeMeshBoundswxs(&mesh, &motion);
    EXPECT_EQ(Raw(motion.bmin) + Raw(motion.bmax), Floats({1, -6, 1, 4, -4, 3}));
}

}  // namespace
}  // namespace database_fixture
