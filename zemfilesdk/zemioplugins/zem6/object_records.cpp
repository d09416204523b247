// Reads and writes the section "Objects". Also determines which record contains an object, because the record
// of a node can contain its attribute too.

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/container.h"
#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/zemioplugins/native/object_types_p.h"
#include "zemfilesdk/zemioplugins/native/on_exit_p.h"
#include "zemfilesdk/zemioplugins/native/reading_steps_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/scene_info_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr const char* kReferenceMark = "ReferenceTo";

/// Returns the node whose record contains the attribute `object`. This is the first node in the same document
/// that has `object` as its default attribute. Returns null if `object` has a separate record.
const KZemNode* FindOwningNode(const KZemObject& object)
{
    const auto* attribute = KZemCheckedCast<KZemNodeAttribute>(&object);
    if (!attribute || Zem6IsSeparateGeometry(object) ||
        attribute->GetAttributeType() == KZemNodeAttribute::eUnidentified)
        return nullptr;
    for (const KZemNode* node : KZemDestinations<KZemNode>(*attribute)) {
        if (node->GetNodeAttribute() != attribute || node->GetDocument() != attribute->GetDocument())
            continue;
        // Skip the root node of a scene, which has no record.
        const KZemScene* scene = node->GetScene();
        if (!scene || scene->GetRootNode() != node) return node;
    }
    return nullptr;
}

/// Returns the next value in the header of the open record, or an empty string if there are no more values.
KString ReadText(KZem& file)
{
    return file.FieldReadGetRemain() > 0 ? file.FieldReadC() : "";
}

}  // namespace

bool Zem6IsSeparateGeometry(const KZemObject& object)
{
    return object.Is(KZemGeometry::ClassId) && !object.Is(KZemMesh::ClassId) &&
           !object.Is(KZemPatch::ClassId) && !object.Is(KZemNurb::ClassId);
}

bool Zem6IsTopLevelObject(const KZemObject& object)
{
    return !FindOwningNode(object);
}

const KZemObject* Zem6GetWrittenObject(const KZemObject& object)
{
    const KZemNode* owner = FindOwningNode(object);
    return owner ? owner : &object;
}

// Writing.

bool KZemWriterZem6Impl::WriteObjectHeader(KZemObject& object, const char* recordName, const char* subType)
{
    mFile->FieldWriteBegin(recordName);
    mFile->FieldWriteC(object.GetNameWithNameSpacePrefix());
    mFile->FieldWriteC(subType);
    KString referenceName;
    if (!mReferences.GetReferenceName(GetListedReference(object), referenceName))
        return !object.GetReferenceTo();
    mFile->FieldWriteC(kReferenceMark);
    mFile->FieldWriteC(referenceName);
    return true;
}

void KZemWriterZem6Impl::WriteRecord(KZemObject& object, const char* recordName, const char* subType,
                                     const std::function<void()>& writeBody)
{
    WriteObjectHeader(object, recordName, subType);
    mFile->FieldWriteBlockBegin();
    writeBody();
    mFile->FieldWriteBlockEnd();
    mFile->FieldWriteEnd();
}

native::KObjectList KZemWriterZem6Impl::GetMembersByDepth(const KZemDocument& document)
{
    const KZemScene* scene = KZemCheckedCast<KZemScene>(&document);
    const KZemObject* rootNode = scene ? scene->GetRootNode() : nullptr;
    native::KObjectList members;
    KZemReferenceDepths depths;
    for (KZemObject* member : KZemSources(document)) {
        if (member == rootNode) continue;
        const KZemNode* node = KZemCheckedCast<KZemNode>(member);
        const KZemNodeAttribute* attribute = node ? node->GetNodeAttribute() : nullptr;
        const int attributeDepth = attribute ? depths.Get(attribute) : 0;
        members.push_back(
            {member, member->GetRuntimeClassId(), std::max(depths.Get(member), attributeDepth)});
    }
    native::SortByReferenceDepth(members);
    return members;
}

