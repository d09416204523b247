#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"

#include <gmock/gmock.h>

#include "tests/zemioplugins/wxs/object_fixture.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/scene_settings.h"

namespace {

using namespace object_fixture;
using testing::ElementsAre;

class WxsMesh : public ObjectTest {
protected:
    ~WxsMesh() override { ReleaseMeshwxs(&mMesh); }
    meshwxs* mMesh = nullptr;
};

std::string Placement()
{
    return Chunk(MESH_MATRIX, std::string(48, '\0')) + Chunk(MESH_COLOR, Text(""));
}

std::string Faces(int count, const std::string& children = "")
{
    return Chunk(FACE_ARRAY, Words(count) + std::string(8 * count, '\0') + children);
}

std::string Mesh(const std::string& name, const std::string& geometry = Placement())
{
    return Object(name, Chunk(N_TRI_OBJECT, geometry));
}

std::string FullMesh()
{
    const std::string matrix = Floats(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12);
    const std::string faces =
        Words(2, 0, 1, 0, 7, 1, 1, 0, 3) + Chunk(MSH_MAT_GROUP, Text("sixteen letters.") + Words(1, 1)) +
        Chunk(MSH_MAT_GROUP, Text("unused") + Words(0)) + Chunk(SMOOTH_GROUP, Bytes(5, 0x80000000u)) +
        Chunk(MSH_BOXMAP, Text("a") + Text("b") + Text("") + Text("d") + Text("e") + Text("f"));
    const std::string geometry =
        Chunk(POINT_ARRAY, Words(2) + Floats(1, 2, 3, 4, 5, 6)) +
        Chunk(TEX_VERTS, Words(1) + Floats(0.5, 0.25)) +
        Chunk(MESH_TEXTURE_INFO, Words(2) + Floats(21, 22, 23, 24, 25, 26) + matrix + Floats(27, 28, 29)) +
        Chunk(POINT_FLAG_ARRAY, Words(2, 8, 0xFFFF)) + Chunk(MESH_MATRIX, matrix) +
        Chunk(MESH_COLOR, "\x09") + Chunk(FACE_ARRAY, faces) + Chunk(PROC_NAME, Text("ripple")) +
        Chunk(PROC_DATA, "xyz");
    return Object("ten.letter", Chunk(N_TRI_OBJECT, geometry) + Chunk(OBJ_PROCEDURAL));
}

TEST_F(WxsMesh, GetAndPutMeshKeepArraysAndSettings)
{
    // `FullMesh` returns a mesh with all kinds of arrays, a texture mapping and a procedure.
    databasewxs* source = Load(Scene(FullMesh()));
    // The first round reads the mesh from the file, and the others from the memory of the database, which
    // must keep its own copy of the arrays.
    for (int round = 0; round < 3; ++round) {
        GetMeshByNamewxs(source, "ten.letter", &mMesh);
        ASSERT_NE(mMesh, nullptr);
        const meshwxs& m = *mMesh;
        ASSERT_THAT((Codes{m.nvertices, m.ntextverts, m.nvflags, m.nfaces, m.nmats, m.procsize}),
                    ElementsAre(2, 1, 2, 2, 2, 3));
        EXPECT_EQ(m.vertexarray[1].y, 5);
        EXPECT_EQ(m.textarray[0].v, 0.25);
        EXPECT_EQ(m.facearray[0].flag, 7);
        EXPECT_EQ(m.matarray[0].faceindex[0], 1);
        EXPECT_EQ(m.map.scale, 26);
        EXPECT_STREQ(m.boxmap[5], "f");

        // Writing the mesh to another scene gives the same file.
        databasewxs* target = Create();
        PutMeshwxs(target, mMesh);
        EXPECT_EQ(Save(target), Scene(FullMesh()));
        // Loads the rest of the file into memory.
        DisconnectDatabasewxs(source);
    }
}

TEST_F(WxsMesh, GetAndPutMeshReportLackOfMemory)
{
    // Copies a mesh to a new scene until there is enough memory, with one more available block each time.
    // Each failed copy must report the lack of memory.
    ExpectLackOfMemoryIsReported(Scene(FullMesh()), GetMeshByIndexwxs, PutMeshwxs, ReleaseMeshwxs);
}

TEST_F(WxsMesh, EachMeshFlagIsStoredAsAChunk)
{
    const std::pair<ulongwxs, ubytewxs meshwxs::*> cases[] = {
        {OBJ_HIDDEN, &meshwxs::ishidden}, {OBJ_VIS_LOFTER, &meshwxs::isvislofter},
        {OBJ_MATTE, &meshwxs::ismatte},   {OBJ_DOESNT_CAST, &meshwxs::isnocast},
        {OBJ_FAST, &meshwxs::isfast},     {OBJ_DONT_RCVSHADOW, &meshwxs::isnorcvshad},
        {OBJ_FROZEN, &meshwxs::isfrozen},
    };
    for (const auto& [tag, flag] : cases) {
        const std::string file = Scene(Object("m", Chunk(N_TRI_OBJECT, Placement()) + Chunk(tag)));
        databasewxs* database = Load(file);
        GetMeshByIndexwxs(database, 0, &mMesh);
        EXPECT_EQ(mMesh->*flag, 1) << "the chunk has the tag " << tag;
        PutMeshwxs(database, mMesh);
        EXPECT_EQ(Save(database), file) << "the chunk has the tag " << tag;
    }
}

TEST_F(WxsMesh, PutMeshReplacesMeshWithSameNameAndKeepsExtendedData)
{
    databasewxs* database = Load(Scene(Mesh("a", Faces(1) + ExtendedData()) + Mesh("b")));
    InitMeshwxs(&mMesh, 0, 0, 0);
    std::strcpy(mMesh->name, "a");
    mMesh->useboxmap = 1;  // Ignored, because there are no faces.
    mMesh->useproc = 1;    // Ignored, because there is no data.
    PutMeshwxs(database, mMesh);
    // The new mesh "a" is still before "b". It has the extended data of the old mesh, but not its face.
    EXPECT_EQ(Save(database), Scene(Mesh("a", Placement() + ExtendedData()) + Mesh("b")));
}

TEST_F(WxsMesh, MeshGettersIgnoreOtherObjects)
{
    // A camera "c" between the meshes "a" and "b".
    databasewxs* database =
        Load(Scene(Mesh("a") + Object("c", Chunk(N_CAMERA, std::string(32, '\0'))) + Mesh("b")));
    EXPECT_EQ(GetMeshCountwxs(database), 2u);
    EXPECT_EQ(NamesOf(database, GetMeshNameListwxs), (Names{"a", "b"}));
    // No mesh has this index or name, which isn't an error. Names are case-sensitive.
    GetMeshByIndexwxs(database, 2, &mMesh);
    GetMeshByNamewxs(database, "c", &mMesh);
    GetMeshByNamewxs(database, "A", &mMesh);
    EXPECT_EQ(mMesh, nullptr);
    GetMeshByIndexwxs(database, 1, &mMesh);
    EXPECT_STREQ(mMesh->name, "b");

    // Reading the chunk of a camera as a mesh is an error.
    chunkwxs* camera = nullptr;
    FindNamedObjectwxs(database, "c", &camera);
    GetMeshFromChunkwxs(camera, &mMesh);
    EXPECT_EQ(TakeErrors(), Codes{ERR_WRONG_OBJECT});
}

TEST_F(WxsMesh, GetAndPutMeshRejectMissingEmptyAndMaterialDatabases)
{
    InitMeshwxs(&mMesh, 3, 1, 0);
    const std::pair<databasewxs*, Codes> cases[] = {
        {nullptr, {ERR_INVALID_ARG}},
        {Empty(), {ERR_INVALID_DATABASE}},
        {Create(WXS_MATERIAL_FILE), {ERR_WRONG_DATABASE}},
        {Create(WXS_PROJECT_FILE), {}},  // Project files can contain meshes.
    };
    for (const auto& [database, errors] : cases) {
        PutMeshwxs(database, mMesh);
        EXPECT_EQ(TakeErrors(), errors);
        GetMeshByIndexwxs(database, 0, &mMesh);
        EXPECT_EQ(TakeErrors(), errors);
        GetMeshByNamewxs(database, "", &mMesh);
        EXPECT_EQ(TakeErrors(), errors);
    }
}

TEST_F(WxsMesh, SmoothingGroupsArePaddedOrTruncatedToFaceCount)
{
    // A mesh has one value with smoothing groups for each face. Each case: the number of faces and the values
    // in the file, and the expected values of the mesh.
    const std::pair<std::string, Codes> cases[] = {
        {Faces(3, Chunk(SMOOTH_GROUP, Bytes(9))), {9, 0, 0}},
        {Faces(2, Chunk(SMOOTH_GROUP)), {0, 0}},
        {Faces(1, Chunk(SMOOTH_GROUP, Bytes(4, 5))), {4}},
        {Faces(3), {}},  // Without a SMOOTH_GROUP, the array is null.
        // The second FACE_ARRAY replaces the first one and its smoothing groups.
        {Faces(1, Chunk(SMOOTH_GROUP, Bytes(9))) + Faces(30), {}},
    };
    for (const auto& [geometry, words] : cases) {
        GetMeshByIndexwxs(Load(Scene(Mesh("m", geometry))), 0, &mMesh);
        const ulongwxs* array = mMesh->smootharray;
        EXPECT_EQ(Codes(array, array + (array != nullptr ? mMesh->nfaces : 0)), words);
    }
}

TEST_F(WxsMesh, GetMeshStopsAtArrayThatIsLongerThanItsChunk)
{
    const std::string points = Chunk(POINT_ARRAY, Words(1) + Floats(1, 2, 3));
    // TEX_VERTS claims 999 texture vertices, but contains none. The faces after it aren't read either.
    GetMeshByIndexwxs(Load(Scene(Mesh("m", points + Chunk(TEX_VERTS, Words(999)) + Faces(1)))), 0, &mMesh);
    EXPECT_THAT(TakeErrors(), testing::Contains(ERR_READING_FILE));
    EXPECT_THAT((Codes{mMesh->nvertices, mMesh->ntextverts, mMesh->nfaces}), ElementsAre(1, 0, 0));
}

TEST_F(WxsMesh, InitMeshAllocatesArraysAndInitMeshFieldsResizesThem)
{
    // A mesh with 4 vertices and 2 faces. The flags select additional arrays.
    InitMeshwxs(&mMesh, 4, 2, WXS_MESH_TEXTURE_VERTICES | WXS_MESH_VERTEX_FLAGS | WXS_MESH_SMOOTHING);
    EXPECT_THAT((Codes{mMesh->ntextverts, mMesh->nvflags, mMesh->smootharray[1]}), ElementsAre(4, 4, 0));
    EXPECT_THAT(mMesh->map.matrix, ElementsAre(1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0));
    // New faces refer to the vertices 0, 1 and 2.
    const facewxs face = mMesh->facearray[1];
    EXPECT_THAT((Codes{face.va, face.vb, face.vc, face.flag}), ElementsAre(0, 1, 2, 0));

    // Resizing an array keeps its content. An array with the count 0 is freed.
    mMesh->facearray[1].vc = 3;
    mMesh->nfaces = 1000;
    mMesh->ntextverts = 0;
    InitMeshFieldswxs(mMesh, WXS_MESH_FACES | WXS_MESH_TEXTURE_VERTICES);
    EXPECT_EQ(mMesh->facearray[1].vc, 3);
    EXPECT_EQ(mMesh->textarray, nullptr);

    // Releasing an array doesn't reset its count.
    ReleaseMeshFieldswxs(mMesh, WXS_MESH_FACES);
    EXPECT_EQ(mMesh->facearray, nullptr);
    EXPECT_EQ(mMesh->nfaces, 1000);
}

TEST_F(WxsMesh, ResizingKeepsOldMaterialGroupsAndAddsEmptyGroups)
{
    // A material group contains the name of a material and the indices of its faces. `nmats` is the number of
    // groups, and `InitMeshFieldswxs` resizes their array to this number.
    InitMeshwxs(&mMesh, 3, 1, 0);
    ushortwxs before = 0;  // The previous number of groups.
    for (ushortwxs count : {1, 3, 40, 2, 41, 0, 2}) {
        mMesh->nmats = count;
        InitMeshFieldswxs(mMesh, WXS_MESH_MATERIALS);
        for (ushortwxs i = 0; i < count; ++i) {
            objmatwxs& group = mMesh->matarray[i];
            ASSERT_EQ(group.faceindex != nullptr, i < before) << count;
            ASSERT_STREQ(group.name, i < before ? "kept" : "");
            // Fills the group, so that the next round can check whether it is kept.
            InitMatGroupFaceswxs(mMesh, i, 1);
            std::strcpy(group.name, "kept");
        }
        before = count;
    }
    // There is no group with the index 2, and a group can't get 0 faces.
    InitMatGroupFaceswxs(mMesh, 2, 1);
    InitMatGroupFaceswxs(mMesh, 0, 0);
    EXPECT_EQ(TakeErrors(), (Codes{ERR_INVALID_DATA, ERR_INVALID_ARG}));
}

TEST_F(WxsMesh, MaterialGroupsCanBeResizedIfHeapReportsNoBlockSizes)
{
    // Simulates a heap that doesn't know the size of its blocks: the library gets this size from the handler.
    SetMsizeHandler([](void*) { return size_t{0}; });
    GetMeshByIndexwxs(Load(Scene(FullMesh())), 0, &mMesh);
    // The mesh has two material groups, and the second is called "unused". Adds 298 empty groups.
    mMesh->nmats = 300;
    InitMeshFieldswxs(mMesh, WXS_MESH_MATERIALS);
    SetMsizeHandler(KZemDefaultMemoryAllocator().mMsizeHandler);
    EXPECT_STREQ(mMesh->matarray[1].name, "unused");
    for (int i = 2; i < mMesh->nmats; ++i) ASSERT_EQ(mMesh->matarray[i].faceindex, nullptr) << i;

    // Increasing `nmats` alone doesn't add groups, so there is no group with the index 300.
    mMesh->nmats = 60000;
    InitMatGroupFaceswxs(mMesh, 300, 1);
    EXPECT_EQ(TakeErrors(), Codes{ERR_INVALID_DATA});
}

TEST_F(WxsMesh, ResizingKeepsMaterialGroupsAllocatedByTheCaller)
{
    // The caller allocates an array with one material group, and then increases the number of groups to 50.
    InitMeshwxs(&mMesh, 3, 1, 0);
    mMesh->matarray = static_cast<objmatwxs*>(ZemSdkCalloc(1, sizeof(objmatwxs)));
    std::strcpy(mMesh->matarray[0].name, "own");
    mMesh->nmats = 50;
    InitMeshFieldswxs(mMesh, WXS_MESH_MATERIALS);
    EXPECT_STREQ(mMesh->matarray[0].name, "own");
    for (int i = 1; i < mMesh->nmats; ++i) ASSERT_EQ(mMesh->matarray[i].faceindex, nullptr) << i;
}

TEST_F(WxsMesh, InitMeshFieldsLimitsVertexFlagsToVertexCount)
{
    const std::string point = Chunk(POINT_ARRAY, Words(1) + Floats(1, 2, 3));
    // The file has the flags 7, 8 and 9, but only one vertex. So only the first flag is written again.
    GetMeshByIndexwxs(Load(Scene(Mesh("a", point + Chunk(POINT_FLAG_ARRAY, Words(3, 7, 8, 9))))), 0, &mMesh);
    InitMeshFieldswxs(mMesh, WXS_MESH_VERTEX_FLAGS);
    databasewxs* target = Create();
    PutMeshwxs(target, mMesh);
    EXPECT_EQ(Save(target), Scene(Mesh("a", point + Chunk(POINT_FLAG_ARRAY, Words(1, 7)) + Placement())));
}

TEST_F(WxsMesh, PutMeshAcceptsGroupWithoutFacesAndUnterminatedName)
{
    InitMeshwxs(&mMesh, 0, 1, 0);
    mMesh->facearray[0] = {};
    mMesh->nmats = 1;
    InitMeshFieldswxs(mMesh, WXS_MESH_MATERIALS);
    mMesh->matarray[0].nfaces = 5;  // Written as 0, because `faceindex` is null.
    // Fills all 11 characters of the name. The last one is replaced by the terminator when the mesh is
    // written.
    std::memset(mMesh->name, 'n', sizeof mMesh->name);
    databasewxs* database = Create();
    PutMeshwxs(database, mMesh);
    EXPECT_EQ(CountMatGroupswxs(database->topchunk), 1);
    EXPECT_EQ(Save(database),
              Scene(Mesh("nnnnnnnnnn", Placement() + Faces(1, Chunk(MSH_MAT_GROUP, Text("") + Words(0))))));
}

TEST_F(WxsMesh, CentreMeshMatrixSetsPositionToCenterOfBoundingBox)
{
    // A mesh without vertices has no bounding box.
    InitMeshwxs(&mMesh, 0, 0, 0);
    CentreMeshMatrixwxs(mMesh);
    EXPECT_EQ(TakeErrors(), Codes{ERR_INVALID_DATA});
    InitMeshwxs(&mMesh, 3, 0, 0);
    mMesh->vertexarray[0] = {1, -8, 5};
    mMesh->vertexarray[1] = {2, -2, 5};
    mMesh->vertexarray[2] = {9, -3, 5};
    CentreMeshMatrixwxs(mMesh);
    // The last three values are the position.
    EXPECT_THAT(mMesh->locmatrix, ElementsAre(1, 0, 0, 0, 1, 0, 0, 0, 1, 5, -5, 5));
}

TEST_F(WxsMesh, CopyMeshSettingsReplacesSettingsButNotMeshes)
{
    const std::string settings = Chunk(MASTER_SCALE, Floats(2)) + Chunk(RAY_BIAS, Floats(3));
    // The old master scale, 7, is replaced by 2.
    databasewxs* target = Load(Scene(Chunk(MASTER_SCALE, Floats(7)) + Mesh("kept")));
    // HI_SHADOW_BIAS and meshes aren't copied.
    CopyMeshSettingswxs(target, Load(Scene(settings + Chunk(HI_SHADOW_BIAS, Floats(4)) + Mesh("left"))));
    CopyMeshSettingswxs(target, target);  // No effect.
    EXPECT_EQ(Save(target), Scene(settings + Mesh("kept")));
}

}  // namespace
