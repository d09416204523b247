// The sections "Definitions" and "Objects" of version-6 files.

#include "tests/zemioplugins/native/marked_objects.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

using Texts = std::vector<std::string>;

class Zem6Objects : public RecordFixtureOf<KZemWriterZem6Impl, KZemReaderZem6Impl, 6100> {
protected:
    /// Writes both sections. Lists the originals of all reference clones in `references`.
    std::string Save(KZemDocument& document, bool binary = true)
    {
        writer.mDocument = &document;
        writer.mScene = KZemCheckedCast<KZemScene>(&document);
        writer.mRootNode = writer.mScene ? writer.mScene->GetRootNode() : nullptr;
        writer.mReferences.Clear();
        references = {};
        for (int i = 0; const KZemObject* object = document.GetSrcObject(i); ++i) {
            if (const KZemObject* original = object->GetReferenceTo()) {
                const KString name = KString("Reference_") + std::to_string(i).c_str();
                if (writer.mReferences.Contains(original)) continue;
                writer.mReferences.Add(original, name);
                KTypeReadReferences::KEntry entry;
                entry.mReferenceName = name;
                entry.mObjectName = original->GetNameWithNameSpacePrefix();
                references.Add(entry);
            }
        }
        return Store(binary, [&](KZem&) {
            Zem6TypeDefinition types;
            writer.CollectObjectTypes(document, types);
            writer.MarkGenericTypes(types);
            writer.WriteDefinitionSection(document, types);
            writer.WriteObjectSection(document, types);
        });
    }

    void Load(const std::string& bytes, const std::function<void(KZem&)>& read)
    {
        RecordFixtureOf::Load(bytes, [&](KZem& file) {
            read(file);
            EXPECT_EQ(file.GetLastErrorID(), -1) << file.GetLastErrorString();
        });
    }

    /// Reads both sections into a new document.
    template <class Document>
    Document* Read(const std::string& bytes)
    {
        Document* document = Document::Create(manager, "");
        reader.mDocument = document;
        reader.mScene = KZemCheckedCast<KZemScene>(static_cast<KZemObject*>(document));
        reader.mObjectsByName.Clear();
        reader.mNodes.clear();
        reader.mTemplates.Clear();
        Load(bytes, [&](KZem&) {
            KZemReaderZem6Impl::KTypeNames types;
            EXPECT_TRUE(reader.ReadDefinitionSection(*document, types));
            EXPECT_TRUE(reader.ReadObjectSection(*document, types, references));
        });
        return document;
    }

    template <class Document>
    Document* ReadText(const std::string& records)
    {
        return Read<Document>("; ZEM 6.1.0 project file\n" + records + "\n");
    }

    KTypeReadReferences references;
    KZemScene* scene = KZemScene::Create(manager, "scene");
};

TEST_F(Zem6Objects, CollectObjectTypesCountsObjectsOfEachTypeInReadingOrder)
{
    KZemCluster::Create(scene, "cluster");
    KZemConstraintAim::Create(scene, "aim");
    KZemVideo::Create(scene, "video");
    KZemSurfaceMaterial::Create(scene, "material");
    KZemNode* node = KZemNode::Create(scene, "node");
    node->AddNodeAttribute(KZemNull::Create(scene, "carried"));
    node->AddNodeAttribute(KZemNull::Create(scene, "second"));
    KZemDocument::Create(scene, "inner");

    writer.mRootNode = scene->GetRootNode();
    Zem6TypeDefinition types;
    writer.CollectObjectTypes(*scene, types);
    Texts declared;
    for (const KTypeDefinition& type : types.mTypes)
        declared.push_back(std::string(type.mTypeName.Buffer()) + " " + std::to_string(type.mCount));
    const int cameraCount = int(native::GetProducerCameraNodes(*scene).size());
    // Each type with the number of its objects, in the order in which readers read the types.
    //
    // "carried" isn't counted, because the record of its node contains it. The type of the cluster is
    // "SubDeformer", but its record is called "Deformer". So the type "Deformer" is listed too, without an
    // object.
    EXPECT_THAT(declared, ElementsAre("Model " + std::to_string(1 + cameraCount), "Material 1", "Video 1",
                                      "SceneInfo 1", "GlobalSettings 1", "SubDeformer 1", "NodeAttribute 1",
                                      "Document 1", "Deformer 0", "Constraint 1"));
    EXPECT_EQ(types.mObjectCount, 9 + cameraCount);
}