void KZemWriterZem6Impl::DropLateReferences(const native::KObjectList& objects,
                                            const Zem6TypeDefinition& types)
{
    for (const auto& entry : objects) {
        if (mReferences.Contains(entry.mObject) && !native::CanBeReadBack(*entry.mObject, types))
            mReferences.Remove(entry.mObject);
    }
    // `objects` is sorted so that originals come before their clones. Even so, readers can reach the clone of
    // an attribute before its original. The original can be in the record of a later node, or in a separate
    // record, and readers read separate records of attributes after all nodes. Remove such originals from
    // `mReferences`.
    std::unordered_set<const KZemObject*> read;
    const auto visit = [&](const KZemObject& object) {
        const KZemObject* reference = object.GetReferenceTo();
        if (reference && reference->GetDocument() == mDocument && !read.count(reference))
            mReferences.Remove(reference);
        read.insert(&object);
    };
    native::WriteObjectsOfClass<KZemNode>(objects, [&](const KZemNode& node) {
        visit(node);
        const KZemNodeAttribute* attribute = node.GetNodeAttribute();
        if (attribute && !Zem6IsTopLevelObject(*attribute)) visit(*attribute);
    });
    native::WriteObjectsOfClass<KZemNodeAttribute>(objects, [&](const KZemNodeAttribute& attribute) {
        if (Zem6IsTopLevelObject(attribute)) visit(attribute);
    });
}

void KZemWriterZem6Impl::WriteObjectSection(KZemDocument& document, Zem6TypeDefinition& types)
{
    const native::KOnExit forget([this] { mTypes = nullptr; });
    mTypes = &types;
    const native::KObjectList objects = GetMembersByDepth(document);
    DropLateReferences(objects, types);

    WriteBanner(" Object properties");
    const native::KWriteBlock section(*mFile, "Objects");
    native::WriteObjectsOfClass<KZemDocument>(objects, [&](KZemDocument& inner) { WriteDocument(inner); });
    if (KZemScene* scene = KZemCheckedCast<KZemScene>(&document))
        WriteSceneObjects(*scene, objects);
    else
        WriteDocumentObjects(document, objects);
    native::WriteAnimationStacksAndLayers(*mFile, GetMembersByDepth(document), *this);
    native::WriteGenericObjects(objects, types, *this);
}

void KZemWriterZem6Impl::WriteSceneObjects(KZemScene& scene, const native::KObjectList& objects)
{
    if (mManager.GetPluginCount() > 0) mWriter->PluginsWrite(*mFile);
    if (scene.GetRootNode())
        native::WriteObjectsOfClass<KZemNode>(objects, [&](KZemNode& node) { WriteModel(node); });
    if (mSettings.mAttributes) {
        WriteNodeAttributeObjects(scene);
        native::WriteGeometryWeightedMaps(*mFile, objects, *this);
    }
    for (KZemNode* camera : native::GetProducerCameraNodes(scene)) WriteModel(*camera);
    native::WriteGenericNodes(*mFile, objects, *this);
    if (scene.GetSrcObjectCount(KZemContainer::ClassId) > 0) WriteContainers(scene);
    WriteSceneInfo(scene.GetDocumentInfo());
    native::WritePoses(*mFile, objects, *this);
    native::WriteMaterials(*mFile, objects, *this);
    native::WriteDeformers(*mFile, objects, *this);
    native::WriteVideos(*mFile, objects, *this);
    native::WriteTextures(*mFile, objects, *this);
    native::WriteLayeredTextures(*mFile, objects, *this);
    native::WriteCaches(*mFile, objects, *this);
    WriteBindings(objects);
    native::WriteCollections(*mFile, objects, *this);
    native::WriteThumbnails(*mFile, objects, *this);
    native::WriteRigs(*mFile, scene, objects, *this);
    WriteGlobalSettings(scene.GetGlobalSettings());
}

