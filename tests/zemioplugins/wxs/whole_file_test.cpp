// Tests with a scene that contains many kinds of chunks. They compare its file with the results of
// walk_chunks.py, which doesn't use the library. They also load damaged files, and save to a full disk.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

#include "tests/system/disk_limit.h"
#include "tests/system/program.h"
#include "tests/system/special_files.h"
#include "tests/zemioplugins/wxs/chunk_fixture.h"
#include "tests/zemioplugins/wxs/short_heap.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/camera.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/extended_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/hierarchy.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/keyframer.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/light.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/scene_settings.h"

namespace chunk_test {
namespace {

/// The lines of whole_scene.txt to use: only the chunks that the put functions write for this scene, or
/// all.
enum class Lines { kWrittenByPutFunctions, kAll };

std::string Listing(Lines lines)
{
    std::ifstream file(WXS_TESTS "whole_scene.txt");
    std::string listing;
    for (std::string line; std::getline(file, line);) {
        if (line[0] == '#' || (line[0] == '+' && lines == Lines::kWrittenByPutFunctions)) continue;
        listing += line.substr(line[0] == '+') + '\n';
    }
    return listing;
}

/// Runs walk_chunks.py. The task "list" converts a file to a listing, and "write" converts a listing to a
/// file.
std::string RunWalkChunks(const std::string& task, const std::string& input)
{
    const TemporaryFolder folder;
    const ProgramResult result = RunPython(WXS_TESTS "walk_chunks.py", {task, folder.Write("in", input)});
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    return result.output;
}

/// Owns a structure of the toolkit, and releases it in the destructor.
template <class T, void (*release)(T**)>
class Held {
public:
    Held() = default;
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;
    ~Held()
    {
        if (mValue != nullptr) release(&mValue);
    }
    T** Holder() { return &mValue; }
    operator T*() const { return mValue; }
    T* operator->() const { return mValue; }

private:
    T* mValue = nullptr;
};

using Database = Held<databasewxs, ReleaseDatabasewxs>;
using Material = Held<materialwxs, ReleaseMaterialwxs>;

void Create(Database& database)
{
    InitDatabasewxs(database.Holder());
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);
}

void Connect(Database& database, const std::string& path)
{
    InitDatabasewxs(database.Holder());
    ConnectDatabasewxs(OpenFilewxs(path.c_str(), "rb"), database);
}

void SaveAs(databasewxs* database, const std::string& path)
{
    filewxs* file = OpenFilewxs(path.c_str(), "wb");
    SaveDatabasewxs(file, database);
    CloseFilewxs(file);
}

void PutSettings(databasewxs* database)
{
    const meshsetwxs mesh = {2.5f, 1.25f, 0.75f, 1024, 3.5f, {0.25f, 0.5f, 0.75f}, {1, 2, 3}};
    PutMeshSettingswxs(database, &mesh);
    char sky[] = "sky.tif";
    const backgroundwxs background = {
        sky, {1, 0.5f, 0}, {0.25f, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, WXS_GRADIENT_BACKGROUND};
    PutBackgroundwxs(database, &background);
    const atmospherewxs atmosphere = {{1, 2, 3, 4, {0.5f, 0.25f, 1}, 1},
                                      {5, 6, 7, {1, 0.25f, 0.5f}, 1, 1},
                                      {8, 9, 10, 11, 1},
                                      WXS_LAYER_FOG};
    PutAtmospherewxs(database, &atmosphere);
    const viewportwxs viewport = {WXS_USER_VIEW, {2, 3, 640, 480}, {}, {{4, 5, 6}, 2, 25, 35}, ""};
    PutViewportwxs(database, &viewport);
    const kfsetswxs keyframer = {{90, 12}, {1, 10, 80}};
    PutKfSettingswxs(database, &keyframer);
}

void PutMaterial(databasewxs* database)
{
    Material held;
    InitMaterialwxs(held.Holder());
    materialwxs m = *held;
    std::strcpy(m.name, "sixteen letters.");
    m.ambient = {1, 0, 0};
    m.diffuse = {0, 0.5f, 1};
    m.specular = {0.25f, 1, 0};
    m.shininess = 0.53f;
    m.shinstrength = 0.12f;
    m.transparency = 0.13f;
    m.blur = 0.14f;
    m.selfillumpct = 0.15f;
    m.transfalloff = -0.25f;
    m.wiresize = 1.5f;
    m.shading = WXS_SHADING_METAL;
    m.twosided = m.additive = m.firstframe = m.useauto = 1;
    m.automapsize = 128;
    m.nthframe = 2;

    ubytewxs parameters[] = {7, 8, 9};
    m.texture = {"woodwork.tif",
                 0.75f,
                 WXS_DECAL,
                 0,
                 0,
                 0.125f,
                 1,
                 0,
                 2,
                 3,
                 0.25f,
                 0.5f,
                 30,
                 WXS_SOURCE_LUMINANCE_TINT,
                 {0, 0, 0},
                 {1, 1, 1},
                 {},
                 {},
                 {},
                 3,
                 parameters};
    std::strcpy(m.bump.name, "bump.tif");
    m.bump.percent = 0.5f;
    m.bump.source = WXS_SOURCE_RGB_TINT;
    PutMaterialwxs(database, &m);
}

void PutMesh(databasewxs* database)
{
    pointwxs points[] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    ushortwxs pointFlags[] = {4, 5, 6}, groupFaces[] = {1, 0};
    textvertwxs places[] = {{0, 0.25f}, {0.5f, 0.75f}, {1, 2}};
    facewxs faces[] = {{0, 1, 2, 7}, {2, 1, 0, 3}};
    ulongwxs smoothing[] = {1, 0x80000000};
    objmatwxs group = {"sixteen letters.", 2, groupFaces};
    ubytewxs parameters[] = {1, 2, 3};
    // clang-format off
    const meshwxs mesh = {
        "tenletters", 1, 0, 1, 0, 0, 0, 0,
        3, points, 3, pointFlags, 3, places,
        1, {2, 1, 2, 3, 4, 5, 6, {7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18}, 19, 20, 21},
        {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
        2, faces, smoothing, 1, {"a", "b", "c", "d", "e", "f"}, 200, 1, &group,
        1, 3, "waves", parameters, {}};
    // clang-format on
    PutMeshwxs(database, &mesh);

    chunkwxs *entry = Make(XDATA_ENTRY), *name = nullptr, *object = nullptr;
    static_cast<textdatawxs*>(InitChunkAndDatawxs(&name, XDATA_APPNAME))->text = StrDupwxs("modeller");
    AddChildwxs(entry, name);
    FindNamedObjectwxs(database, mesh.name, &object);
    PutXDataEntrywxs(object, "modeller", entry);
}

void PutCameraAndLights(databasewxs* database)
{
    const camerawxs camera = {"eye", {1, 2, 3}, {4, 5, 6}, 7, 48, 1, 8, 9};
    PutCamerawxs(database, &camera);

    char meshName[] = "tenletters", gobo[] = "gobo.tif";
    char* excluded = meshName;
    namelistwxs exclusions = {1, 1, &excluded};
    const lightwxs bulb = {"bulb", {1, 2, 3}, {1, 0.5f, 0.25f}, 2, 1, 1, 10, 100, &exclusions, nullptr};
    PutOmnilightwxs(database, &bulb);
    spotlightwxs spot = {{7, 8, 9}, 30, 40, 5, 1.5f, 1, 1, 1, 2, 4, 256, 0.5f, 1, 1, 1, 1, gobo};
    const lightwxs beam = {"beam", {4, 5, 6}, {0.25f, 0.5f, 1}, 1, 0, 0, 10, 100, nullptr, &spot};
    PutSpotlightwxs(database, &beam);
}

void PutMotions(databasewxs* database)
{
    keyheaderwxs keys[] = {
        {}, {30, WXS_KEY_TENSION | WXS_KEY_BIAS | WXS_KEY_EASE_FROM, 0.5f, 9, 0.25f, 9, 0.125f}};
    keyheaderwxs eased = {7, WXS_KEY_CONTINUITY | WXS_KEY_EASE_TO, 9, 0.75f, 9, 1, 9};
    pointwxs points[] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}}, origin = {}, scale = {2, 3, 4};
    fcolorwxs white = {1, 1, 1}, blue = {0.25f, 0.5f, 1};
    float fov = 60, cameraRoll = 15, hotspot = 30, falloff = 40, spotRoll = 5;
    kfrotkeywxs turn = {1.5f, 0, 1, 0};
    kfmorphkeywxs morphs[] = {"tenletters", " "};

    // Each track has a line: the number of keys, the flags, the keys and their values. The track that hides
    // the mesh has no values: 24 is the smoothing angle for morphing.
    // clang-format off
    const kfcamerawxs camera = {"eye", "", PRIMARY_NODE, 0,
        1, 0, keys, points,
        1, 2, keys, &fov,
        1, 0, &eased, &cameraRoll,
        "$$$DUMMY.handle", 2, 1, keys, points, NODE_OFF, NODE_FROZEN};
    const kfmeshwxs mesh = {"tenletters", "eye", 0, NODE_HAS_PATH, {7, 8, 9}, "", {}, {},
        1, 0, keys, &origin,
        1, 0, keys, &turn,
        1, 0, keys, &scale,
        2, 0, keys, morphs,
        1, 0, &eased, 24};
    const kfspotwxs spot = {"beam", "eye", 0, 0,
        1, 0, keys, points + 1,
        1, 0, keys, &blue,
        1, 0, keys, &hotspot,
        1, 0, keys, &falloff,
        1, 0, keys, &spotRoll,
        "tenletters", 1, 0, keys, points + 2, 0, 0};
    const kfomniwxs omni = {"bulb", "tenletters.second one", 0, 0,
        1, 0, keys, points,
        1, 0, keys, &white};
    // clang-format on
    const kfambientwxs ambient = {0, 0, 1, 0, keys, &white};

    kfmeshwxs dummy = {}, instance = {};
    std::strcpy(dummy.name, "$$$DUMMY");
    std::strcpy(dummy.instance, "handle");
    dummy.bmin = {-1, -2, -3};
    dummy.bmax = {1, 2, 3};
    std::strcpy(instance.name, "tenletters");
    std::strcpy(instance.instance, "second one");
    std::strcpy(instance.parent, "beam");

    PutOmnilightMotionwxs(database, &omni);
    PutAmbientMotionwxs(database, &ambient);
    PutCameraMotionwxs(database, &camera);
    PutObjectMotionwxs(database, &dummy);
    PutObjectMotionwxs(database, &mesh);
    PutObjectMotionwxs(database, &instance);
    PutSpotlightMotionwxs(database, &spot);
}

void PutWholeScene(Database& database)
{
    Create(database);
    for (const auto put : {PutMotions, PutMesh, PutCameraAndLights, PutSettings, PutMaterial}) put(database);
}

/// Copies the content of a database to another one with get and put functions. Also calls functions that
/// print and dump structures. Continues after errors.
class Transfer {
public:
    Transfer(databasewxs* from, databasewxs* to) : mFrom(from), mTo(to)
    {
        One<meshsetwxs, ReleaseMeshSettingswxs>(GetMeshSettingswxs, PutMeshSettingswxs);
        One<backgroundwxs, ReleaseBackgroundwxs>(GetBackgroundwxs, PutBackgroundwxs);
        One<atmospherewxs, ReleaseAtmospherewxs>(GetAtmospherewxs, PutAtmospherewxs);
        One<viewportwxs, ReleaseViewportwxs>(GetViewportwxs, PutViewportwxs);
        One<kfsetswxs, ReleaseKfSettingswxs>(GetKfSettingswxs, PutKfSettingswxs);
        One<kfambientwxs, ReleaseAmbientMotionwxs>(GetAmbientMotionwxs, PutAmbientMotionwxs);

        Each<materialwxs, ReleaseMaterialwxs>(GetMaterialNameListwxs, GetMaterialByIndexwxs,
                                              GetMaterialByNamewxs, PutMaterialwxs);
        Each<meshwxs, ReleaseMeshwxs>(GetMeshNameListwxs, GetMeshByIndexwxs, GetMeshByNamewxs, PutMeshwxs);
        Each<camerawxs, ReleaseCamerawxs>(GetCameraNameListwxs, GetCameraByIndexwxs, GetCameraByNamewxs,
                                          PutCamerawxs);
        Each<lightwxs, ReleaseLightwxs>(GetOmnilightNameListwxs, GetOmnilightByIndexwxs,
                                        GetOmnilightByNamewxs, PutOmnilightwxs);
        Each<lightwxs, ReleaseLightwxs>(GetSpotlightNameListwxs, GetSpotlightByIndexwxs,
                                        GetSpotlightByNamewxs, PutSpotlightwxs);

        Each<kfcamerawxs, ReleaseCameraMotionwxs>(NodeNames<CAMERA_NODE_TAG>, GetCameraMotionByIndexwxs,
                                                  GetCameraMotionByNamewxs, PutCameraMotionwxs);
        Each<kfmeshwxs, ReleaseObjectMotionwxs>(NodeNames<OBJECT_NODE_TAG>, GetObjectMotionByIndexwxs,
                                                GetObjectMotionByNamewxs, PutObjectMotionwxs);
        Each<kfspotwxs, ReleaseSpotlightMotionwxs>(NodeNames<SPOTLIGHT_NODE_TAG>,
                                                   GetSpotlightMotionByIndexwxs, GetSpotlightMotionByNamewxs,
                                                   PutSpotlightMotionwxs);
        Each<kfomniwxs, ReleaseOmnilightMotionwxs>(NodeNames<LIGHT_NODE_TAG>, GetOmnilightMotionByIndexwxs,
                                                   GetOmnilightMotionByNamewxs, PutOmnilightMotionwxs);
        ExtendedData();
        Rest();
    }

