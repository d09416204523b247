// Documents, references, objects and connections in files of version 7.

#include <map>

#include "tests/zemioplugins/native/marked_objects.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/attributes/procedural_geometry.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/trim_nurbs_surface.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/native/object_creation_p.h"

using namespace zemsdk_vq_infra;

namespace {

using Texts = std::vector<std::string>;

class ObjectRecords : public RecordFixture {
protected:
    std::string Save(KZemDocument& document, bool binary = true)
    {
        writer.mDocument = &document;
        writer.mScene = KZemCheckedCast<KZemScene>(&document);
        writer.mRootNode = writer.mScene ? writer.mScene->GetRootNode() : nullptr;
        writer.mReferences.clear();
        return Store(binary, [&](KZem&) {
            writer.WriteDocuments(document);
            writer.WriteReferences(document);
            writer.WriteDefinitions(&document);
            writer.WriteObjects(document);
            writer.WriteConnections(document);
        });
    }

    bool ReadSections(KZemDocument& document)
    {
        reader.mDocument = &document;
        reader.mScene = KZemCheckedCast<KZemScene>(&document);
        reader.mObjectsById.clear();
        reader.mIdsByObject.clear();
        reader.mTemplates.Clear();
        KTypeReadReferences references;
        KZemReaderZem7Impl::KTypeNames types;
        if (!reader.ReadDocuments(document)) return false;
        native::ReadReferences(*reader.mFile, document, references, true);
        native::ResolveDocumentReferences(*reader.mFile, document, references, reader.mError);
        reader.ReadDefinitions(types);
        if (!reader.ReadObjectsSection(document, types, references)) return false;
        reader.ReadConnections(document);
        return true;
    }

    KZemScene* Read(const std::string& bytes, KZemScene* into = nullptr)
    {
        if (!into) into = KZemScene::Create(manager, "");
        EXPECT_EQ(Load(bytes, [&](KZem&) { EXPECT_TRUE(ReadSections(*into)); }), -1);
        return into;
    }

    bool ReadText(const std::string& text, KZemDocument& document)
    {
        bool isRead = false;
        LoadText(text, [&](KZem&) { isRead = ReadSections(document); });
        return isRead;
    }

    static KZemObject* Clone(KZemObject* original, KZemObject* container, const char* name)
    {
        KZemObject* clone = original->Clone(container, KZemObject::eReferenceClone);
        clone->SetInitialName(name);
        return clone;
    }