void KZemWriterZem6Impl::WriteDocumentObjects(KZemDocument& document, const native::KObjectList& objects)
{
    WriteSceneInfo(document.GetDocumentInfo());
    native::WriteMaterials(*mFile, objects, *this);
    native::WriteVideos(*mFile, objects, *this);
    native::WriteTextures(*mFile, objects, *this);
    native::WriteLayeredTextures(*mFile, objects, *this);
    WriteBindings(objects);
    native::WriteCollections(*mFile, objects, *this);
    native::WriteThumbnails(*mFile, objects, *this);
    native::WriteObjectsOfClass<KZemNode>(objects, [&](KZemNode& node) { WriteModel(node); });
    WriteNodeAttributeObjects(document);
    native::WriteSceneParts(*mFile, objects, *this);
    if (document.GetSrcObjectCount(KZemContainer::ClassId) > 0) WriteContainers(document);
}

void KZemWriterZem6Impl::WriteBindings(const native::KObjectList& objects)
{
    native::WriteImplementations(*mFile, objects, *this);
    // Unlike `native::WriteBindingTables`, this also embeds the files that describe the shaders of the
    // tables.
    native::WriteObjectsOfClass<KZemBindingTable>(objects,
                                                  [&](KZemBindingTable& table) { WriteBindingTable(table); });
    native::WriteBindingOperators(*mFile, objects, *this);
}

// Reading.

kZemClassId Zem6ResolveClassId(const char* typeName, const char* subType, KZemSdkManager& manager)
{
    constexpr const char* kSceneEffect = "QMARSceneEffectDefinition";
    if (std::strcmp(typeName, kSceneEffect) == 0 || std::strcmp(typeName, "KZemSceneEffect") == 0) {
        const kZemClassId definition = manager.FindClass(kSceneEffect);
        if (KZemCanBuildClass(definition)) return definition;
    }
    return native::ResolveClassId(typeName, subType, manager, KZemTakeNodeContainer::ClassId);
}

namespace {

/// An object record whose block is open, and the data that is needed to read it.
struct KRecord : native::KObjectRecord {
    KZemReaderZem6Impl& mReader;
    KZemDocument& mDocument;
    const char* mFullName;
    const KTypeReadReferences& mReferences;
};

KZemObject* ReadPluginParameters(const KRecord& record)
{
    record.mReader.ReadPluginParameters(record.mFullName, record.mSubType);
    return nullptr;
}

KZemObject* ReadInformation(const KRecord& record)
{
    KZemDocumentInfo* info = native::ReadSceneInfo(*record.mReader.mFile, record.mSubType, record.mReader);
    if (info) record.mDocument.SetDocumentInfo(info);
    return nullptr;
}

KZemObject* ReadNode(const KRecord& record)
{
    auto* node = Zem6CreateOrCloneObject<KZemNode>(record.mName, record.mReference, record.mReader);
    if (!node) return nullptr;
    const char* subType = record.mSubType;
    // The oldest files contain no sub-types. Read their nodes as meshes, except for the camera switcher.
    if (!*subType) subType = std::strcmp(record.mName, "Camera Switcher") == 0 ? "CameraSwitcher" : "Mesh";
    record.mReader.ReadModel(*node, subType, record.mReferences);
    return node;
}

KZemObject* ReadAttribute(const KRecord& record)
{
    KZemObject* attribute = record.mReader.CreateNodeAttribute(record.mSubType, record.mName,
                                                               record.mFullName, record.mReference);
    if (attribute) record.mReader.ReadProperties(*attribute);
    return attribute;
}

KZemObject* ReadContainer(const KRecord& record)
{
    auto* container = Zem6CreateOrCloneObject<KZemContainer>(record.mName, record.mReference, record.mReader);
    if (container) record.mReader.ReadContainer(*container);
    return container;
}

KZemObject* ReadBindingTable(const KRecord& record)
{
    auto* table = Zem6CreateOrCloneObject<KZemBindingTable>(record.mName, record.mReference, record.mReader);
    if (table) record.mReader.ReadBindingTable(*table);
    return table;
}

KZemObject* ReadSceneEffect(const KRecord& record)
{
    const kZemClassId classId =
        Zem6ResolveClassId(record.mTypeName, record.mSubType, record.mReader.GetManager());
    return native::ReadGenericRecord(classId, record, record.mReader);
}

/// The object types for which version 6 needs special functions. `native::ReadObjectRecord` reads all others.
constexpr struct {
    const char* mTypeName;
    KZemObject* (*mRead)(const KRecord& record);
} kOwnTypes[] = {
    {"PluginParameters", ReadPluginParameters},
    {"SceneInfo", ReadInformation},
    {"Model", ReadNode},
    {"NodeAttribute", ReadAttribute},
    {"Container", ReadContainer},
    {"BindingTable", ReadBindingTable},
    {"QMARSceneEffectDefinition", ReadSceneEffect},
    {"KZemSceneEffect", ReadSceneEffect},
};

}  // namespace