    const Codes& Errors() const { return mErrors; }

private:
    using NameList = Held<namelistwxs, ReleaseNameListwxs>;

    template <ulongwxs tag>
    static void NodeNames(databasewxs* database, namelistwxs** names)
    {
        GetNodeNameListwxs(database, tag, names);
    }

    /// Moves the pending errors to `mErrors`. Returns true if there were none.
    bool Passed()
    {
        const Codes errors = TakeErrors();
        mErrors.insert(mErrors.end(), errors.begin(), errors.end());
        return errors.empty();
    }

    void Print(const void*) {}
    void Print(const materialwxs* material) { PrintMaterialwxs(mSink.get(), material); }
    void Print(const meshwxs* mesh)
    {
        PrintMeshwxs(mSink.get(), mesh);
        PrintMeshAsSourcewxs(mSink.get(), mesh, "mesh");
    }

    template <class T, void (*release)(T**), class Get>
    void One(Get get, void (*put)(databasewxs*, const T*))
    {
        Held<T, release> value;
        get(mFrom, value.Holder());
        if (!Passed() || value == nullptr) return;
        Print(static_cast<T*>(value));
        put(mTo, value);
        Passed();
    }

    /// Copies each object twice, found first by its index and then by its name. The second copy replaces the
    /// first.
    template <class T, void (*release)(T**)>
    void Each(void (*getNames)(databasewxs*, namelistwxs**), void (*byIndex)(databasewxs*, ulongwxs, T**),
              void (*byName)(databasewxs*, const char*, T**), void (*put)(databasewxs*, const T*))
    {
        NameList names;
        getNames(mFrom, names.Holder());
        if (!Passed()) return;
        for (ulongwxs i = 0; i < names->count; ++i) {
            One<T, release>([&](databasewxs* from, T** value) { byIndex(from, i, value); }, put);
            One<T, release>([&](databasewxs* from, T** value) { byName(from, names->list[i], value); }, put);
        }
    }