    KZemScene* scene = KZemScene::Create(manager, "scene");
};

TEST_F(ObjectRecords, OrderObjectTypesPutsModelsFirstAndFoldersLast)
{
    // Types that others refer to come first, and types that refer to others come last. The rest keep their
    // order.
    KZemReaderZem7Impl::KTypeNames types = {"Folder",   "Pose",  "Video", "Constraint",
                                            "Geometry", "Model", "Clip"};
    KZemReaderZem7Impl::OrderObjectTypes(types);
    EXPECT_EQ(types, KZemReaderZem7Impl::KTypeNames(
                         {"Model", "Video", "Pose", "Geometry", "Constraint", "Clip", "Folder"}));
}

TEST_F(ObjectRecords, ReadObjectsChoosesClassByTypeAndSubTypeOfRecord)
{
    // If there is no class for a record, readers usually register a new one, such as "Deformer_Twist".
    // The last two columns are the expected classes in a scene and in another document. Empty: no object.
    const struct {
        const char* type;
        const char* subType;
        const char* inScene;
        const char* inDocument;
    } cases[] = {
        {"Model", "Whatever", "KZemNode", "KZemNode"},
        {"Collection", "", "KZemCollection", "KZemCollection"},
        {"Deformer", "Skin", "KZemSkin", ""},
        {"Deformer", "Twist", "Deformer_Twist", ""},
        {"Pose", "RestPose", "KZemPose", ""},
        {"Pose", "Other", "", ""},
        {"ControlSetPlug", "Other", "", "ControlSetPlug_Other"},
        {"SceneInfo", "", "", ""},
        {"Geometry", "Fur", "Geometry_Fur", "Geometry_Fur"},
        {"Geometry", "ProceduralGeometry", "KZemProceduralGeometry", "KZemProceduralGeometry"},
        {"Rock", "", "Rock_", "Rock_"},
        // `KZemAnimCurve` and `KZemImageProcess` can't be instantiated, so new classes are registered.
        {"Rock", "KZemAnimCurve", "Rock_KZemAnimCurve", "Rock_KZemAnimCurve"},
        {"Rock", "AnimCurve", "Rock_AnimCurve", "Rock_AnimCurve"},
        {"KZemImageProcess", "", "KZemImageProcess_", "KZemImageProcess_"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " " + c.subType);
        for (KZemDocument* document :
             {static_cast<KZemDocument*>(scene), KZemDocument::Create(manager, "")}) {
            ASSERT_TRUE(ReadText(OneRecord(c.type, c.subType), *document));
            const KZemObject* made = reader.GetObjectFromId(5);
            const char* expected = document == scene ? c.inScene : c.inDocument;
            ASSERT_EQ(made != nullptr, *expected != 0);
            if (!made) continue;
            EXPECT_EQ(made->GetRuntimeClassId(), manager->FindClass(expected));
            EXPECT_STREQ(made->GetName(), "a::b");
            EXPECT_EQ(made->GetDocument(), document);
        }
    }
    // The parent of a new class depends on the type of the record.
    EXPECT_EQ(manager->FindClass("Geometry_Fur").GetParent(), KZemGeometry::ClassId);
    EXPECT_EQ(manager->FindClass("Rock_").GetParent(), KZemTakeNodeContainer::ClassId);
}

TEST_F(ObjectRecords, ReadObjectsSkipsRecordsWithoutBlockOrDeclaredType)
{
    const std::string text = R"(Definitions: {
        ObjectType: "Model" {
        }
    }
    Objects: {
        Model: 1, "Model::bare", "Null"
        Model: -2, "first", "Null", "ReferenceTo", "nothing", "Doc", 77 {
        }
        Model: -2, "second", "Null", "Doc", -2 {
        }
        Collection: 3, "undeclared", "" {
        }
    })";
    ASSERT_TRUE(ReadText(text, *scene));
    // "bare" has no block, and the definitions don't contain the type of "undeclared".
    EXPECT_FALSE(scene->FindSrcObject("bare"));
    EXPECT_FALSE(scene->FindSrcObject("undeclared"));
    // The other two are read, although they refer to an original and documents that don't exist.
    ASSERT_TRUE(scene->FindSrcObject("first") && scene->FindSrcObject("second"));
    // Both objects have the id -2. It belongs to the first one, even if the second one is removed.
    reader.UnregisterObject(scene->FindSrcObject("second"));
    EXPECT_EQ(reader.GetObjectFromId(-2), scene->FindSrcObject("first"));
}

TEST_F(ObjectRecords, ReadObjectsStopsAtRecordWithoutBlockAfterEarlierError)
{
    const std::string text = "Definitions: {\nObjectType: \"Model\" {\n}\n}\n"
                             "Objects: {\nModel: 1, \"Model::bare\", \"Null\"\n}";
    EXPECT_TRUE(ReadText(text, *scene));
    // A file with a document count of 0 is corrupted.
    EXPECT_FALSE(ReadText("Documents: {\nCount: 0\n}", *scene));
    EXPECT_EQ(readerError.GetLastErrorID(), KZemReader::eFileCorrupted);
    EXPECT_FALSE(ReadText(text, *scene));
}