bool KZemReaderZem6Impl::ReadObjectSection(KZemDocument& document, const KTypeNames& typeNames,
                                           const Zem6TypeReadReferences& references)
{
    const native::KReadBlock section(*mFile, "Objects");
    if (!section) return true;
    for (const KString& typeName : typeNames) {
        while (const native::KReadRecord record{*mFile, typeName}) {
            const KString fullName = ReadText(*mFile);
            const KString name = KZemObject::StripPrefix(fullName.Buffer());
            const KString subType = ReadText(*mFile);
            const KString referenceName = ReadText(*mFile) == kReferenceMark ? ReadText(*mFile) : KString();
            KZemObject* reference = FindReference(references, referenceName);
            mMissingOriginal = references.FindMissing(referenceName);
            if (const native::KReadBlock block{*mFile})
                ReadObject(document, typeName, subType, name, fullName, reference, references);
            NoteDamage();
        }
    }
    native::CheckObjectTypes(*mFile, typeNames);
    mMissingOriginal = nullptr;
    return true;
}

bool KZemReaderZem6Impl::ReadObject(KZemDocument& document, const char* typeName, const char* subType,
                                    const char* name, const char* fullName, KZemObject* reference,
                                    const Zem6TypeReadReferences& references)
{
    // Older files contain no sub-type for nested documents. Assume that the documents in a library are
    // libraries too.
    if (!*subType && document.Is(KZemLibrary::ClassId) &&
        std::string_view(fullName).rfind("Document::", 0) == 0)
        subType = native::kLibrarySubType;
    // A file can contain several materials with the same name. Read only the first one.
    if (std::strcmp(typeName, "Material") == 0 && FindObject(fullName)) return false;

    const native::KObjectRecord record = {typeName, subType, name, reference};
    const auto* own = std::find_if(std::begin(kOwnTypes), std::end(kOwnTypes), [typeName](const auto& row) {
        return std::strcmp(row.mTypeName, typeName) == 0;
    });
    KZemObject* object = own != std::end(kOwnTypes)
                             ? own->mRead({record, *this, document, fullName, references})
                             : native::ReadObjectRecord(*mFile, document, record, *this,
                                                        {mClusters, mCharacters, mExtractedImages});
    if (!object) return false;
    if (KZemNode* node = KZemCheckedCast<KZemNode>(object)) mNodes.push_back(node);
    if (KZemCluster* cluster = KZemCheckedCast<KZemCluster>(object)) mClusters.push_back(cluster);
    RegisterObject(fullName, object);
    document.ConnectSrcObject(object);
    return true;
}

KZemObject* KZemReaderZem6Impl::FindReference(const Zem6TypeReadReferences& references,
                                              const char* referenceName) const
{
    const auto* entry = references.GetReferenceInfo(referenceName);
    if (!entry) return nullptr;
    KZemObject* own = entry->mExternal ? nullptr : FindObject(entry->mObjectName.Buffer());
    return own ? own : entry->mObject;
}

KZemObject* KZemReaderZem6Impl::FindObject(std::string_view fullName) const
{
    return mObjectsByName.Find(std::string(fullName));
}

void KZemReaderZem6Impl::RegisterObject(const char* fullName, KZemObject* object)
{
    if (fullName && *fullName) mObjectsByName.Add(fullName, object);
}

void KZemReaderZem6Impl::UnregisterObject(const KZemObject* object)
{
    mObjectsByName.Remove(object);
}

}  // namespace zemsdk_vq_infra
