// The frame of the records in "Objects": their headers, their ids, and the class and the body of each type.

#include <algorithm>
#include <cstring>

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/attributes/cache.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/subdiv.h"
#include "zemfilesdk/attributes/trim_nurbs_surface.h"
#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/binding/binding_table_base.h"
#include "zemfilesdk/shading/images/thumbnail.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/layered_texture.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/animation_records_p.h"
#include "zemfilesdk/zemioplugins/native/object_creation_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/native/thumbnail_records_p.h"
#include "zemfilesdk/zemioplugins/native/weighted_map_records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int64_t kRootNodeId = 0;
constexpr const char* kReferenceMark = "ReferenceTo";
constexpr const char* kDocumentMark = "Doc";

/// Bodies look up the objects of the first types; those of the last may need any other.
constexpr const char* kFirstTypes[] = {"NodeAttribute", "Model", "Material", "Texture", "Video"};
constexpr const char* kLastTypes[] = {"Constraint", "TimelineX", "TimelineXTrack", "Clip", "Folder"};

struct KObjectType;

/// A record whose block is open.
struct KRecord {
    KZemReaderZem7Impl& mReader;
    const KObjectType& mType;
    KZemDocument& mDocument;
    const char* mTypeName;
    const char* mSubType;
    const char* mName;
    int64_t mId;
    KZemObject* mReference;
};

enum EPlace { eAnyDocument, eSceneOnly };

struct KObjectType {
    /// Null stands for any.
    const char* mTypeName;
    const char* mSubType;
    EPlace mPlace;
    /// The class to make; for unknown types, the base of their runtime classes.
    const char* mClass;
    /// Makes the object and reads its body; answers what is to be registered.
    KZemObject* (*mRead)(const KRecord& record);
    const char* mClassHint = "";
};

kZemClassId GetClass(const KRecord& record)
{
    return record.mReader.mManager.FindClass(record.mType.mClass);
}

KZemObject* Create(const KRecord& record)
{
    return native::CreateOrCloneObject(GetClass(record), record.mName, record.mReference, record.mReader,
                                       record.mType.mClassHint);
}

KZemObject* Skip(const KRecord&)
{
    return nullptr;
}

KZemObject* ReadPlain(const KRecord& record)
{
    KZemObject* object = Create(record);
    if (object) record.mReader.ReadProperties(*object);
    return object;
}

template <class T, void (*ReadBody)(KZem&, T&, RecordReadForm&)>
KZemObject* Read(const KRecord& record)
{
    T* object = KZemCheckedCast<T>(Create(record));
    if (object) ReadBody(*record.mReader.mFile, *object, record.mReader);
    return object;
}

KZemObject* ReadUnknown(const KRecord& record)
{
    KZemReaderZem7Impl& reader = record.mReader;
    const kZemClassId classId =
        native::ResolveClassId(record.mTypeName, record.mSubType, reader.mManager, GetClass(record));
    KZemObject* object = native::Zem7CreateOrCloneByClassId(classId, record.mName, record.mReference, reader);
    if (object) reader.ReadProperties(*object);
    return object;
}

KZemObject* ReadAttribute(const KRecord& record)
{
    return record.mReader.ReadNodeAttribute(record.mSubType, record.mName, record.mId, record.mReference);
}

KZemObject* ReadMesh(const KRecord& record)
{
    KZemMesh* mesh = KZemCheckedCast<KZemMesh>(ReadPlain(record));
    if (!mesh) return nullptr;
    record.mReader.ReadMesh(*mesh);
    record.mReader.ReadLinks(*mesh);
    record.mReader.ReadShapes(*mesh);
    return mesh;
}

/// One that fails a check stays, with what could be read.
template <class T, bool (KZemReaderZem7Impl::*ReadBody)(T&)>
KZemObject* ReadChecked(const KRecord& record)
{
    T* geometry = KZemCheckedCast<T>(Create(record));
    if (geometry) (record.mReader.*ReadBody)(*geometry);
    return geometry;
}

template <class T, void (*ReadBody)(KZem&, T&, RecordReadForm&)>
KZemObject* ReadAfterProperties(const KRecord& record)
{
    T* geometry = KZemCheckedCast<T>(ReadPlain(record));
    if (geometry) ReadBody(*record.mReader.mFile, *geometry, record.mReader);
    return geometry;
}