TEST_F(Zem6Objects, ReaderSelectsObjectClassByTypeAndSubtype)
{
    const struct {
        const char* type;
        const char* subType;
        // The class in a scene, and in another document. Empty if no object is created.
        const char* inScene;
        const char* inDocument;
    } cases[] = {
        {"Model", "Null", "KZemNode", "KZemNode"},
        {"NodeAttribute", "Light", "KZemLight", "KZemLight"},
        {"Geometry", "Mesh", "KZemMesh", "KZemMesh"},
        {"Geometry", "Subdiv", "KZemSubdiv", "KZemSubdiv"},
        {"Deformer", "Skin", "KZemSkin", ""},
        {"Pose", "Other", "", ""},
        {"AnimationLayer", "", "KZemAnimLayer", "KZemAnimLayer"},
        {"KZemSceneEffect", "", "KZemSceneEffect", "KZemSceneEffect"},
        {"Foo", "Bar", "Foo_Bar", "Foo_Bar"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " " + c.subType);
        // A file with a single object, which has the name "a::b".
        const std::string text = OneRecord(c.type, c.subType);
        const auto check = [&](const KZemDocument* document, const char* expected) {
            const KZemObject* made = reader.FindObject("X::a::b");
            ASSERT_EQ(made != nullptr, *expected != 0);
            if (!made) return;
            EXPECT_STREQ(made->GetRuntimeClassId().GetName(), expected);
            EXPECT_STREQ(made->GetName(), "a::b");
            EXPECT_EQ(made->GetDocument(), document);
        };
        check(ReadText<KZemScene>(text), c.inScene);
        check(ReadText<KZemDocument>(text), c.inDocument);
    }
    // The reader has created a class for the unknown type "Foo".
    EXPECT_EQ(manager->FindClass("Foo_Bar").GetParent(), KZemTakeNodeContainer::ClassId);
}

TEST_F(Zem6Objects, ObjectsInDocumentsThatAreNotScenesAreReadBack)
{
    // `MakeShelf` creates a document with objects of several classes. `ExpectShelf` checks that these objects
    // have been read back with their classes and properties.
    ExpectShelf(*Read<KZemDocument>(Save(*MakeShelf(*manager))));
}

TEST_F(Zem6Objects, ReaderSkipsRepeatedMaterialsAndRecordsWithoutBlockOrDeclaredType)
{
    const KZemScene* read = ReadText<KZemScene>(R"(Definitions: {
        ObjectType: "Video"
        ObjectType: "Material"
    }
    Objects: {
        Material: "Material::m", "" {
        }
        Material: "Material::m", "" {
        }
        Video: "Video::bare"
        Collection: "Collection::undeclared", "" {
        }
    })");
    EXPECT_EQ(read->GetSrcObjectCount(KZemSurfaceMaterial::ClassId), 1);
    EXPECT_EQ(read->GetSrcObjectCount(KZemVideo::ClassId), 0);
    EXPECT_FALSE(read->FindSrcObject("undeclared"));
}

TEST_F(Zem6Objects, FindObjectReturnsFirstObjectWithTheName)
{
    const KZemScene* read = ReadText<KZemScene>(R"(Definitions: {
        ObjectType: "Video"
    }
    Objects: {
        Video: "Video::v", "Clip" {
        }
        Video: "Video::v", "Clip", "ReferenceTo", "unknown" {
        }
    })");
    ASSERT_EQ(read->GetSrcObjectCount(KZemVideo::ClassId), 2);
    EXPECT_EQ(reader.FindObject("Video::v"), read->GetSrcObject(KZemVideo::ClassId, 0));
}