    static void ReleaseEntry(xdataentrywxs** entry)
    {
        Freewxs((*entry)->data);
        Freewxs(*entry);
    }

    void ExtendedData(chunkwxs* owner, chunkwxs* newOwner)
    {
        NameList names;
        GetXDataAppNameListwxs(owner, names.Holder());
        for (ulongwxs i = 0; Passed() && names != nullptr && i < names->count; ++i) {
            Held<xdataentrywxs, ReleaseEntry> byIndex, byName;
            GetXDataByIndexwxs(owner, i, byIndex.Holder());
            GetXDataByAppNamewxs(owner, names->list[i], byName.Holder());
            if (newOwner == nullptr) continue;
            chunkwxs *entry = nullptr, *copy = nullptr;
            GetXDataEntryChunkByIndexwxs(owner, i, &entry);
            CopyChunkwxs(entry, &copy);
            PutXDataEntrywxs(newOwner, names->list[i], copy);
            if (ftkerrwxs) ReleaseChunkwxs(&copy);
        }
    }

    void ExtendedData()
    {
        ExtendedData(mFrom->topchunk, nullptr);
        chunkwxs* mesh = FindNamedObjectByIndexwxs(mFrom, N_TRI_OBJECT, 0);
        if (Passed() && mesh != nullptr) ExtendedData(mesh, FindNamedObjectByIndexwxs(mTo, N_TRI_OBJECT, 0));
    }

