/*
 * Collects one line for each object or take that would be lost, and adds them to the message under
 * a single heading. A table decides which classes count, and whether an outer scene saves them.
 * Members of the documents are checked first, then the takes.
 */
#include "zemfilesdk/zemioplugins/native/scene_only_objects_p.h"

#include <string>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/character_pose.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/native/take_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

const struct {
    const kZemClassId& mClassId;
    const char* mKind;
    /// Whether files also keep objects of this class in documents that are nested in a scene.
    bool mIsKeptInScene;
} kSceneOnly[] = {
    {KZemSkin::ClassId, "skin", false},          {KZemVertexCacheDeformer::ClassId, "vertex cache", false},
    {KZemPose::ClassId, "pose", false},          {KZemCharacterPose::ClassId, "character pose", false},
    {KZemCharacter::ClassId, "character", true},
};

}  // namespace

void ReportSceneOnlyObjects(KZemDocument& document, KString& message)
{
    // Describes the outermost document, not the holder in the loop below, because the outermost
    // one decides whether characters and takes are kept.
    const bool isScene = KZemCheckedCast<KZemScene>(&document) != nullptr;
    std::string lines;
    const auto add = [&lines](const char* kind, const char* name) {
        lines.append("\n    ").append(kind).append(" ").append(name);
    };
    for (const KZemDocument* holder : GetDocumentsWithin(document)) {
        // Don't search scenes, because they keep all their objects.
        if (KZemCheckedCast<KZemScene>(holder)) continue;
        for (int i = 0; const KZemObject* member = holder->GetMember(i); ++i) {
            if (member->GetObjectFlags(KZemObject::eObjectNotSaved)) continue;
            for (const auto& row : kSceneOnly) {
                // In a document nested in a scene, a character gives !(true && true) and is
                // skipped, but a skin gives !(true && false) and is listed. Without an outer
                // scene, both are listed.
                if (member->Is(row.mClassId) && !(isScene && row.mIsKeptInScene))
                    add(row.mKind, member->GetName());
            }
        }
    }
    if (!isScene) {
        for (const KZemTakeInfo* take : ListWrittenTakes(document)) add("take", take->mName);
    }
    // Text that is already in the message stays in front of the warning.
    if (!lines.empty())
        message +=
            ("These can only be saved with a scene, and will be missing when the file is read:" + lines +
             "\n")
                .c_str();
}

}  // namespace zemsdk_vq_infra::native
