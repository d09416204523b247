#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/assets/failing_assets.h"
#include "tests/shading/textured_scene.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/property/connection_indices_p.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/assets/asset_path_serializer.h"
#include "zemfilesdk/shading/assets/asset_reference_context.h"
#include "zemfilesdk/shading/assets/memory_asset_library.h"

using namespace zemsdk_vq_infra;
using namespace quillmar::platform::assets;
using P = IPropertyConstTable::IProperty;

namespace {

using Facts = std::map<std::string, std::string>;

std::string NameOf(const KZemPropertyHandle& end)
{
    const KZemProperty property = end;
    const KZemObject* owner = property.GetZemObject();
    const std::string name = owner ? owner->GetName() : "?";
    return end.IsRoot() ? name : name + "." + property.GetName().Buffer();
}

bool IsLibraryHolder(const KZemObject& object)
{
    return std::string(object.GetName()).find("QMARAssetReferences") != std::string::npos;
}

/// Returns facts about the members of the scene: their classes, sources, users and blend modes, and the
/// values and flags of the properties of assets. Ignores the order of members and of users, because files
/// don't preserve this order.
Facts ListFacts(KZemScene& scene)
{
    Facts facts;
    for (int i = 0; KZemObject* object = scene.GetSrcObject(i); ++i) {
        if (IsLibraryHolder(*object)) continue;
        const std::string name = object->GetName();
        facts[name] = object->GetRuntimeClassId().GetName();
        std::set<std::string> users;
        for (KZemPropertyHandle p = object->GetPropertyHandle(); p.Valid(); p = p.GetNextConnected()) {
            for (int k = 0; k < p.GetSrcCount(nullptr); ++k)
                facts[NameOf(p) + " <"] += " " + NameOf(p.GetSrc(nullptr, k));
            for (int k = 0; k < p.GetDstCount(nullptr); ++k) {
                const KZemPropertyHandle user = p.GetDst(nullptr, k);
                if (KZemProperty(user).GetZemObject() == &scene) continue;
                users.insert(NameOf(user));
            }
        }
        for (const std::string& user : users) facts[name + " > " + user];
        if (auto* stack = KZemCheckedCast<KZemLayeredTexture>(object)) {
            for (int k = 0; k < stack->GetBlendModes().GetCount(); ++k)
                facts[name + " modes"] += std::to_string(stack->GetBlendModes()[k]);
        }
        if (!object->FindProperty("BaseSchema").IsValid()) continue;
        for (KZemProperty p = object->GetFirstProperty(); p.IsValid(); p = object->GetNextProperty(p)) {
            const std::string key = name + "." + p.GetHierarchicalName().Buffer();
            KString text;
            p.Get(&text, eZemString);
            facts[key] = p.GetPropertyDataType().GetName() + (std::string("=") + text.Buffer());
            if (p.GetPropertyDataType() == DTBlob) {
                const zemBlob blob = KZemGet<zemBlob>(p);
                facts[key] += std::string(static_cast<const char*>(blob.Access()), size_t(blob.Size()));
            }
            if (p.GetVespariPropFlags()) facts[key + " flags"] = std::to_string(p.GetVespariPropFlags());
            if (p.GetFlag(ZemPropertyFlags::eFlagP)) facts[key + " P"];
        }
    }
    return facts;
}

/// Returns the expected facts that are missing or different in `actual`.
std::vector<std::string> ListMissing(const Facts& expected, const Facts& actual)
{
    std::vector<std::string> missing;
    for (const auto& [name, fact] : expected) {
        const auto found = actual.find(name);
        if (found == actual.end())
            missing.push_back(name + ": " + fact);
        else if (found->second != fact)
            missing.push_back(name + ": " + fact + " | " + found->second);
    }
    return missing;
}

/// Returns a line for the scene and for each member: the name, the update id, all connections in both
/// directions and in their order, the types of the connections to sources, and the blend modes.
std::vector<std::string> DumpConnections(KZemScene& scene)
{
    std::vector<KZemObject*> objects = {&scene};
    for (int i = 0; KZemObject* object = scene.GetSrcObject(i); ++i) objects.push_back(object);
    std::vector<std::string> lines;
    for (KZemObject* object : objects) {
        std::ostringstream out;
        out << object->GetName() << ' ' << object->GetUpdateId();
        for (KZemPropertyHandle p = object->GetPropertyHandle(); p.Valid(); p = p.GetNextConnected()) {
            for (int k = 0; k < p.GetSrcCount(nullptr); ++k) {
                const KZemPropertyHandle source = p.GetSrc(nullptr, k);
                out << ' ' << p.GetName() << '<' << NameOf(source) << source.GetPage()
                    << KZemConnectionIndices::Find(source, p).mType;
            }
            for (int k = 0; k < p.GetDstCount(nullptr); ++k)
                out << " >" << NameOf(p.GetDst(nullptr, k)) << p.GetDst(nullptr, k).GetPage();
        }
        if (auto* stack = KZemCheckedCast<KZemLayeredTexture>(object)) {
            for (int k = 0; k < stack->GetBlendModes().GetCount(); ++k)
                out << ' ' << stack->GetBlendModes()[k];
        }
        lines.push_back(out.str());
    }
    return lines;
}

class AssetReferences : public ManagerFixture {
protected:
    AssetReferences()
    {
        platform.pathResolver()->addSearchPath("textures");
        platform.AddSchema("Bitmap", "texture", {{"File", P::eUri}, {"Mask", P::eReference}});
        platform.AddSchema("Paint", "materialappearance",
                           {{"Bytes", P::eBinary},
                            {"Text", P::eString, 0x1000 | P::eHasTexts, 1, "first"},
                            {"Texts", P::eText, P::eList, 0},
                            {"Files", P::eUri, P::eList, 0},
                            {"On", P::eBoolean},
                            {"Integer", P::eInteger},
                            {"Integers", P::eInteger, P::eList, 3},
                            {"Choice", P::eChoice},
                            {"Choices", P::eChoice, P::eList, 3},
                            {"Width", P::eScalar, P::eDistance},
                            {"Mass", P::eScalar},
                            {"Number", P::eScalar},
                            {"Vector", P::eScalar, 0, 3},
                            {"Quadruple", P::eScalar, 0, 4},
                            {"Matrix", P::eScalar, 0, 16},
                            {"Numbers", P::eScalar, P::eList, 0},
                            {"Tint", P::eColor},
                            {"Tints", P::eColor, P::eList, 0},
                            {"Fixed", P::eInteger, P::eReadOnly},
                            {"Maps", P::eReferenceList}});
        Use(&platform);
    }
    ~AssetReferences() override { Use(nullptr); }