    void Rest()
    {
        GetDatabaseReleasewxs(mFrom);
        GetMeshReleasewxs(mFrom);
        GetKfReleasewxs(mFrom);
        Passed();
        viewportwxs view = {};
        if (chunkwxs* mdata = FindNextChunkwxs(mFrom->topchunk->children, MDATA, nullptr))
            GetDefaultViewwxs(mdata, &view);
        Passed();
        DumpChunkDatawxs(mSink.get(), mFrom->topchunk, 0);
        Passed();
        DumpChunkChecksumswxs(mSink.get(), mFrom->topchunk, 0);
        Passed();
        BuildHierarchywxs(mFrom);
        PrintHierarchyListwxs(mSink.get());
        PrintHierarchyTreewxs(mSink.get());
        ReleaseHierarchywxs();
        Passed();
    }

    databasewxs* const mFrom;
    databasewxs* const mTo;
    const std::unique_ptr<FILE, int (*)(FILE*)> mSink{std::fopen(GetNullDevice(), "w"), std::fclose};
    Codes mErrors;
};

class WxsWholeFile : public ChunkFixture {
protected:
    /// Returns a file with all chunks of whole_scene.txt, as another program would write it.
    static const std::string& ForeignFile()
    {
        static const std::string bytes = RunWalkChunks("write", Listing(Lines::kAll));
        return bytes;
    }