TEST_F(Zem6Objects, UnregisterObjectRemovesAllNamesOfObject)
{
    KZemObject* video = KZemVideo::Create(manager, "");
    for (const char* name : {"Video::v", "Video::other"}) reader.RegisterObject(name, video);
    EXPECT_TRUE(reader.FindObject("Video::v") && reader.FindObject("Video::other"));
    reader.UnregisterObject(video);
    EXPECT_FALSE(reader.FindObject("Video::v") || reader.FindObject("Video::other"));
}

TEST_F(Zem6Objects, MembersOfTheSceneAreReadBackExactlyOnce)
{
    // Add an object of each of these classes, with the property "Age".
    for (const char* name : {"KZemCollection",
                             "KZemAnimStack",
                             "KZemAnimLayer",
                             "KZemAnimCurveNode",
                             "KZemImplementation",
                             "KZemBindingOperator",
                             "KZemGenericNode",
                             "KZemVideo",
                             "KZemTexture",
                             "KZemLayeredTexture",
                             "KZemSurfaceMaterial",
                             "KZemSkin",
                             "KZemCluster",
                             "KZemVertexCacheDeformer",
                             "KZemCache",
                             "KZemPose",
                             "KZemNode",
                             "KZemMesh",
                             "KZemPatch",
                             "KZemNurbsCurve",
                             "KZemSubdiv",
                             "KZemLight",
                             "KZemEnvironment",
                             "KZemConstraintAim",
                             "KZemExposureControl"}) {
        auto* object =
            KZemCheckedCast<KZemObject>(manager->CreateClass(scene, manager->FindClass(name), name));
        ASSERT_TRUE(object) << name;
        AddNumber(object, "Age", 7);
    }
    auto* curve = KZemAnimCurveKFCurve::Create(scene, "curve");
    curve->KeyInsert(KTime(0));
    KZemDocument::Create(scene, "inner");
    KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(scene, "map");
    map->SetValues(new KZemWeightedMapping(2, 3));
    AddNumber(map, "Age", 7);

    // Save and read the scene, and then do the same with the result. No object may be missing or duplicated.
    for (const bool binary : {true, false}) {
        const KZemScene* read = Read<KZemScene>(Save(*Read<KZemScene>(Save(*scene, binary)), binary));
        for (int i = 0; const KZemObject* object = scene->GetSrcObject(i); ++i) {
            if (object == scene->GetRootNode() || object == &scene->GetGlobalSettings()) continue;
            SCOPED_TRACE(object->GetName());
            const KZemObject* copy = reader.FindObject(object->GetNameWithNameSpacePrefix().Buffer());
            ASSERT_TRUE(copy);
            EXPECT_EQ(copy->GetRuntimeClassId(), object->GetRuntimeClassId());
            EXPECT_EQ(Number(copy, "Age"), Number(object, "Age"));
        }
        EXPECT_EQ(read->GetMemberCount(), scene->GetMemberCount());
        const auto* copy = KZemCheckedCast<KZemAnimCurve>(read->FindSrcObject("curve"));
        EXPECT_TRUE(copy && const_cast<KZemAnimCurve*>(copy)->KeyGetCount() == 1);
        const auto* mapCopy = KZemCheckedCast<KZemGeometryWeightedMap>(read->FindSrcObject("map"));
        ASSERT_TRUE(mapCopy && mapCopy->GetValues());
        EXPECT_EQ(mapCopy->GetValues()->GetElementCount(KZemWeightedMapping::eDestination), 3);
    }
}

