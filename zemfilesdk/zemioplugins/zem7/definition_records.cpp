// The section "Definitions": the type words of a file, their counts, and the templates of their classes.

#include <unordered_set>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kDefinitionsVersion = 100;

/// The classes that have a record writer, which serves their descendants too, and the name of its records.
/// A class stands before its ancestors. The empty name: it has no record in "Objects".
const struct {
    const char* mClass;
    const char* mRecord;
} kRecordWriters[] = {
    {"KZemNode", "Model"},
    {"KZemGeometryBase", "Geometry"},
    {"KZemNodeAttribute", "NodeAttribute"},
    {"KZemGeometryWeightedMap", "GeometryWeightedMap"},
    {"KZemSurfaceMaterial", "Material"},
    {"KZemLayeredTexture", "LayeredTexture"},
    {"KZemTexture", "Texture"},
    {"KZemVideo", "Video"},
    {"KZemThumbnail", "Thumbnail"},
    {"KZemImplementation", "Implementation"},
    {"KZemBindingTable", "BindingTable"},
    {"KZemBindingOperator", "BindingOperator"},
    {"KZemCache", "Cache"},
    {"KZemSkin", "Deformer"},
    {"KZemCluster", "Deformer"},
    {"KZemVertexCacheDeformer", "Deformer"},
    {"KZemConstraint", "Constraint"},
    {"KZemCharacterPose", "Pose"},
    {"KZemPose", "Pose"},
    {"KZemControlSetPlug", "ControlSetPlug"},
    {"KZemGenericNode", "GenericNode"},
    {"KZemGlobalSettings", "GlobalSettings"},
    {"KZemAnimStack", "AnimationStack"},
    {"KZemAnimLayer", "AnimationLayer"},
    {"KZemAnimCurveNode", "AnimationCurveNode"},
    {"KZemAnimCurve", "AnimationCurve"},
    {"KZemDocumentInfo", ""},
    {"KZemCollection", ""},
};

const char* FindRecordName(const KZemSdkManager& manager, const kZemClassId& classId)
{
    for (const auto& row : kRecordWriters) {
        if (classId.Is(manager.FindClass(row.mClass))) return row.mRecord;
    }
    return nullptr;
}

}  // namespace

// Writing.

KTypeDefinition& KZemWriterZem7Impl::DeclareType(const char* typeName, const kZemClassId& classId)
{
    auto found = mDefinitionOfName.find(typeName);
    if (found == mDefinitionOfName.end()) {
        found = mDefinitionOfName.emplace(typeName, mDefinitions.size()).first;
        mDefinitions.push_back({typeName, classId});
    }
    return mDefinitions[found->second];
}

void KZemWriterZem7Impl::AddTypeDefinition(const char* typeName, const kZemClassId& classId)
{
    if (!typeName || !*typeName) return;
    ++DeclareType(typeName, classId).mCount;
    ++mObjectCount;
    const auto [entry, isNew] = mRecordNames.try_emplace(classId.GetClassIdInfo(), nullptr);
    if (isNew) entry->second = FindRecordName(mManager, classId);
}

const KTypeDefinition* KZemWriterZem7Impl::FindTypeDefinition(const char* typeName) const
{
    const auto found = mDefinitionOfName.find(std::string_view(typeName ? typeName : ""));
    return found != mDefinitionOfName.end() ? &mDefinitions[found->second] : nullptr;
}

bool KZemWriterZem7Impl::IsGenericObject(const KZemObject& object) const
{
    const auto found = mRecordNames.find(object.GetRuntimeClassId().GetClassIdInfo());
    return found != mRecordNames.end() && !found->second &&
           !object.GetObjectFlags(KZemObject::eObjectNotSaved);
}

void KZemWriterZem7Impl::CollectTypeDefinitions(KZemDocument& document)
{
    // Documents that were read from a file may nest deeply, or in a circle.
    std::vector<std::pair<KZemObject*, int>> open = {{&document, 0}};
    std::unordered_set<const KZemObject*> entered = {&document};
    while (!open.empty()) {
        KZemObject* object = open.back().first->GetSrcObject(open.back().second++);
        if (!object) {
            open.pop_back();
        } else if (object == mRootNode || object->GetObjectFlags(KZemObject::eObjectNotSaved)) {
            continue;
        } else if (!object->Is(KZemDocument::ClassId)) {
            const kZemClassId classId = object->GetRuntimeClassId();
            AddTypeDefinition(classId.GetZemFileTypeName(true), classId);
        } else if (entered.insert(object).second) {
            open.emplace_back(object, 0);
        }
    }
}