    /// Removes a file before it is written again. Overwriting is slow on some file systems, because they wait
    /// for the disk.
    void Remove(const char* name) { std::filesystem::remove(mFolder / name); }

    std::string Saved(databasewxs* database)
    {
        Remove("out");
        return Written([&] { SaveDatabasewxs(GetCurrentFilewxs(), database); });
    }

    /// Loads a file that can be damaged, reads the database with `Transfer`, and saves it. Returns whether
    /// loading and saving succeeded.
    bool LoadAndSave(const std::string& bytes)
    {
        const ShortHeap heap(SIZE_MAX);
        Database database, fresh;
        Remove("damaged");
        Connect(database, mFolder.Write("damaged", bytes));
        Codes errors = TakeErrors();
        if (!errors.empty()) {
            // ERR_CREATING_DATABASE is the last error, unless 19 earlier errors have filled the list.
            EXPECT_TRUE(errors.size() == 19 || (errors.size() > 1 && errors.back() == ERR_CREATING_DATABASE));
        } else {
            Create(fresh);
            const Transfer transfer(database, fresh);
            Saved(fresh);
            ClearErrListwxs();
            Saved(database);
            errors = TakeErrors();
            EXPECT_TRUE(errors.empty() || errors[0] == ERR_READING_FILE) << errors[0];
        }
        ReleaseAllFileswxs();
        EXPECT_TRUE(mFolder.Read("damaged") == bytes);
        EXPECT_LT(ShortHeap::sLargest, 8 * ForeignFile().size());
        return errors.empty();
    }
};

TEST_F(WxsWholeFile, SavedFileContainsAllValuesSetWithPutFunctions)
{
    Database database;
    // Adds a mesh, lights, settings and more with functions such as `PutMeshwxs`.
    PutWholeScene(database);
    // `RunWalkChunks` lists the chunks of the saved file without using the library. `Listing` returns the
    // expected list, which was written by hand.
    EXPECT_EQ(RunWalkChunks("list", Saved(database)), Listing(Lines::kWrittenByPutFunctions));
}

TEST_F(WxsWholeFile, GetAndPutFunctionsCopySceneToAnotherDatabase)
{
    Database database, fresh;
    // `ForeignFile` returns a file as another program writes it. It also contains chunks that no put function
    // writes.
    Connect(database, mFolder.Write("foreign", ForeignFile()));
    Create(fresh);
    // `Transfer` reads each object with its get function, and adds it to the new database with its put
    // function.
    EXPECT_EQ(Transfer(database, fresh).Errors(), Codes{});
    // The new database contains only those chunks of the file that the put functions write.
    EXPECT_EQ(RunWalkChunks("list", Saved(fresh)), Listing(Lines::kWrittenByPutFunctions));
    // Reading hasn't changed the original database.
    EXPECT_TRUE(Saved(database) == ForeignFile());
}

TEST_F(WxsWholeFile, LoadingAndSavingKeepsEveryByteOfFile)
{
    // `ForeignFile` returns a file as another program writes it. It also contains chunks that the library
    // doesn't know. They must be kept too.
    for (const bool disconnect : {false, true}) {
        // Save to another file, and to the file from which the database is read.
        for (const char* name : {"other", "foreign", "./foreign"}) {
            SCOPED_TRACE(name);
            Database database;
            Connect(database, mFolder.Write("foreign", ForeignFile()));
            // Saving must also succeed after all data has been read into memory and the file has been closed.
            if (disconnect) {
                DisconnectDatabasewxs(database);
                ReleaseAllFileswxs();
            }
            // Save twice, because the first save could damage the database.
            for (int save = 0; save < 2; ++save) {
                SaveAs(database, mFolder / name);
                EXPECT_TRUE(mFolder.Read(name) == ForeignFile());
            }
            ReleaseAllFileswxs();
            // The folder contains only "foreign" and "other", and no temporary files.
            EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder.Path()), {}), 2);
        }
    }
}