KZemObject* ReadMaterial(const KRecord& record)
{
    if (record.mReader.mObjectsById.count(record.mId)) return nullptr;
    return record.mReader.ReadMaterial(record.mName, record.mSubType,
                                       KZemCheckedCast<KZemSurfaceMaterial>(record.mReference));
}

KZemObject* ReadVideo(const KRecord& record)
{
    KZemVideo* video = KZemCheckedCast<KZemVideo>(Create(record));
    if (video) record.mReader.ReadVideo(*video);
    return video;
}

KZemObject* ReadPose(const KRecord& record)
{
    KZemPose* pose = native::Zem7CreateOrCloneObject<KZemPose>(record.mName, nullptr, record.mReader);
    if (!pose) return nullptr;
    pose->SetIsBindPose(std::strcmp(record.mSubType, "BindPose") == 0);
    record.mReader.ReadPose(*pose);
    return pose;
}

/// For the classes that are never cloned.
KRecord WithoutReference(KRecord record)
{
    record.mReference = nullptr;
    return record;
}

KZemObject* ReadNew(const KRecord& record)
{
    return ReadPlain(WithoutReference(record));
}

KZemObject* ReadCharacter(const KRecord& record)
{
    KZemCharacter* character = KZemCheckedCast<KZemCharacter>(Create(WithoutReference(record)));
    if (!character) return nullptr;
    record.mReader.ReadCharacter(*character);
    record.mReader.mCharacters.push_back(character);
    return character;
}

KZemObject* ReadConstraint(const KRecord& record)
{
    KZemReaderZem7Impl& reader = record.mReader;
    const kZemClassId classId = reader.mManager.FindZemFileClass(record.mTypeName, record.mSubType);
    if (!classId.Is(KZemConstraint::ClassId) || !KZemCanBuildClass(classId)) return ReadUnknown(record);

    KZemObject* object = native::Zem7CreateOrCloneByClassId(classId, record.mName, nullptr, reader);
    KZemConstraint* constraint = KZemCheckedCast<KZemConstraint>(object);
    if (constraint && reader.ReadConstraint(*constraint)) return constraint;
    if (object) object->Destroy();
    return constraint ? nullptr : ReadUnknown(record);
}

KZemObject* ReadSettings(const KRecord& record)
{
    KZemGlobalSettings& settings = KZemCheckedCast<KZemScene>(&record.mDocument)->GetGlobalSettings();
    native::ReadGlobalSettings(*record.mReader.mFile, settings, record.mReader);
    return nullptr;
}