void KZemWriterZem7Impl::MarkTypeDefinitions()
{
    const kZemClassId globalSettings = mManager.FindClass("KZemGlobalSettings");
    for (KTypeDefinition& definition : mDefinitions) {
        const kZemClassId& classId = definition.mClassId;
        definition.mHasTemplate = classId.IsValid() && !classId.Is(KZemDocumentInfo::ClassId) &&
                                  !classId.Is(globalSettings) && !classId.Is(KZemDocument::ClassId);
    }
}

void KZemWriterZem7Impl::WriteDefinitions(KZemDocument* document)
{
    if (!document) return;
    mDefinitions.clear();
    mDefinitionOfName.clear();
    mRecordNames.clear();
    mObjectCount = 0;
    CollectTypeDefinitions(*document);

    // Records are read only under a declared word, and not every class is counted under that of its records:
    // clusters are counted as "SubDeformer". The rows give the order, so that it is the same in every run.
    for (const auto& row : kRecordWriters) {
        const auto isOfRow = [&](const auto& entry) { return entry.second == row.mRecord; };
        if (*row.mRecord && std::any_of(mRecordNames.begin(), mRecordNames.end(), isOfRow))
            DeclareType(row.mRecord, kZemClassId());
    }
    MarkTypeDefinitions();

    WriteBanner(" Object definitions");
    const native::KWriteBlock section(*mFile, "Definitions");
    mFile->FieldWriteI("Version", kDefinitionsVersion);
    mFile->FieldWriteI("Count", mObjectCount);
    for (const KTypeDefinition& definition : mDefinitions) {
        const native::KWriteRecord record(*mFile, "ObjectType");
        mFile->FieldWriteS(definition.mTypeName);
        const native::KWriteBlock block(*mFile);
        mFile->FieldWriteI("Count", definition.mCount);
        if (definition.mHasTemplate) WritePropertyTemplate(definition.mClassId);
    }
}

void KZemWriterZem7Impl::WritePropertyTemplate(kZemClassId classId)
{
    const KZemPropertyHandle* handle = classId.GetRootClassDefaultPropertyHandle();
    const KZemProperty defaults = handle ? *handle : KZemPropertyHandle();
    KZemProperty property = defaults.GetFirstDescendent();
    if (!property.IsValid()) return;

    const native::KWriteRecord record(*mFile, "PropertyTemplate");
    mFile->FieldWriteS(classId.GetName());
    const native::KWriteBlock block(*mFile);
    const native::KWriteBlock properties(*mFile, "Properties70");
    for (; property.IsValid(); property = defaults.GetNextDescendent(property)) WriteProperty(property);
}

// Reading.

bool KZemReaderZem7Impl::ReadDefinitions(KTypeNames& typeNames)
{
    const native::KReadBlock section(*mFile, "Definitions");
    if (!section) return true;

    std::unordered_set<std::string> known;
    for (const KString& typeName : typeNames) known.insert(typeName.Buffer());
    while (const native::KReadRecord objectType{*mFile, "ObjectType"}) {
        const char* typeName = mFile->FieldReadS();
        if (!known.insert(typeName).second) continue;
        typeNames.emplace_back(typeName);

        const native::KReadBlock templates(*mFile);
        if (!templates) continue;
        while (const native::KReadRecord record{*mFile, "PropertyTemplate"}) {
            const kZemClassId classId = mManager.FindClass(mFile->FieldReadS());
            if (!classId || mTemplates.Contains(classId)) continue;
            const native::KReadBlock block(*mFile);
            if (!block) continue;

            const KString name = KString(classId.GetName()) + "_TemplateObject";
            KZemPlug* made = mManager.CreateClass(classId, name);
            if (KZemObject* object = KZemCheckedCast<KZemObject>(made)) {
                ReadProperties70(*object);
                mTemplates.Add(classId, object);
            } else if (made) {
                made->Destroy();
            }
        }
    }
    return true;
}

}  // namespace zemsdk_vq_infra