TEST_F(ObjectRecords, DocumentThatIsNoSceneKeepsItsObjectsAfterWriteAndRead)
{
    // `MakeShelf` creates a document with objects of several classes. `ExpectShelf` checks that the copy
    // contains the same objects.
    KZemDocument* copy = KZemDocument::Create(manager, "copy");
    Load(Save(*MakeShelf(*manager)), [&](KZem&) { EXPECT_TRUE(ReadSections(*copy)); });
    ExpectShelf(*copy);
}

TEST_F(ObjectRecords, ObjectsOfUnknownClassesKeepClassAndPropertiesAfterTwoSaves)
{
    // The skin and the tree below belong to known classes. Their records have the same types, "Deformer" and
    // "Geometry", as two of the unknown objects.
    KZemSkin::Create(scene, "skin");
    // There are no classes for these types and sub-types, so the reader registers new ones.
    const std::map<std::string, std::string> kinds = {
        {"Deformer", "Twist"}, {"Geometry", "Fur"}, {"NodeAttribute", "Fog"}, {"Rock", "Round"}};
    for (const auto& [type, subType] : kinds) {
        ASSERT_TRUE(ReadText(OneRecord(type, subType), *scene));
        AddNumber(reader.GetObjectFromId(5), "Age", 7);
    }
    KZemShape::Create(scene, "shape");
    KZemProceduralGeometry::Create(scene, "tree");

    for (const bool binary : {true, false}) {
        const KZemScene* read = Read(Save(*Read(Save(*scene, binary)), binary));
        // The shape isn't written, because it belongs to no geometry.
        EXPECT_EQ(read->GetMemberCount(), scene->GetMemberCount() - 1);
        EXPECT_EQ(read->GetSrcObjectCount(KZemSkin::ClassId), 1);
        EXPECT_EQ(read->GetSrcObjectCount(KZemProceduralGeometry::ClassId), 1);
        for (const auto& [type, subType] : kinds) {
            const KZemObject* object = read->GetSrcObject(manager->FindClass((type + "_" + subType).c_str()));
            ASSERT_TRUE(object) << type;
            EXPECT_STREQ(object->GetName(), "a::b");
            EXPECT_EQ(Number(object, "Age"), 7);
        }
    }
}

TEST_F(ObjectRecords, OriginalsAreWrittenBeforeTheirClones)
{
    KZemNode* a = KZemNode::Create(manager, "a");
    // "deep" is a clone of "clone", and "clone" is a clone of "a". The scene gets "a" after both clones.
    Clone(Clone(a, scene, "clone"), scene, "deep");
    scene->AddMember(a);
    KZemNode::Create(scene, "b");
    KZemNode::Create(KZemDocument::Create(scene, "inner"), "c");
    KZemCollection::Create(scene, "one");
    KZemCollection::Create(scene, "two");
    KZemAnimCurveKFCurve::Create(scene, "without keys");

    const std::string bytes = Save(*scene);
    // `Records` returns the name and sub-type of each object of a type. Clones come last.
    EXPECT_EQ(Records(bytes, "Model"), Texts({"Model::a Null", "Model::b Null", "Model::c Null",
                                              "Model::clone Null", "Model::deep Null"}));
    EXPECT_EQ(Records(bytes, "Collection"), Texts({"Collection::one ", "Collection::two "}));
    // Curves without keys aren't written.
    EXPECT_EQ(Records(bytes, "AnimationCurve"), Texts());
}