TEST_F(WxsWholeFile, PutMaterialReplacesMaterialAndKeepsOtherChunks)
{
    // Load a file, change the wire size of its material, and save it.
    Database database;
    Connect(database, mFolder.Write("foreign", ForeignFile()));
    Material material;
    GetMaterialByIndexwxs(database, 0, material.Holder());
    material->wiresize = 9;
    PutMaterialwxs(database, material);
    SaveAs(database, mFolder / "foreign");

    // Returns the chunks of the material in a listing, up to the chunk `end`.
    const auto ofMaterial = [](const std::string& listing, const char* end) {
        const size_t start = listing.find("      MAT_NAME");
        return listing.substr(start, listing.find(end) - start);
    };
    const auto replaced = [](std::string text, const std::string& old, const std::string& by) {
        return text.replace(text.find(old), old.size(), by);
    };
    // `PutMaterialwxs` replaces the chunks of the material. It keeps the extended data of the material (the
    // chunk XDATA_SECTION) and the rest of the file.
    const std::string all = Listing(Lines::kAll);
    const std::string anew = replaced(ofMaterial(Listing(Lines::kWrittenByPutFunctions), "    MASTER_SCALE"),
                                      "WIRESIZE 1.5", "WIRESIZE 9");
    EXPECT_EQ(RunWalkChunks("list", mFolder.Read("foreign")),
              replaced(all, ofMaterial(all, "      XDATA_SECTION"), anew));
}