    void Use(IAssetLibraryManager* used)
    {
        KZemSdkManager::SetQMARAssetLibraryManager(used);
        KZemSdkManager::SetQMARAssetLibraryRequest(used ? platform.GetLibraryRequest() : nullptr);
    }

    template <class T>
    static KZemProperty Put(KZemObject* object, const char* name, const KZemDataType& type, const T& value)
    {
        KZemProperty property = KZemProperty::Create(object, name, type);
        property.Set(&value, KZemTypeOf<T>::value);
        return property;
    }

    template <class T>
    T* Asset(const char* name, const char* schema)
    {
        T* object = T::Create(scene, name);
        Put(object, "BaseSchema", DTString, KString(schema));
        return object;
    }

    /// Builds a scene with ordinary objects and assets. The assets share textures and refer to each other.
    void Build()
    {
        auto *red = Asset<KZemSurfaceMaterial>("red", "Paint"),
             *blue = Asset<KZemSurfaceMaterial>("blue", "Paint");
        auto *wood = Asset<KZemTexture>("wood", "Bitmap"), *dents = Asset<KZemTexture>("dents", "Bitmap");
        KZemSurfacePhong* plain = builder.Material("plain");
        KZemTexture* own = builder.Texture("own");
        KZemMesh* mesh = builder.Mesh(2, {0, 2});
        mesh->SetName("mesh");
        KZemNode* first = builder.Node({mesh}, {red, plain, blue});
        first->SetName("first");
        builder.Node({mesh}, {blue, plain, red})->SetName("second");
        FillValues(blue);

        for (KZemTexture* map : {dents, wood}) {
            KZemProperty::Create(red, "Maps", DTReference).ConnectSrcObject(map);
        }
        KZemProperty::Create(blue, "Maps", DTReference).ConnectSrcObject(wood);
        // A cycle, because "red" also refers to "wood".
        KZemProperty mask = KZemProperty::Create(wood, "Mask", DTReference);
        mask.ConnectSrcObject(red);
        Put(&*wood, "File", DTXRefUri, zemURI(folder.Write("elsewhere/wood.png", "wood").c_str()));
        Put(&*dents, "File", DTXRefUri, zemURI("http://example.org/dents.png"));
        // An ordinary texture, which the platform doesn't know.
        KZemProperty::Create(blue, "Maps", DTReference).ConnectSrcObject(own);
        plain->GetDiffuseColor().ConnectSrcObject(wood);
        plain->GetBump().ConnectSrcObject(builder.Stack({{dents, 3}, {own, 1}, {wood, 2}}));

        // Not written as an asset, because layer elements refer to the textures of a node by index.
        auto* decal = Asset<KZemTexture>("decal", "Bitmap");
        first->ConnectSrcObject(decal);
        KZemProperty::Create(red, "Maps", DTReference).ConnectSrcObject(decal);
    }