/// The first row that fits counts. A row without a reader, or whose class can't be built, goes the way of the
/// unknown types, which keeps the properties.
// clang-format off
const KObjectType kObjectTypes[] = {
    {"Model",              nullptr,               eAnyDocument, "KZemNode",                Read<KZemNode, native::ReadModel>},
    {"NodeAttribute",      nullptr,               eAnyDocument, "KZemNodeAttribute",       ReadAttribute},
    {"AnimationCurve",     nullptr,               eAnyDocument, "KZemAnimCurveKFCurve",    Read<KZemAnimCurve, native::ReadAnimCurve>},
    {"AnimationCurveNode", nullptr,               eAnyDocument, "KZemAnimCurveNode",       ReadPlain},
    {"AnimationLayer",     nullptr,               eAnyDocument, "KZemAnimLayer",           ReadPlain},
    {"AnimationStack",     nullptr,               eAnyDocument, "KZemAnimStack",           Read<KZemAnimStack, native::ReadAnimStack>},
    {"Geometry",           "Mesh",                eAnyDocument, "KZemMesh",                ReadMesh},
    {"Geometry",           "Nurb",                eAnyDocument, "KZemNurb",                ReadChecked<KZemNurb, &KZemReaderZem7Impl::ReadNurb>},
    {"Geometry",           "NurbsSurface",        eAnyDocument, "KZemNurbsSurface",        ReadChecked<KZemNurbsSurface, &KZemReaderZem7Impl::ReadNurbsSurface>},
    {"Geometry",           "Patch",               eAnyDocument, "KZemPatch",               ReadChecked<KZemPatch, &KZemReaderZem7Impl::ReadPatch>},
    {"Geometry",           "NurbsCurve",          eAnyDocument, "KZemNurbsCurve",          ReadChecked<KZemNurbsCurve, &KZemReaderZem7Impl::ReadNurbsCurve>},
    {"Geometry",           "TrimNurbsSurface",    eAnyDocument, "KZemTrimNurbsSurface",    ReadAfterProperties<KZemTrimNurbsSurface, native::ReadTrimNurbsSurface>},
    {"Geometry",           "Boundary",            eAnyDocument, "KZemBoundary",            ReadPlain},
    {"Geometry",           "Subdiv",              eAnyDocument, "KZemSubdiv",              ReadAfterProperties<KZemSubdiv, native::ReadSubdiv>},
    {"Geometry",           nullptr,               eAnyDocument, "KZemGeometry",            ReadUnknown},
    {"GeometryWeightedMap", nullptr,              eAnyDocument, "KZemGeometryWeightedMap", Read<KZemGeometryWeightedMap, native::ReadGeometryWeightedMap>},
    {"Material",           nullptr,               eAnyDocument, "KZemSurfaceMaterial",     ReadMaterial},
    {"Texture",            nullptr,               eAnyDocument, "KZemTexture",             Read<KZemTexture, native::ReadTexture>, "QMARTextureDefinition"},
    {"Thumbnail",          nullptr,               eAnyDocument, "KZemThumbnail",           Read<KZemThumbnail, native::ReadThumbnail>},
    {"Video",              nullptr,               eAnyDocument, "KZemVideo",               ReadVideo},
    {"Deformer",           "Skin",                eSceneOnly,   "KZemSkin",                Read<KZemSkin, native::ReadSkin>},
    {"Deformer",           "Cluster",             eSceneOnly,   "KZemCluster",             Read<KZemCluster, native::ReadCluster>},
    {"Deformer",           "VertexCacheDeformer", eSceneOnly,   "KZemVertexCacheDeformer", ReadPlain},
    {"Deformer",           nullptr,               eSceneOnly,   "KZemTakeNodeContainer",   ReadUnknown},
    {"Deformer",           nullptr,               eAnyDocument, nullptr,                   Skip},
    {"Pose",               "CharacterPose",       eSceneOnly,   "KZemCharacterPose",       nullptr},
    {"Pose",               "BindPose",            eSceneOnly,   "KZemPose",                ReadPose},
    {"Pose",               "RestPose",            eSceneOnly,   "KZemPose",                ReadPose},
    {"Pose",               nullptr,               eAnyDocument, nullptr,                   Skip},
    {"GenericNode",        nullptr,               eAnyDocument, "KZemGenericNode",         ReadNew},
    {"Constraint",         "Character",           eAnyDocument, "KZemCharacter",           ReadCharacter},
    {"Constraint",         nullptr,               eAnyDocument, "KZemTakeNodeContainer",   ReadConstraint},
    {"ControlSetPlug",     "ControlSetPlug",      eSceneOnly,   "KZemControlSetPlug",      ReadNew},
    {"ControlSetPlug",     nullptr,               eSceneOnly,   nullptr,                   Skip},
    {"Cache",              nullptr,               eSceneOnly,   "KZemCache",               Read<KZemCache, native::ReadCache>},
    {"GlobalSettings",     nullptr,               eSceneOnly,   nullptr,                   ReadSettings},
    {"SceneInfo",          nullptr,               eAnyDocument, nullptr,                   Skip},
    {"ExposureControl",    nullptr,               eAnyDocument, "KZemExposureControl",     ReadPlain},
    {"Implementation",     nullptr,               eAnyDocument, "KZemImplementation",      ReadPlain},
    {"BindingTable",       nullptr,               eAnyDocument, "KZemBindingTable",        Read<KZemBindingTableBase, native::ReadBindingTable>},
    {"BindingOperator",    nullptr,               eAnyDocument, "KZemBindingOperator",     Read<KZemBindingTableBase, native::ReadBindingTable>},
    {"Collection",         nullptr,               eAnyDocument, "KZemCollection",          ReadPlain},
    {"Document",           nullptr,               eAnyDocument, "KZemDocument",            ReadPlain},
    {"LayeredTexture",     nullptr,               eAnyDocument, "KZemLayeredTexture",      Read<KZemLayeredTexture, native::ReadLayeredTexture>},
    {"ObjectMetaData",     nullptr,               eAnyDocument, "KZemObjectMetaData",      ReadPlain},
};
// clang-format on