TEST_F(ObjectRecords, ClonesKeepPropertiesAndReferToOriginalFromTheirOwnFile)
{
    KZemNode* original = KZemNode::Create(scene, "original");
    AddNumber(original, "Age", 3);
    Clone(original, scene, "clone");
    // Readers create the next two clones as ordinary objects: the file doesn't contain the original of
    // "orphan", and poses are never read as clones. So the file must contain the properties of these objects.
    KZemNode* homeless = KZemNode::Create(manager, "homeless");
    AddNumber(homeless, "Age", 4);
    Clone(homeless, scene, "orphan");
    KZemPose* pose = KZemPose::Create(scene, "pose");
    AddNumber(pose, "Age", 5);
    Clone(pose, scene, "second pose");

    // The written scene is still open, and its objects have the same names. The clone must not refer to them.
    const KZemScene* read = Read(Save(*scene));
    ASSERT_TRUE(read->FindSrcObject("clone"));
    EXPECT_EQ(read->FindSrcObject("clone")->GetReferenceTo(), read->FindSrcObject("original"));
    EXPECT_EQ(Number(read->FindSrcObject("clone"), "Age"), 3);
    EXPECT_EQ(Number(read->FindSrcObject("orphan"), "Age"), 4);
    EXPECT_EQ(Number(read->FindSrcObject("second pose"), "Age"), 5);
    EXPECT_EQ(readerError.GetLastErrorID(), -1);
}

TEST_F(ObjectRecords, ClonesMadeWithCreateClassFromKeepPropertiesAfterSave)
{
    // Reading this object registers the class "Rock_Round".
    ASSERT_TRUE(ReadText(OneRecord("Rock", "Round"), *scene));
    for (const char* name :
         {"KZemObject", "KZemAnimStack", "KZemAnimLayer", "KZemAnimCurveNode", "Rock_Round"}) {
        SCOPED_TRACE(name);
        KZemScene* saved = KZemScene::Create(manager, "");
        const kZemClassId classId = manager->FindClass(name);
        auto* original = KZemCheckedCast<KZemObject>(manager->CreateClass(saved, classId, "original"));
        AddNumber(original, "Age", 3);
        // For these classes, `Clone` returns null, so `CreateClassFrom` creates the clone.
        saved->AddMember(KZemCheckedCast<KZemObject>(manager->CreateClassFrom(classId, "clone", original)));

        const KZemScene* read = Read(Save(*saved));
        const KZemObject* clone = read->FindSrcObject("clone");
        ASSERT_EQ(Number(clone, "Age"), 3);
        EXPECT_EQ(clone->GetClassId(), original->GetClassId());
        EXPECT_EQ(clone->GetRuntimeClassId(), classId);
        EXPECT_EQ(clone->GetReferenceTo(), read->FindSrcObject("original"));
    }
}

TEST_F(ObjectRecords, CreateOrCloneObjectCopiesNoAnimationOrConnections)
{
    // Readers call this function for the record of a clone. The file contains the animation and connections
    // of the clone, so it must get only property values from its original.
    KZemNode* bone = KZemNode::Create(scene, "bone");
    KZemNode* aimed = KZemNode::Create(scene, "aimed");
    aimed->SetTarget(bone);
    KZemCluster* cluster = KZemCluster::Create(scene, "cluster");
    cluster->SetLink(bone);
    cluster->AddControlPointIndex(3, 1);
    KZemTrimNurbsSurface* trimmed = KZemTrimNurbsSurface::Create(scene, "trimmed");
    trimmed->SetNurbsSurface(KZemNurbsSurface::Create(scene, "surface"));
    KZemMesh* lost = KZemMesh::Create(manager, "content that can't be loaded");
    lost->SetObjectFlags(KZemObject::eObjectContentLoaded, false);

    for (KZemTakeNodeContainer* original : std::vector<KZemTakeNodeContainer*>{
             aimed, cluster, trimmed, lost, KZemLight::Create(scene, "light")}) {
        SCOPED_TRACE(original->GetName());
        AddNumber(original, "Age", 3);
        original->CreateTakeNode("walk");
        auto* clone = KZemCheckedCast<KZemTakeNodeContainer>(
            native::CreateOrCloneObject(original->GetClassId(), "clone", original, reader));
        ASSERT_TRUE(clone);
        ASSERT_EQ(clone->GetReferenceTo(), original);
        EXPECT_EQ(Number(clone, "Age"), 3);
        // The clone has only the default take, and not "walk".
        EXPECT_EQ(clone->GetTakeNodeCount(), 1);
        EXPECT_EQ(clone->GetSrcObjectCount(), 0);
        // The clone counts as loaded, even if the content of the original can't be loaded.
        EXPECT_TRUE(clone->ContentIsLoaded());
        if (auto* copy = KZemCheckedCast<KZemCluster>(clone)) {
            EXPECT_STREQ(copy->GetLinkName(), "");
            EXPECT_EQ(copy->GetControlPointIndicesCount(), 0);
        }
    }
}

