#include "tests/zemioplugins/wxs/database_fixture.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

namespace database_fixture {
namespace {

using WxsDatabase = DatabaseTest;

const Bytes kMesh = Chunk(N_TRI_OBJECT);
const Bytes kOtherMesh = Chunk(N_TRI_OBJECT, Chunk(0x7777, "foreign"));
const Bytes kOmni = Chunk(N_DIRECT_LIGHT, Floats({1, 2, 3}));
const Bytes kSpotlight = Chunk(DL_SPOTLIGHT, Floats({0, 0, 0, 40, 45}));
const Bytes kSpot = Chunk(N_DIRECT_LIGHT, Floats({1, 2, 3}) + kSpotlight);

std::string NameOf(chunkwxs* object)
{
    return object != nullptr ? static_cast<textdatawxs*>(ReadChunkDatawxs(object))->text : "none";
}

chunkwxs* Find(databasewxs* database, const char* name)
{
    chunkwxs* found = nullptr;
    FindNamedObjectwxs(database, name, &found);
    return found;
}

TEST_F(WxsDatabase, NewDatabaseHasRequestedTypeAndRelease2)
{
    // In release 2 of the format, the chunks M3D_VERSION and MESH_VERSION contain 3, and KFHDR starts with 5.
    const Bytes sections = Chunk(MDATA, Chunk(MESH_VERSION, Dword(3))) +
                           Chunk(KFDATA, Chunk(KFHDR, Word(5) + Text("") + Dword(30)));
    const std::pair<ulongwxs, Bytes> cases[] = {
        {WXS_SCENE_FILE, Chunk(M3DMAGIC, Chunk(M3D_VERSION, Dword(3)) + sections)},
        {WXS_PROJECT_FILE, Chunk(CMAGIC, sections)},
        {WXS_MATERIAL_FILE, Chunk(MLIBMAGIC)},
    };
    for (const auto& [kind, bytes] : cases) {
        EXPECT_EQ(Save(Create(kind)), bytes);
        databasewxs* loaded = Load(bytes);
        EXPECT_EQ(GetDatabaseTypewxs(loaded), kind);
        EXPECT_EQ(GetDatabaseReleasewxs(loaded), WXS_RELEASE_2);
    }
    // There is no type 4.
    Create(4);
    EXPECT_EQ(TakeErrors(), Codes{ERR_INVALID_ARG});
}

TEST_F(WxsDatabase, VersionNumbersDetermineReleaseAndSavingSetsRelease2)
{
    // The version of the scene and its meshes, the revision of the keyframer data, and the release that both
    // numbers belong to. Unknown numbers count as release 3.
    const struct {
        int version, revision;
        ulongwxs release;
    } cases[] = {{1, 1, 0}, {2, 2, 1}, {3, 5, 2}, {4, 6, 3}, {7, 3, 3}};
    for (const auto& c : cases) {
        databasewxs* database =
            Load(Chunk(M3DMAGIC, Chunk(M3D_VERSION, Dword(c.version)) +
                                     Chunk(MDATA, Chunk(MESH_VERSION, Dword(c.version))) +
                                     Chunk(KFDATA, Chunk(KFHDR, Word(c.revision) + Text("") + Dword(99)))));
        EXPECT_EQ(GetDatabaseReleasewxs(database), c.release);
        EXPECT_EQ(GetMeshReleasewxs(database), c.release);
        EXPECT_EQ(GetKfReleasewxs(database), c.release);
        // The saved scene has the version numbers of release 2.
        EXPECT_EQ(Save(database), Scene("", "", 99));
        EXPECT_EQ(GetKfReleasewxs(database), WXS_RELEASE_2);
    }
    // A missing version number counts as release 3.
    EXPECT_EQ(GetKfReleasewxs(Load(Chunk(M3DMAGIC))), WXS_RELEASE_3);
}

TEST_F(WxsDatabase, SearchReportsErrorIfDatabaseIsMissingInvalidOrOfWrongType)
{
    // A file that starts with MATMAGIC has an unknown type, so its materials aren't loaded.
    databasewxs* foreign = Load(Chunk(MATMAGIC, Material("a")));
    EXPECT_EQ(GetDatabaseTypewxs(foreign), WXS_UNKNOWN_FILE);
    EXPECT_EQ(foreign->topchunk->children, nullptr);
    // The errors when searching for objects and nodes, and when searching for materials.
    const struct {
        databasewxs* database;
        Codes ofObjects, ofMaterials;
    } cases[] = {
        {nullptr, {ERR_INVALID_ARG}, {ERR_INVALID_ARG}},
        // A database without chunks.
        {Empty(), {ERR_INVALID_DATABASE}, {ERR_INVALID_DATABASE}},
        {foreign, {ERR_WRONG_DATABASE}, {ERR_WRONG_DATABASE}},
        // A material library contains no objects or nodes.
        {Create(WXS_MATERIAL_FILE), {ERR_WRONG_DATABASE}, {}},
        // A scene with a material that has no name. Only searching for materials fails.
        {Load(Scene(Material("a") + Chunk(MAT_ENTRY), "")), {}, {ERR_INVALID_ARG}},
    };
    // A second search reports the same errors.
    for (int round = 0; round < 2; ++round) {
        for (const auto& c : cases) {
            EXPECT_EQ(Find(c.database, "a"), nullptr);
            EXPECT_EQ(TakeErrors(), c.ofObjects);
            EXPECT_EQ(FindKfNodeByIndexwxs(c.database, 0, OBJECT_NODE_TAG), nullptr);
            EXPECT_EQ(TakeErrors(), c.ofObjects);
            EXPECT_EQ(GetMaterialChunkByIndexwxs(c.database, 0), nullptr);
            EXPECT_EQ(TakeErrors(), c.ofMaterials);
        }
    }
}

TEST_F(WxsDatabase, FailedLoadRecordsCauseFirstAndThenMoreGeneralErrors)
{
    // The file ends in the first header.
    Load("MM");
    EXPECT_EQ(TakeErrors(), (Codes{ERR_READING_FILE, ERR_CREATING_DATABASE}));
    // A chunk has the length 0.
    Load(Chunk(M3DMAGIC, Word(MDATA) + Dword(0)));
    EXPECT_EQ(TakeErrors(), (Codes{ERR_INVALID_CHUNK, ERR_READING_DATABASE, ERR_CREATING_DATABASE}));
}

TEST_F(WxsDatabase, FindNamedObjectByIndexCountsOnlyObjectsWithTag)
{
    // The objects are the omnilight "a", the mesh "b", the spotlight "c" and the mesh "d".
    databasewxs* database = Load(Scene(Object("a", kOmni) + Object("b", kMesh + kSpotlight) +
                                           Object("c", kSpot) + Object("d", kOtherMesh),
                                       ""));
    // For each tag, the names of the objects that contain a chunk with this tag, starting with the index 0.
    // "none" means that there is no object with this index.
    //
    // Exception: DL_SPOTLIGHT chunks count only inside a light. The mesh "b" contains such a chunk, but isn't
    // a spotlight.
    const std::pair<ulongwxs, Names> cases[] = {
        {N_TRI_OBJECT, {"b", "d", "none"}},
        {N_DIRECT_LIGHT, {"a", "c", "none"}},
        {DL_SPOTLIGHT, {"c", "none"}},
        {N_CAMERA, {"none"}},
        {0x7777, {"d", "none"}},
    };
    for (const auto& [tag, names] : cases) {
        for (size_t i = 0; i < names.size(); ++i) {
            EXPECT_EQ(NameOf(FindNamedObjectByIndexwxs(database, tag, i)), names[i]) << tag;
        }
    }
    // Delete the first mesh, "b".
    DeleteObjectByIndexwxs(database, N_TRI_OBJECT, 0);
    EXPECT_EQ(NameOf(FindNamedObjectByIndexwxs(database, N_TRI_OBJECT, 0)), "d");
    EXPECT_EQ(Find(database, "b"), nullptr);
    // Names are case-sensitive.
    EXPECT_EQ(Find(database, "D"), nullptr);
}

TEST_F(WxsDatabase, MaterialsAreFoundInScenesAndMaterialLibraries)
{
    const Bytes materials = Material("a") + Material("b");
    for (const Bytes& bytes : {Scene(materials, ""), Chunk(MLIBMAGIC, materials)}) {
        databasewxs* database = Load(bytes);
        chunkwxs* found = nullptr;
        FindMaterialByNamewxs(database, "b", &found);
        ASSERT_NE(found, nullptr);
        EXPECT_EQ(GetMaterialChunkByIndexwxs(database, 1), found);
        EXPECT_EQ(GetMaterialChunkByIndexwxs(database, 2), nullptr);
    }
}

TEST_F(WxsDatabase, DeleteObjectByNameDeletesOnlyFirstObjectWithName)
{
    databasewxs* database = Load(Scene(Object("a", kMesh) + Object("a", kOmni) + Object("a", kSpot), ""));
    DeleteObjectByNamewxs(database, "a");
    DeleteObjectByNamewxs(database, "a");
    EXPECT_EQ(Save(database), Scene(Object("a", kSpot), ""));
}

TEST_F(WxsDatabase, ObjectIsFoundByNewNameAfterObjectListIsMarkedAsStale)
{
    // A database caches the names of its objects. If a host changes a name directly, it has to mark the list
    // of objects as stale.
    databasewxs* database = Load(Scene(Object("a", kMesh) + Object("b", kMesh), ""));
    chunkwxs* object = Find(database, "a");
    char& name = *static_cast<textdatawxs*>(ReadChunkDatawxs(object))->text;

    // Rename the object, and set the flag directly.
    name = 'x';
    database->objectliststale = true;
    EXPECT_EQ(Find(database, "x"), object);

    // Deleting another object marks the list as stale too. A name that is changed afterwards must still be
    // found.
    DeleteObjectByNamewxs(database, "b");
    // Rename the object again, and set the flag with the function.
    name = 'y';
    MarkObjectListStalewxs(database);
    EXPECT_EQ(Find(database, "y"), object);
    EXPECT_EQ(Find(database, "x"), nullptr);
}

TEST_F(WxsDatabase, CopiedObjectReplacesObjectWithSameName)
{
    databasewxs* target = Create();
    databasewxs* first = Load(Scene(Object("a", kMesh) + Object("b", kOmni), ""));
    const Bytes bytes = Scene(Object("a", kOtherMesh), "");
    databasewxs* second = Load(bytes);
    // Copy the mesh "a" and the light "b".
    CopyObjectByNamewxs(target, first, "a");
    CopyObjectByIndexwxs(target, first, N_DIRECT_LIGHT, 0);
    // The mesh "a" of the second database replaces the copied one.
    CopyObjectByNamewxs(target, second, "a");
    // Copying a missing object has no effect. An object can be copied to its own database: the copy then
    // replaces the original.
    CopyObjectByNamewxs(target, second, "missing");
    CopyObjectByNamewxs(target, target, "a");
    EXPECT_EQ(Save(second), bytes);

    // A disconnected database doesn't need the files from which its objects were copied.
    DisconnectDatabasewxs(target);
    ReleaseAllFileswxs();
    EXPECT_EQ(Save(target), Scene(Object("b", kOmni) + Object("a", kOtherMesh), ""));
}

TEST_F(WxsDatabase, NodesAreFoundAndListedByNameAndInstanceName)
{
    // The node "box" with the instance name "b1" is listed as "box.b1". Nodes without an instance name are
    // listed by their own name. The first node isn't listed, because it has no header with a name.
    databasewxs* database =
        Load(Scene("", Chunk(OBJECT_NODE_TAG) + Node(OBJECT_NODE_TAG, 0, "box", -1, Instance("b1")) +
                           Node(LIGHT_NODE_TAG, 1, "box") + Node(OBJECT_NODE_TAG, 2, "lid")));
    chunkwxs* instance = FindKfNodeByNamewxs(database, "box.b1", OBJECT_NODE_TAG);
    ASSERT_NE(instance, nullptr);
    EXPECT_EQ(FindKfNodeByIndexwxs(database, 0, OBJECT_NODE_TAG), instance);
    EXPECT_EQ(FindKfNodeByNamewxs(database, "box", OBJECT_NODE_TAG), nullptr);
    // Unlike `FindKfNodeByNamewxs`, `FindNodeByNamewxs` ignores the instance name.
    chunkwxs* byHeader = nullptr;
    FindNodeByNamewxs(database, "box", OBJECT_NODE_TAG, &byHeader);
    EXPECT_EQ(byHeader, instance);

    EXPECT_EQ(CountNodesOfTagwxs(database, OBJECT_NODE_TAG), 2u);
    namelistwxs* names = nullptr;
    GetNodeNameListwxs(database, OBJECT_NODE_TAG, &names);
    EXPECT_EQ(Names(names->list, names->list + names->count), (Names{"box.b1", "lid"}));
    ReleaseNameListwxs(&names);
}

TEST_F(WxsDatabase, CopyingOrDeletingCameraOrSpotlightNodeIncludesItsTargetNode)
{
    // The target of a camera or a spotlight has a node of its own, with the same name.
    const std::pair<ulongwxs, ulongwxs> cases[] = {{CAMERA_NODE_TAG, TARGET_NODE_TAG},
                                                   {SPOTLIGHT_NODE_TAG, L_TARGET_NODE_TAG}};
    for (const auto& [tag, targetTag] : cases) {
        const Bytes alone = Scene("", Node(tag, 0, "a"));
        const Bytes pair = Scene("", Node(tag, 0, "a") + Node(targetTag, 1, "a"));
        databasewxs* database = Load(alone);
        CopyKfNodeByIndexwxs(database, Load(pair), 0, tag);
        EXPECT_EQ(Save(database), pair);
        // Copying a node that has no target deletes the existing target.
        CopyKfNodeByNamewxs(database, Load(alone), "a", tag);
        EXPECT_EQ(Save(database), alone);

        database = Load(pair);
        DeleteKfNodeByNamewxs(database, "a", tag);
        EXPECT_EQ(Save(database), Scene("", ""));
    }
}

/// Returns the length, the current frame, whether there is a segment, and the start and end of the segment.
Codes SettingsOf(databasewxs* database)
{
    kfsetswxs* settings = nullptr;
    GetKfSettingswxs(database, &settings);
    const auto [anim, seg] = *settings;
    ReleaseKfSettingswxs(&settings);
    return {anim.length, anim.curframe, seg.use, seg.begin, seg.end};
}

TEST_F(WxsDatabase, GetKfSettingsReturnsDefaultsAndCopyKfSettingsReplacesThem)
{
    databasewxs* database = Load(Chunk(M3DMAGIC));
    // Length, current frame, whether there is a segment, and start and end of the segment.
    EXPECT_EQ(SettingsOf(database), (Codes{30, 0, 0, 0, 30}));
    // `GetKfSettingswxs` has added the missing KFDATA chunk.
    ASSERT_NE(database->topchunk->children, nullptr);
    EXPECT_EQ(database->topchunk->children->tag, KFDATA);

    const Bytes bytes = Scene("", Chunk(KFSEG, Dword(2) + Dword(8)) + Chunk(KFCURTIME, Dword(4)), 50);
    CopyKfSettingswxs(database, Load(bytes));
    EXPECT_EQ(SettingsOf(database), (Codes{50, 4, 1, 2, 8}));
    EXPECT_EQ(Save(database), bytes);
}

TEST_F(WxsDatabase, PutKfSettingsReplacesSettingsThatWereReadFromFile)
{
    databasewxs* database =
        Load(Scene("", Chunk(KFSEG, Dword(2) + Dword(8)) + Chunk(KFCURTIME, Dword(4)), 50));
    kfsetswxs settings = {{70, 9}, {1, 3, 6}};
    PutKfSettingswxs(database, &settings);
    // Saving doesn't change the settings, so the second round has the same result.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(SettingsOf(database), (Codes{70, 9, 1, 3, 6}));
        EXPECT_EQ(Save(database),
                  Scene("", Chunk(KFSEG, Dword(3) + Dword(6)) + Chunk(KFCURTIME, Dword(9)), 70));
    }
    // Without a segment, its chunk is removed.
    settings.seg.use = 0;
    PutKfSettingswxs(database, &settings);
    EXPECT_EQ(Save(database), Scene("", Chunk(KFCURTIME, Dword(9)), 70));
}

TEST_F(WxsDatabase, ObjectsAndNodesInNestedSceneOfProjectAreFound)
{
    // In some projects, the objects and nodes are in a scene that is nested in the project.
    const Bytes inner = Scene(Object("a", Chunk(N_TRI_OBJECT)), Node(OBJECT_NODE_TAG, 0, "a"));
    databasewxs* database = Load(Chunk(CMAGIC, inner));
    EXPECT_EQ(GetMeshCountwxs(database), 1u);
    EXPECT_EQ(GetObjectNodeCountwxs(database), 1u);
    // New objects are added to the nested scene too. It is still the only child of the project.
    meshwxs* mesh = nullptr;
    InitMeshwxs(&mesh, 3, 1, 0);
    mesh->name[0] = 'b';
    PutMeshwxs(database, mesh);
    ReleaseMeshwxs(&mesh);
    EXPECT_EQ(GetMeshCountwxs(database), 2u);
    chunkwxs* top = database->topchunk;
    EXPECT_EQ(top->children->tag, M3DMAGIC);
    EXPECT_EQ(top->children->next, nullptr);
}

}  // namespace
}  // namespace database_fixture