const KObjectType kUnknownType = {nullptr, nullptr, eAnyDocument, "KZemTakeNodeContainer", ReadUnknown};

const KObjectType& FindObjectType(const char* typeName, const char* subType, const KZemDocument& document)
{
    bool isUnknown = false;
    for (const KObjectType& row : kObjectTypes) {
        if (std::strcmp(row.mTypeName, typeName) != 0) continue;
        if (row.mSubType && std::strcmp(row.mSubType, subType) != 0) continue;
        if (row.mPlace == eSceneOnly && !document.Is(KZemScene::ClassId)) continue;
        if (isUnknown && row.mRead != ReadUnknown) continue;
        if (row.mRead &&
            (!row.mClass || KZemCanBuildClass(document.GetZemSdkManager()->FindClass(row.mClass))))
            return row;
        isUnknown = true;
    }
    return kUnknownType;
}

/// The next value of a header, which may end at any place.
KString ReadText(KZem& file)
{
    return file.FieldReadGetRemain() > 0 ? file.FieldReadS() : "";
}

int64_t ReadId(KZem& file)
{
    return file.FieldReadGetRemain() > 0 ? file.FieldReadLL() : 0;
}

}  // namespace

// Writing.

int64_t KZemWriterZem7Impl::GetObjectId(const KZemObject* object) const
{
    return object == mRootNode ? kRootNodeId : int64_t(reinterpret_cast<intptr_t>(object));
}

bool KZemWriterZem7Impl::WriteObjectHeader(KZemObject& object, const char* typeName, const char* subType)
{
    if (!typeName || !*typeName || !subType) return false;

    const KString prefix = object.GetNameSpacePrefix();
    mFile->FieldWriteBegin(typeName);
    mFile->FieldWriteLL(GetObjectId(&object));
    mFile->FieldWriteS(prefix.IsEmpty() ? native::GuardName(object.GetName()) : prefix + object.GetName());
    mFile->FieldWriteS(subType);
    if (const KZemObject* reference = GetWrittenReference(object)) {
        mFile->FieldWriteS(kReferenceMark);
        mFile->FieldWriteS(mReferences.at(reference));
    }
    if (const KZemDocument* document = object.GetDocument(); document != mDocument) {
        mFile->FieldWriteS(kDocumentMark);
        mFile->FieldWriteLL(GetObjectId(document));
    }
    return true;
}

bool KZemWriterZem7Impl::WriteObjectHeaderWithTypeName(KZemObject& object, const char* typeName)
{
    return WriteObjectHeader(object, typeName, object.GetTypeName());
}

void KZemWriterZem7Impl::WriteModel(KZemNode& node)
{
    WriteRecord(node, "Model", node.GetTypeName(), [&] { native::WriteModel(*mFile, node, *this); });
}

void KZemWriterZem7Impl::WriteNodeAttribute(KZemNodeAttribute& attribute)
{
    const KZemNodeAttribute::EAttributeType type = attribute.GetAttributeType();
    // Shapes travel in the record of their geometry.
    if (type == KZemNodeAttribute::eShape) return;
    const native::KAttributeRecordNames names = native::GetAttributeRecordNames(attribute);
    WriteRecord(attribute, names.mTypeName, names.mSubType, [&] {
        WriteProperties(attribute);
        if (type != KZemNodeAttribute::eUnidentified)
            native::WriteAttributeContent(*mFile, attribute, *this);
    });
}

void KZemWriterZem7Impl::WriteMaterial(KZemSurfaceMaterial& material)
{
    WriteRecord(material, "Material", material.GetTypeName(),
                [&] { native::WriteMaterial(*mFile, material, *this); });
}

void KZemWriterZem7Impl::WriteTexture(KZemTexture& texture)
{
    WriteRecord(texture, "Texture", texture.GetTypeName(),
                [&] { native::WriteTexture(*mFile, texture, *this); });
}

void KZemWriterZem7Impl::WriteConstraint(KZemConstraint& constraint, const KZemScene& scene)
{
    WriteRecord(constraint, "Constraint", constraint.GetTypeName(),
                [&] { native::WriteConstraint(*mFile, constraint, scene, *this); });
}