    void FillValues(KZemObject* paint)
    {
        zemStringList texts;
        for (const char* text : {"a", "", "wöod"}) texts.Add(text);
        zemIntegerList integers;
        for (const int integer : {5, 4, 3, 2, 1}) integers.Add(integer);
        zemScalarList numbers;
        for (const double number : {0.1, -2e300}) numbers.Add(number);
        zemColor4List tints;
        tints.Add({0.1, 2, 3, 0.5});
        zemVectorTemplate4<zemVectorTemplate4<double>> matrix;
        for (int i = 0; i < 16; ++i) matrix[i / 4][i % 4] = i + 0.5;

        Put(paint, "Bytes", DTBlob, zemBlob("b\0x", 3));
        Put(paint, "Text", DTString, KString("text"));
        Put(paint, "Texts", DTStringList, texts);
        Put(paint, "Files", DTXRefUri, zemURI("a.png|b.png"));
        Put(paint, "On", DTBool, true);
        Put(paint, "Integer", DTInteger, -7);
        Put(paint, "Integers", DTIntegerList, integers);
        Put(paint, "Choice", DTEnum, 2);
        Put(paint, "Choices", DTIntegerList, integers);
        Put(paint, "Width", DTDistance, zemDistance(2.5, "inch"));
        Put(paint, "Mass", DTDouble2, zemVectorTemplate2<double>(80, 12345));
        Put(paint, "Number", DTDouble, 0.1);
        Put(paint, "Vector", DTDouble3, zemVectorTemplate3<double>(1, 2, 3));
        Put(paint, "Quadruple", DTDouble4, zemVectorTemplate4<double>(1, 2, 3, 4));
        Put(paint, "Matrix", DTDouble44, matrix);
        Put(paint, "Numbers", DTScalarList, numbers);
        Put(paint, "Tint", DTColor4, zemVectorTemplate4<double>(0.25, 0.5, 0.75, 1));
        Put(paint, "Tints", DTColor4List, tints);
        Put(paint, "Fixed", DTInteger, 9);
        Put(paint, "Unknown", DTInteger, 9);
        const KZemProperty maps = KZemProperty::Create(paint, "Maps", DTReference);
        const bool off = false;
        KZemProperty::Create(maps, "connectionEnabled", DTBool).Set(&off, eZemBool);
    }