TEST_F(ObjectRecords, SavedClonesKeepInheritedPropertiesWithoutOriginal)
{
    // Files don't contain the hidden object, nor a curve without keys. Readers skip the skin, because it
    // isn't in a scene.
    KZemObject* hidden = KZemObject::Create(scene, "hidden");
    hidden->SetObjectFlags(KZemObject::eObjectNotSaved, true);
    KZemObject* const originals[] = {hidden, KZemSkin::Create(KZemDocument::Create(scene, "shelf"), "skin"),
                                     KZemAnimCurveKFCurve::Create(scene, "without keys")};
    for (KZemObject* original : originals) {
        SCOPED_TRACE(original->GetName());
        // The clone inherits this property.
        AddNumber(original, "Age", 3);
        auto* clone =
            KZemCheckedCast<KZemObject>(manager->CreateClassFrom(original->GetClassId(), "clone", original));
        clone->SetObjectFlags(KZemObject::eObjectNotSaved, false);
        if (auto* curve = KZemCheckedCast<KZemAnimCurveKFCurve>(clone)) curve->KeyInsert(KTime(0));
        scene->AddMember(clone);

        const std::string bytes = Save(*scene);
        clone->Destroy();
        // Make sure that the reader can't find the original in the open scene.
        original->SetName("gone");
        EXPECT_EQ(Number(Read(bytes)->FindSrcObject("clone"), "Age"), 3);
    }
}

TEST_F(ObjectRecords, GrayMarkerStaysGrayAlthoughFilesOmitDefaultColorOfClass)
{
    // Files usually omit the default values of a class. The default color of markers is gray, but new
    // markers are red. So gray must be written. Otherwise, readers would create a red marker.
    KZemMarker::Create(scene, "grey")->SetDefaultColor(KZemColor(0.8, 0.8, 0.8, 1));
    const auto* read = KZemCheckedCast<KZemMarker>(Read(Save(*scene))->FindSrcObject("grey"));
    ASSERT_TRUE(read);
    KZemColor color;
    EXPECT_EQ(read->GetDefaultColor(color).green, 0.8);
}

struct ReferenceListener : kzemevents::KZemListener {
    explicit ReferenceListener(KZemDocument& document)
    {
        BindHandler(document, &ReferenceListener::OnDocument);
    }
    void OnDocument(const KZemEventReferencedDocument& event)
    {
        for (const KString& text :
             {event.mNamePrefix, event.mObjectName, event.mObjectType, event.mFilePathUrl})
            reference.emplace_back(text.Buffer());
    }
    Texts reference;
};