TEST_F(Zem6Objects, DefaultAttributesAreWrittenInTheRecordOfTheirNode)
{
    KZemNode* node = KZemNode::Create(scene, "node");
    KZemMesh* mesh = KZemMesh::Create(scene, "mesh");
    KZemNull* null = KZemNull::Create(scene, "null");
    KZemNurbsCurve* curve = KZemNurbsCurve::Create(scene, "curve");
    node->AddNodeAttribute(null);
    node->AddNodeAttribute(mesh);
    node->SetDefaultNodeAttributeIndex(1);
    KZemNode::Create(scene, "arc")->AddNodeAttribute(curve);
    scene->GetRootNode()->AddNodeAttribute(KZemNull::Create(scene, "of the root"));

    // `Zem6GetWrittenObject` returns the object whose record contains the attribute. "mesh" is the default
    // attribute of "node". "null" isn't, so it has its own record. NURBS curves and attributes of the root
    // node always have their own records.
    EXPECT_EQ(Zem6GetWrittenObject(*mesh), node);
    EXPECT_EQ(Zem6GetWrittenObject(*null), null);
    EXPECT_EQ(Zem6GetWrittenObject(*curve), curve);
    const std::string bytes = Save(*scene);
    EXPECT_THAT(Records(bytes, "NodeAttribute"),
                ElementsAre("NodeAttribute::null Null", "NodeAttribute::of the root Null"));
    EXPECT_THAT(Records(bytes, "Geometry"), ElementsAre("Geometry::curve NurbsCurve"));
}

TEST_F(Zem6Objects, ReferenceClonesKeepValuesOfTheirOriginals)
{
    const auto cloneOf = [&](KZemObject* original, const char* name) {
        KZemObject* clone = original->Clone(scene, KZemObject::eReferenceClone);
        clone->SetInitialName(name);
        return clone;
    };
    KZemNode* original = KZemNode::Create(manager, "original");
    AddNumber(original, "Age", 3);
    // In the scene, the clone comes before its original.
    cloneOf(original, "clone");
    scene->AddMember(original);
    KZemNode::Create(scene, "last");
    // The clone of "lamp" is stored in the record of its node "holder". The record of "lamp" itself comes
    // later in the file. So the record of "holder" has to contain all values of the clone.
    KZemLight* lamp = KZemLight::Create(scene, "lamp");
    AddNumber(lamp, "Age", 4);
    KZemNode::Create(scene, "holder")
        ->AddNodeAttribute(KZemCheckedCast<KZemNodeAttribute>(cloneOf(lamp, "lamp clone")));

    const std::string bytes = Save(*scene);
    EXPECT_THAT(Records(bytes, "Model"),
                testing::IsSupersetOf({"Model::original Null", "Model::last Null", "Model::clone Null"}));
    const KZemScene* read = Read<KZemScene>(bytes);
    ASSERT_TRUE(read->FindSrcObject("clone"));
    EXPECT_EQ(read->FindSrcObject("clone")->GetReferenceTo(), read->FindSrcObject("original"));
    EXPECT_EQ(Number(read->FindSrcObject("clone"), "Age"), 3);
    EXPECT_EQ(Number(reader.FindObject("NodeAttribute::lamp clone"), "Age"), 4);
}

TEST_F(Zem6Objects, FileHasPropertyTemplatesForNodesAndTheirDefaultAttributes)
{
    // A property template contains the default values of a class.
    KZemNode::Create(scene, "node")->AddNodeAttribute(KZemMarker::Create(scene, "marker"));
    // Saves the scene, and returns the classes that have a template in the file.
    const auto listTemplates = [&] {
        Texts classes;
        Load(Save(*scene), [&](KZem& file) {
            const native::KReadBlock section(file, "Definitions");
            while (const native::KReadRecord type{file, "ObjectType"}) {
                if (const native::KReadBlock block{file}) {
                    while (const native::KReadRecord record{file, "PropertyTemplate"})
                        classes.emplace_back(file.FieldReadC());
                }
            }
        });
        return classes;
    };
    // Only files with "Properties70" blocks have templates.
    EXPECT_THAT(listTemplates(), ElementsAre());
    writer.mUsesProperties70 = true;
    EXPECT_THAT(listTemplates(), ElementsAre("KZemNode", "KZemMarker"));
}

}  // namespace