    bool Save(KZemScene* saved, const char* name = "scene.zem")
    {
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(
            manager->GetIOPluginRegistry()->FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"));
        const bool isWritten = exporter->Initialize((folder / name).c_str()) && exporter->Export(saved);
        exporter->Destroy();
        return isWritten;
    }

    KZemScene* Load(const char* name = "scene.zem")
    {
        KZemScene* loaded = KZemScene::Create(manager, "");
        KZemImporter* importer = KZemImporter::Create(manager, "");
        EXPECT_TRUE(importer->Initialize((folder / name).c_str()) && importer->Import(loaded));
        error = importer->GetLastErrorID();
        importer->Destroy();
        return loaded;
    }

    static KZemObject* Find(KZemScene* in, const char* name) { return in->FindSrcObject(name); }

    TemporaryFolder folder;
    KZemMemoryAssetLibraryManager platform{(folder / "project").c_str()};
    TexturedScene builder{manager};
    KZemScene* const scene = builder.scene;
    int error = 0;
};

TEST_F(AssetReferences, SavingAndLoadingPreservesSceneWithAssets)
{
    // `ListFacts` lists the objects of a scene, their connections, and the properties of the assets.
    Build();
    const Facts before = ListFacts(*scene);
    ASSERT_TRUE(Save(scene));
    KZemScene* loaded = Load();
    EXPECT_EQ(error, KZemIO::eNoError);
    const Facts after = ListFacts(*loaded);
    // Only three properties of the asset "blue" have changed. The asset platform determines the length of a
    // list of choices, and the values of read-only properties. It doesn't store properties that aren't in the
    // schema.
    //
    // Each line contains the value before saving. If the property still exists, the line also contains the
    // value after loading.
    EXPECT_THAT(ListMissing(before, after),
                testing::ElementsAre("blue.Choices: IntegerList=:5:4:3:2:1 | IntegerList=:5:4:3",
                                     "blue.Fixed: Integer=9 | Integer=0", "blue.Unknown: Integer=9"));
    // Loading also sets flags: 1024 is `eDistance` of the asset platform, and "P" means `eFlagP`, which marks
    // properties with texts.
    EXPECT_EQ(after.at("blue.Width flags"), "1024");
    EXPECT_EQ(after.count("blue.Text P"), 1u);
    // Saving and loading the scene a second time changes nothing.
    ASSERT_TRUE(Save(loaded, "again.zem"));
    const Facts again = ListFacts(*Load("again.zem"));
    EXPECT_THAT(ListMissing(after, again), testing::IsEmpty());
    EXPECT_THAT(ListMissing(again, after), testing::IsEmpty());
}

TEST_F(AssetReferences, WriteAssetReferencesLeavesSceneUnchangedIfPlatformThrows)
{
    Build();
    FailingAssets failing(platform);
    Use(&failing);
    ASSERT_TRUE(Save(scene));
    const auto before = DumpConnections(*scene);
    const int objectCount = CountLiving<KZemObject>();
    int call = 1;
    for (bool hasFailed = true; hasFailed; ++call) {
        // In the first run, the first call of the platform throws, in the second run the second call, and so
        // on. The loop ends when a run has fewer calls.
        failing.FailAt(call);
        KZemAssetReferenceContext context(*manager);
        const bool isDone = context.WriteAssetReferences(scene);
        hasFailed = failing.HasFailed();
        // The call can succeed although the platform has thrown an exception, because exceptions are ignored
        // when objects of the platform are released.
        EXPECT_TRUE(isDone || hasFailed);
        EXPECT_TRUE(isDone || DumpConnections(*scene) == before) << call;
        // All objects that the platform has returned were released.
        EXPECT_EQ(failing.CountHeld(), 0) << call;
        context.RestoreAfterWrite(scene);
        ASSERT_THAT(DumpConnections(*scene), testing::ContainerEq(before)) << call;
        ASSERT_EQ(CountLiving<KZemObject>(), objectCount) << call;
    }
    // Make sure that the loop hasn't ended too early.
    EXPECT_GT(call, 100);
    // The exporter reports the failure too.
    failing.FailAt(20);
    EXPECT_FALSE(Save(scene));
}

TEST_F(AssetReferences, AssetsAreKeptIfSceneIsLoadedWithoutPlatform)
{
    Build();
    ASSERT_TRUE(Save(scene));
    const Facts complete = ListFacts(*Load());
    // Without an asset platform, the loaded scene contains a proxy in place of each asset. A proxy is a small
    // object with the id of the asset.
    Use(nullptr);
    KZemScene* withProxies = Load();
    EXPECT_NE(Find(withProxies, "ProxyObject_red"), nullptr);
    // With the platform, save the scene that contains proxies. The new file must also contain the asset
    // library of the old file, from which the assets are restored when the new file is loaded.
    Use(&platform);
    ASSERT_TRUE(Save(withProxies, "proxies.zem"));
    const Facts restored = ListFacts(*Load("proxies.zem"));
    EXPECT_THAT(ListMissing(complete, restored), testing::IsEmpty());
    EXPECT_THAT(ListMissing(restored, complete), testing::IsEmpty());
}

TEST_F(AssetReferences, AssetsOfNestedDocumentAreKeptIfSceneIsLoadedWithoutPlatform)
{
    KZemDocument* shelf = KZemDocument::Create(scene, "shelf");
    KZemTexture* wood = KZemTexture::Create(shelf, "wood");
    // This property makes the texture an asset.
    Put(wood, "BaseSchema", DTString, KString("Bitmap"));
    ASSERT_TRUE(Save(scene));
    // Load the scene without the platform, so that it contains a proxy instead of the asset. Then save it
    // with the platform.
    Use(nullptr);
    KZemScene* withProxies = Load();
    Use(&platform);
    ASSERT_TRUE(Save(withProxies));
    KZemObject* loadedShelf = Find(Load(), "shelf");
    ASSERT_NE(loadedShelf, nullptr);
    EXPECT_NE(loadedShelf->FindSrcObject(KZemTexture::ClassId, "wood"), nullptr);
}

TEST_F(AssetReferences, ReadAssetReferencesCreatesAllAssetsOrNoneIfPlatformThrows)
{
    Build();
    ASSERT_TRUE(Save(scene));
    const Facts complete = ListFacts(*Load());
    FailingAssets failing(platform);
    KZemScene* withProxies = nullptr;
    std::vector<std::string> before;
    int objectCount = 0, call = 1;
    for (bool hasFailed = true; hasFailed; ++call) {
        if (!withProxies) {
            // Load a scene that contains a proxy for each asset.
            Use(nullptr);
            withProxies = Load();
            Use(&failing);
            before = DumpConnections(*withProxies);
            objectCount = CountLiving<KZemObject>();
        }
        // In the first run, the first call of the platform throws, in the second run the second call, and so
        // on. The loop ends when a run has fewer calls.
        failing.FailAt(call);
        const bool isRead = KZemAssetReferenceContext(*manager).ReadAssetReferences(withProxies);
        hasFailed = failing.HasFailed();
        EXPECT_EQ(failing.CountHeld(), 0) << call;
        if (isRead) {
            // This is possible even after an exception, because exceptions are ignored when objects of the
            // platform are released.
            ASSERT_THAT(ListMissing(complete, ListFacts(*withProxies)), testing::IsEmpty()) << call;
            std::exchange(withProxies, nullptr)->Destroy();
            continue;
        }
        ASSERT_TRUE(hasFailed);
        // The scene still contains the proxies, and no new objects.
        ASSERT_THAT(DumpConnections(*withProxies), testing::ContainerEq(before)) << call;
        ASSERT_EQ(CountLiving<KZemObject>(), objectCount) << call;
    }
    // Make sure that the loop hasn't ended too early.
    EXPECT_GT(call, 100);
}

TEST_F(AssetReferences, ImporterReportsDamagedAssetLibraryAndKeepsProxies)
{
    Build();
    ASSERT_TRUE(Save(scene));
    Use(nullptr);
    KZemScene* damaged = Load();
    // Replace the asset library of the scene by bytes that the platform can't read.
    Put(Find(damaged, "QMARAssetReferencesVersion3.0"), "QMARAssetReferencesBlobVersion3.0", DTBlob,
        zemBlob("no library", 10));
    ASSERT_TRUE(Save(damaged));
    Use(&platform);
    KZemScene* loaded = Load();
    EXPECT_NE(error, KZemIO::eNoError);
    EXPECT_NE(Find(loaded, "ProxyObject_red"), nullptr);
    // The damaged library is kept too.
    EXPECT_EQ(
        KZemGet<zemBlob>(
            Find(loaded, "QMARAssetReferencesVersion3.0")->FindProperty("QMARAssetReferencesBlobVersion3.0")),
        zemBlob("no library", 10));
}

TEST_F(AssetReferences, AssetLibraryThatIsMarkedAsProxyIsNotReplacedByAsset)
{
    // The object "QMARAssetReferencesVersion3.0" contains the asset library. Loading a scene replaces each
    // proxy by the asset with the proxy's id, and then destroys the library.
    Asset<KZemTexture>("wood", "Bitmap");
    ASSERT_TRUE(Save(scene));
    Use(nullptr);
    KZemScene* loaded = Load();
    Use(&platform);
    const KString id =
        KZemGet<KString>(Find(loaded, "ProxyObject_wood")->FindProperty("QMARAssetReferenceID"));
    // In a damaged file, the library can have the id of an asset too. This marks it as a proxy.
    Put(Find(loaded, "QMARAssetReferencesVersion3.0"), "QMARAssetReferenceID", DTString, id);
    const int objectCount = CountLiving<KZemObject>();
    EXPECT_TRUE(KZemAssetReferenceContext(*manager).ReadAssetReferences(loaded));
    EXPECT_NE(Find(loaded, "wood"), nullptr);
    EXPECT_EQ(Find(loaded, "QMARAssetReferencesVersion3.0"), nullptr);
    // The asset has replaced its proxy, and there is one object fewer, because the library was destroyed.
    EXPECT_EQ(CountLiving<KZemObject>(), objectCount - 1);
}

TEST_F(AssetReferences, AssetIsLoadedAsProxyUntilItsClassIsRegistered)
{
    // Assets of this type are loaded as objects of the class "RPCGeometry". It isn't registered yet.
    platform.AddSchema("Tree", "RPCGeometry", {{"Height", P::eInteger}});
    Put(Asset<KZemObject>("tree", "Tree"), "Height", DTInteger, 12);
    Asset<KZemTexture>("bark", "Bitmap");
    ASSERT_TRUE(Save(scene));
    KZemScene* loaded = Load();
    EXPECT_NE(Find(loaded, "ProxyObject_tree"), nullptr);
    EXPECT_NE(Find(loaded, "bark"), nullptr);
    ASSERT_TRUE(Save(loaded));

    manager->Internal_RegisterZemClass("RPCGeometry", KZemObject::ClassId, nullptr);
    loaded = Load();
    EXPECT_EQ(Find(loaded, "ProxyObject_tree"), nullptr);
    KZemObject* tree = Find(loaded, "tree");
    ASSERT_NE(tree, nullptr);
    EXPECT_EQ(KZemGet<int>(tree->FindProperty("Height")), 12);
    // Objects of this class also store the type of their asset.
    const KZemProperty type = tree->FindProperty("assettype");
    EXPECT_EQ(KZemGet<KString>(type), "RPCGeometry");
    EXPECT_TRUE(type.GetFlag(ZemPropertyFlags::eFlagL));
}

TEST_F(AssetReferences, EmbeddedFileOfSeveralAssetsIsExtractedOnceToMediaFolder)
{
    const std::string file = folder.Write("elsewhere/wood.png", "wood");
    for (const char* name : {"wood", "same"})
        Put(Asset<KZemTexture>(name, "Bitmap"), "File", DTXRefUri, zemURI(file.c_str()));
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|Embed_Asset_Extern", true);
    ASSERT_TRUE(Save(scene));
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|Embed_Asset_Extern", false);
    // The original file doesn't exist any more, so both textures have to use the extracted one.
    std::filesystem::remove(file);
    KZemScene* loaded = Load();
    for (const char* name : {"wood", "same"}) {
        const KString path = KZemGet<zemURI>(Find(loaded, name)->FindProperty("File")).ConvertToFileName();
        EXPECT_EQ(path, (folder / "scene.zmf/wood.png").c_str());
    }
    EXPECT_EQ(folder.Read("scene.zmf/wood.png"), "wood");
}

TEST_F(AssetReferences, WriteAssetReferencesRemovesAssetsFromScene)
{
    // The asset "paint" uses two textures. "alone" is used only by "paint", and "shared" is also used by
    // "plain", which isn't an asset. Each of these textures uses another one: "behind" and "below".
    auto* paint = Asset<KZemSurfaceMaterial>("paint", "Paint");
    KZemTexture *alone = builder.Texture("alone"), *behind = builder.Texture("behind");
    KZemTexture *shared = builder.Texture("shared"), *below = builder.Texture("below");
    paint->ConnectSrcObject(alone);
    alone->ConnectSrcObject(behind);
    paint->ConnectSrcObject(shared);
    shared->ConnectSrcObject(below);
    builder.Material("plain")->GetDiffuseColor().ConnectSrcObject(shared);
    const auto before = DumpConnections(*scene);

    // Textures that are used only by assets are removed too.
    KZemAssetReferenceContext context(*manager);
    ASSERT_TRUE(context.WriteAssetReferences(scene));
    for (const auto& [object, stays] : std::map<KZemObject*, bool>{
             {paint, false}, {alone, false}, {behind, false}, {shared, true}, {below, true}}) {
        EXPECT_EQ(scene->IsMember(object), stays) << object->GetName();
    }
    // The objects are removed only while the scene is written.
    context.RestoreAfterWrite(scene);
    EXPECT_EQ(DumpConnections(*scene), before);
}

TEST_F(AssetReferences, WriteAssetReferencesReplacesExistingLibraries)
{
    constexpr char kCurrent[] = "QMARAssetReferencesVersion3.0", kLegacy[] = "QMARAssetReferences";
    // Objects with these names contain the asset libraries of a scene. Add two such objects without a
    // library.
    for (const char* name : {kCurrent, kLegacy}) scene->AddRootMember(KZemObject::Create(scene, name));
    Asset<KZemTexture>("wood", "Bitmap");
    for (const bool hasLegacy : {true, false}) {
        // A scene gets two libraries: one for current readers, and one for older readers. Scenes with the
        // property "OOP" get only the first of them.
        if (!hasLegacy) KZemProperty::Create(scene, "OOP", DTBool);
        KZemAssetReferenceContext context(*manager);
        ASSERT_TRUE(context.WriteAssetReferences(scene));
        for (const char* name : {kCurrent, kLegacy}) {
            KZemObject* holder = Find(scene, name);
            ASSERT_EQ(holder != nullptr, hasLegacy || name == kCurrent);
            EXPECT_TRUE(!holder || scene->IsRootMember(holder));
            // This is a new object. Its property contains the library, but the old object had no properties.
            EXPECT_TRUE(!holder || holder->GetFirstProperty().IsValid());
        }
        // The scene contains the new libraries only while it is written. The old ones were destroyed.
        context.RestoreAfterWrite(scene);
        for (const char* name : {kCurrent, kLegacy}) EXPECT_EQ(Find(scene, name), nullptr);
    }
}

TEST_F(AssetReferences, SerializePathMakesPathsOfProjectFilesRelativeToSearchFolder)
{
    // The search folders are "project/textures" and "project/more".
    platform.pathResolver()->addSearchPath("more");
    for (const char* file : {"project/textures/a/wood.png", "project/more/oak.png", "elsewhere/x.png"})
        folder.Write(file);
    const struct {
        std::string path, stored;
    } cases[] = {
        {folder / "project/more/oak.png", "oak.png"},
        {FileUrl(folder / "project/more/oak.png"), "oak.png"},
        {"a/wood.png", "a/wood.png"},
        // The paths of files outside of the project, of missing files and of web pages don't change.
        {folder / "elsewhere/x.png", folder / "elsewhere/x.png"},
        {folder / "project/missing.png", folder / "project/missing.png"},
        {"missing.png", "missing.png"},
        {"http://example.org/x.png", "http://example.org/x.png"},
    };
    KZem7AssetPathSerializer serializer(platform);
    for (const auto& c : cases) {
        UTF8String stored;
        serializer.serializePath(UTF8String(c.path.c_str()), stored);
        EXPECT_STREQ(stored.value(), c.stored.c_str()) << c.path;
    }
}

}  // namespace