TEST_F(ObjectRecords, ReaderFindsOriginalsInOtherOpenDocumentsOrReportsError)
{
    // The original "chair" is in the document "shelf", which is in the document "store". Its clone is in the
    // scene.
    KZemDocument* shelf = KZemDocument::Create(KZemDocument::Create(manager, "store"), "shelf");
    shelf->SetDocumentInfo(KZemDocumentInfo::Create(manager, ""));
    const zemURI places("parts/shelf.zem|http://host/shelf.zem");
    shelf->GetDocumentInfo()->mSrcDocumentUrl.Set(&places, KZemTypeOf<zemURI>::value);
    KZemNode* original = KZemNode::Create(shelf, "chair");
    // This object has the same name, but its document isn't in "store".
    KZemNode::Create(KZemDocument::Create(manager, "shelf"), "chair");
    Clone(original, scene, "clone");
    const std::string bytes = Save(*scene);

    KZemScene* read = KZemScene::Create(manager, "");
    // `ReferenceListener` stores the event that the reader sends for a document with originals.
    const ReferenceListener listener(*read);
    Read(bytes, read);
    // The event contains the path, name, type and files of "shelf".
    ASSERT_EQ(listener.reference.size(), 4u);
    EXPECT_EQ(Texts(listener.reference.begin(), listener.reference.end() - 1),
              Texts({"store", "shelf", "Document"}));
    EXPECT_NE(listener.reference[3].find("parts\\shelf.zem|http://host/shelf.zem"), std::string::npos);
    EXPECT_EQ(read->FindSrcObject("clone")->GetReferenceTo(), original);
    EXPECT_EQ(readerError.GetLastErrorID(), -1);

    // Older files contain only the names of the documents, and no files.
    ASSERT_TRUE(ReadText(R"(References: {
        Reference: "R", "External" {
            Object: "Model::chair"
            Document: "store" {
                Document: "shelf"
            }
        }
    }
    Definitions: {
        ObjectType: "Model"
    }
    Objects: {
        Model: 5, "older", "Null", "ReferenceTo", "R" {
        }
    })",
                         *read));
    ASSERT_TRUE(read->FindSrcObject("older"));
    EXPECT_EQ(read->FindSrcObject("older")->GetReferenceTo(), original);

    // The reader reports an error if the original is missing.
    original->SetName("table");
    EXPECT_FALSE(Read(bytes)->FindSrcObject("clone")->GetReferenceTo());
    EXPECT_EQ(readerError.GetLastErrorID(), KZemReader::eUnidentifiedError);
}

TEST_F(ObjectRecords, NestedDocumentsKeepMembersAndDocumentInfoAfterWriteAndRead)
{
    // The scene contains the document "outer", which contains the scene "inner".
    KZemScene* inner = KZemScene::Create(KZemDocument::Create(scene, "outer"), "inner");
    inner->GetRootNode()->AddChild(KZemNode::Create(inner, "child"));
    inner->SetDocumentInfo(KZemDocumentInfo::Create(manager, ""));
    inner->GetDocumentInfo()->mAuthor = "Ann";

    KZemScene* read = Read(Save(*scene));
    EXPECT_STREQ(read->GetName(), "scene");
    const auto documents = native::GetDocumentsWithin(*read);
    ASSERT_EQ(documents.size(), 3u);
    const KZemScene* copy = KZemCheckedCast<KZemScene>(documents[2]);
    ASSERT_TRUE(copy && copy->GetDocumentInfo());
    EXPECT_EQ(copy->GetPathToRootDocument(), "scene::outer::inner");
    EXPECT_EQ(copy->GetDocumentInfo()->mAuthor, "Ann");
    EXPECT_EQ(copy->GetMemberCount(), inner->GetMemberCount());
    EXPECT_TRUE(copy->GetRootNode()->FindSrcObject("child"));
}

TEST_F(ObjectRecords, DocumentOfUnknownTypeIsReadAsSceneOnlyIfItHasRootNode)
{
    // No class of documents has the type "Model" or "Stage".
    ASSERT_TRUE(ReadText(R"(Documents: {
        Count: 3
        Document: 1, "top", "Scene" {
        }
        Document: 2, "a", "Model" {
            SceneInfo: "SceneInfo::GlobalInfo", "UserData" {
                Type: "userdata"
            }
        }
        Document: 3, "b", "Stage" {
            RootNode: 4
        }
    })",
                         *scene));
    const auto* plain = KZemCheckedCast<KZemDocument>(reader.GetObjectFromId(2));
    const auto* stage = KZemCheckedCast<KZemScene>(reader.GetObjectFromId(3));
    ASSERT_TRUE(plain && stage);
    EXPECT_EQ(plain->GetClassId(), KZemDocument::ClassId);
    EXPECT_TRUE(plain->GetDocumentInfo());
    EXPECT_EQ(reader.GetObjectFromId(4), stage->GetRootNode());
}