// Reading.

void KZemReaderZem7Impl::OrderObjectTypes(KTypeNames& typeNames)
{
    const auto rank = [](const KString& typeName) {
        const auto isType = [&](const char* word) { return typeName == word; };
        const auto first = std::find_if(std::begin(kFirstTypes), std::end(kFirstTypes), isType);
        const auto last = std::find_if(std::begin(kLastTypes), std::end(kLastTypes), isType);
        return last != std::end(kLastTypes) ? 1 + (last - kLastTypes) : first - std::end(kFirstTypes);
    };
    std::stable_sort(typeNames.begin(), typeNames.end(),
                     [&](const KString& a, const KString& b) { return rank(a) < rank(b); });
}

KZemObject* KZemReaderZem7Impl::FindReference(const KTypeReadReferences& references, const char* name) const
{
    const KTypeReadReferences::KEntry* entry = references.Find(name);
    if (!entry) return nullptr;
    KZemObject* own = entry->mExternal ? nullptr : GetObjectFromId(entry->mObjectId);
    return own ? own : entry->mObject;
}

bool KZemReaderZem7Impl::ReadObjectsSection(KZemDocument& document, KTypeNames& typeNames,
                                            const KTypeReadReferences& references)
{
    const native::KReadBlock section(*mFile, "Objects");
    if (!section) return true;

    OrderObjectTypes(typeNames);
    for (const KString& typeName : typeNames) {
        while (const native::KReadRecord record{*mFile, typeName}) {
            const int64_t id = ReadId(*mFile);
            const KString name = KZemObject::StripPrefix(ReadText(*mFile).Buffer());
            const KString subType = ReadText(*mFile);

            KString mark = ReadText(*mFile);
            KZemObject* reference =
                mark == kReferenceMark ? FindReference(references, ReadText(*mFile)) : nullptr;
            if (!mark.IsEmpty() && mark != kDocumentMark) mark = ReadText(*mFile);
            KZemDocument* owner = mark == kDocumentMark
                                      ? KZemCheckedCast<KZemDocument>(GetObjectFromId(ReadId(*mFile)))
                                      : nullptr;

            if (const native::KReadBlock block{*mFile})
                ReadObject(owner ? *owner : document, typeName, subType, name, id, reference);
            else if (mError.GetLastErrorID() == KZemReader::eFileCorrupted)
                return false;
        }
    }
    return true;
}

void KZemReaderZem7Impl::ReadObject(KZemDocument& document, const char* typeName, const char* subType,
                                    const char* name, int64_t id, KZemObject* reference)
{
    const KObjectType& type = FindObjectType(typeName, subType, document);
    KZemObject* object = type.mRead({*this, type, document, typeName, subType, name, id, reference});
    if (!object) return;
    if (KZemNode* node = KZemCheckedCast<KZemNode>(object)) mNodes.push_back(node);
    if (KZemCluster* cluster = KZemCheckedCast<KZemCluster>(object)) mClusters.push_back(cluster);
    RegisterObject(id, object, &document);
}

void KZemReaderZem7Impl::RegisterObjectId(int64_t id, KZemObject* object)
{
    if (!object) return;
    mObjectsById.try_emplace(id, object);
    mIdsByObject.try_emplace(object, id);
}

void KZemReaderZem7Impl::RegisterObject(int64_t id, KZemObject* object, KZemDocument* document)
{
    RegisterObjectId(id, object);
    if (object && document) document->ConnectSrcObject(object);
}

void KZemReaderZem7Impl::UnregisterObject(const KZemObject* object)
{
    const auto found = mIdsByObject.find(object);
    if (found == mIdsByObject.end()) return;
    // The id may belong to an earlier record.
    const auto owner = mObjectsById.find(found->second);
    if (owner != mObjectsById.end() && owner->second == object) mObjectsById.erase(owner);
    mIdsByObject.erase(found);
}

KZemObject* KZemReaderZem7Impl::GetObjectFromId(int64_t id) const
{
    if (id == kRootNodeId && mScene) return mScene->GetRootNode();
    const auto found = mObjectsById.find(id);
    return found != mObjectsById.end() ? found->second : nullptr;
}

}  // namespace zemsdk_vq_infra