TEST_F(WxsWholeFile, LoadingOrSavingTruncatedFileFails)
{
    const std::string& whole = ForeignFile();
    // Try each possible length. `LoadAndSave` returns whether a file could be loaded and saved.
    for (size_t length = 0; length < whole.size(); ++length)
        ASSERT_FALSE(LoadAndSave(whole.substr(0, length))) << "truncated to " << length << " bytes";
    // The complete file can be loaded and saved.
    EXPECT_TRUE(LoadAndSave(whole));
}

void Gather(const chunkwxs& chunk, std::vector<chunkwxs>& chunks)
{
    chunks.push_back(chunk);
    for (const chunkwxs* child = chunk.children; child != nullptr; child = child->next)
        Gather(*child, chunks);
}

TEST_F(WxsWholeFile, DamagedFilesCauseNoCrashOrHugeAllocation)
{
    std::vector<chunkwxs> chunks;
    Gather(*Load(ForeignFile()), chunks);
    std::mt19937 random(1);
    const auto anyChunk = [&]() -> const chunkwxs& { return chunks[random() % chunks.size()]; };

    constexpr int kFiles = 1500;
    int saved = 0;
    for (int i = 0; i < kFiles && !HasFailure(); ++i) {
        SCOPED_TRACE(i);
        std::string bytes = ForeignFile();
        // Make one to three random changes to the file.
        for (int harm = 0; harm <= i % 3; ++harm) {
            const chunkwxs& chunk = anyChunk();
            const ulongwxs lengths[] = {
                0, 6, chunk.size - 1, chunk.size + anyChunk().size, 0x7FFFFFFF, -chunk.position};
            // Change the tag of a chunk (cases 0 and 1), its length (case 2), or any byte of the file. Random
            // bytes alone would rarely result in a known tag, or in a length that leads to another chunk.
            switch (random() % 5) {
                case 0:
                    bytes.replace(chunk.position, 6, Header(anyChunk().tag, chunk.size));
                    break;
                case 1:
                    bytes.replace(chunk.position, 6, Header(DUMMY, chunk.size));
                    break;
                case 2:
                    bytes.replace(chunk.position, 6,
                                  Header(chunk.tag, lengths[random() % std::size(lengths)]));
                    break;
                default:
                    const size_t place = random() % bytes.size();
                    bytes[place] = static_cast<char>(random());
            }
        }
        // `LoadAndSave` loads and saves the file, and checks the size of the largest allocation.
        saved += LoadAndSave(bytes);
    }
    // `LoadAndSave` calls the get functions only for files that can be loaded. So make sure that there were
    // enough of these.
    EXPECT_GT(saved, kFiles / 4);
}

TEST_F(WxsWholeFile, SaveFailsOnFullDiskAndSucceedsWithEnoughSpace)
{
    Database made, loaded;
    PutWholeScene(made);
    Connect(loaded, mFolder.Write("foreign", ForeignFile()));
    const longwxs usualBuffer = filebuffersizewxs;
    // One database was built in memory, and the other one was loaded from a file.
    for (databasewxs* database : {&*made, &*loaded}) {
        const std::string whole = Saved(database);
        // `room` is the number of bytes that fit on the disk.
        for (size_t room = 0; room <= whole.size() && !HasFailure(); ++room) {
            // The default buffer is larger than this file, so writing fails only at the end. Mostly use a
            // smaller buffer, so that writing fails earlier.
            filebuffersizewxs = room % 8 == 0 ? usualBuffer : 256;
            Remove("out");
            {
                const DiskLimit limit(room);
                SaveAs(database, mFolder / "out");
            }
            // Ignore repeated errors, and those from closing the file.
            Codes errors = TakeErrors();
            errors.erase(std::remove(errors.begin(), errors.end(), ERR_CLOSING_FILE), errors.end());
            errors.erase(std::unique(errors.begin(), errors.end()), errors.end());
            EXPECT_EQ(errors, room < whole.size() ? Codes({ERR_WRITING_FILE, ERR_WRITING_DATABASE}) : Codes{})
                << "space for " << room << " bytes";
        }
        filebuffersizewxs = usualBuffer;
        // The last save had enough space.
        EXPECT_TRUE(mFolder.Read("out") == whole);
    }
}

}  // namespace
}  // namespace chunk_test