TEST_F(ObjectRecords, ConnectionsOfObjectsAndPropertiesAreKeptAfterWriteAndRead)
{
    KZemNode* a = KZemNode::Create(scene, "a");
    KZemNode* b = KZemNode::Create(scene, "b");
    scene->GetRootNode()->AddChild(a);
    scene->GetRootNode()->AddChild(b);
    const KZemProperty out = AddNumber(a, "Out", 1);
    KZemProperty in = KZemProperty::Create(AddNumber(b, "Group", 2), "In", DTDouble);
    // Both ends of a connection can be an object or a property.
    in.ConnectSrcProperty(out);
    in.ConnectSrcObject(a);
    in.ConnectSrcObject(scene);
    b->ConnectSrcProperty(out);

    for (const bool binary : {true, false}) {
        KZemScene* read = Read(Save(*scene, binary));
        const KZemNode* root = read->GetRootNode();
        ASSERT_EQ(root->GetChildCount(), 2);
        ASSERT_STREQ(root->GetChild(0)->GetName(), "a");
        const KZemProperty readOut = root->GetChild(0)->FindProperty("Out");
        const KZemProperty readIn = root->GetChild(1)->FindPropertyHierarchical("Group|In");
        ASSERT_TRUE(readOut.IsValid());
        EXPECT_EQ(readIn.GetSrcProperty(), readOut);
        EXPECT_EQ(readIn.GetSrcObject(0), root->GetChild(0));
        EXPECT_EQ(readIn.GetSrcObject(1), read);
        EXPECT_EQ(root->GetChild(1)->GetSrcProperty(), readOut);
    }
}

TEST_F(ObjectRecords, DuplicateAndInvalidConnectionRecordsAreIgnored)
{
    // The records connect the root node (id 0) to a collection (id 5). The first letter of the code is the
    // kind of the source, and the second that of the destination: O is an object, P a property. `members` is
    // the expected member count of the collection.
    const struct {
        const char* records;
        int members;
    } cases[] = {
        {"C: \"OO\", 0, 5\nC: \"OO\", 0, 5", 1},
        // "OD" is another code for "OO".
        {"C: \"OD\", 0, 5", 1},
        // Unknown codes, objects and properties, and an incomplete record.
        {"C: \"OOO\", 0, 5", 0},
        {"C: \"OO\", 9, 5", 0},
        {"C: \"OP\", 0, 5, \"Missing\"", 0},
        {"C: \"OP\", 0, 5, \"\"", 0},
        {"C: \"PO\", 0, \"Missing\", 5", 0},
        {"C: \"OO\", 5", 0},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(ReadText(OneRecord("Collection", "") + "Connections: {\n" + c.records + "\n}", *scene));
        EXPECT_EQ(reader.GetObjectFromId(5)->GetPropertyHandle().GetSrcCount(nullptr), c.members)
            << c.records;
        EXPECT_EQ(scene->GetRootNode()->GetSrcObjectCount(), 0) << c.records;
    }
}

TEST_F(ObjectRecords, NodeAttributesAreWrittenOnlyIfOptionModelIsOn)
{
    KZemNode::Create(scene, "node")->SetNodeAttribute(KZemNull::Create(scene, "null"));
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|Model", false);
    const std::string bytes = Save(*scene, false);
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|Model", true);
    EXPECT_EQ(Records(bytes, "NodeAttribute"), Texts());
    // The connections to their nodes aren't written either.
    EXPECT_EQ(bytes.find("\"OO\""), std::string::npos);
    // With the option, the node keeps its attribute.
    EXPECT_EQ(Read(Save(*scene))->FindSrcObject("node")->GetSrcObjectCount(KZemNull::ClassId), 1);
}

}  // namespace
