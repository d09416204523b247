#include "zemfilesdk/zemioplugins/native/type_definitions_p.h"

#include <algorithm>
#include <cstring>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/scene/global_settings.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr KRecordWriter kRecordWriters[] = {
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

}  // namespace

void KTypeDefinitions::Clear()
{
    mTypes.clear();
    mPlaces.clear();
    mRecordNames.clear();
    mObjectCount = 0;
}

KTypeDefinition& KTypeDefinitions::Declare(const char* typeName, const kZemClassId& classId)
{
    const auto [place, isNew] = mPlaces.try_emplace(typeName, mTypes.size());
    if (isNew) mTypes.push_back({typeName, classId});
    return mTypes[place->second];
}

const char* KTypeDefinitions::FindRecordName(const kZemClassId& classId) const
{
    for (kZemClassId id = classId; id.IsValid(); id = id.GetParent()) {
        const auto serves = [&](const KRecordWriter& row) {
            return std::strcmp(row.mClass, id.GetName()) == 0;
        };
        const auto own = std::find_if(mOwnWriters.begin(), mOwnWriters.end(), serves);
        if (own != mOwnWriters.end()) return own->mRecord;
        const auto* common = std::find_if(std::begin(kRecordWriters), std::end(kRecordWriters), serves);
        if (common != std::end(kRecordWriters)) return common->mRecord;
    }
    return nullptr;
}

void KTypeDefinitions::AddObject(const KZemObject& object)
{
    const kZemClassId classId = object.GetRuntimeClassId();
    AddType(classId.GetZemFileTypeName(true), classId);
}

void KTypeDefinitions::AddType(const char* typeName, const kZemClassId& classId)
{
    if (!typeName || !*typeName) return;
    ++Declare(typeName, classId).mCount;
    ++mObjectCount;
    const auto [entry, isNew] = mRecordNames.try_emplace(classId.GetClassIdInfo(), nullptr);
    if (isNew) entry->second = FindRecordName(classId);
}

void KTypeDefinitions::DeclareRecordNames()
{
    // The rows give the order, so that it is the same in every run.
    std::vector<KRecordWriter> rows = mOwnWriters;
    rows.insert(rows.end(), std::begin(kRecordWriters), std::end(kRecordWriters));
    for (const KRecordWriter& row : rows) {
        const auto isOfRow = [&](const auto& entry) { return entry.second == row.mRecord; };
        if (*row.mRecord && std::any_of(mRecordNames.begin(), mRecordNames.end(), isOfRow))
            Declare(row.mRecord, kZemClassId());
    }
}

void KTypeDefinitions::MarkTemplates()
{
    for (KTypeDefinition& definition : mTypes) {
        const kZemClassId& classId = definition.mClassId;
        definition.mHasTemplate = classId.IsValid() && !classId.Is(KZemDocumentInfo::ClassId) &&
                                  !classId.Is(KZemGlobalSettings::ClassId) &&
                                  !classId.Is(KZemDocument::ClassId);
    }
}

void KTypeDefinitions::MoveTypeTo(const char* typeName, int position)
{
    const auto found = mPlaces.find(std::string_view(typeName));
    if (found == mPlaces.end()) return;
    const KTypeDefinition moved = mTypes[found->second];
    mTypes.erase(mTypes.begin() + found->second);
    const bool isInside = position >= 0 && size_t(position) < mTypes.size();
    mTypes.insert(isInside ? mTypes.begin() + position : mTypes.end(), moved);
    for (size_t i = 0; i < mTypes.size(); ++i) mPlaces[mTypes[i].mTypeName.Buffer()] = i;
}

const KTypeDefinition* KTypeDefinitions::Find(const char* typeName) const
{
    const auto found = mPlaces.find(std::string_view(typeName ? typeName : ""));
    return found != mPlaces.end() ? &mTypes[found->second] : nullptr;
}

const char* KTypeDefinitions::GetRecordName(const kZemClassId& classId) const
{
    const auto found = mRecordNames.find(classId.GetClassIdInfo());
    return found != mRecordNames.end() ? found->second : nullptr;
}

bool KTypeDefinitions::IsGeneric(const KZemObject& object) const
{
    const auto found = mRecordNames.find(object.GetRuntimeClassId().GetClassIdInfo());
    return found != mRecordNames.end() && !found->second &&
           !object.GetObjectFlags(KZemObject::eObjectNotSaved);
}

}  // namespace zemsdk_vq_infra::native
