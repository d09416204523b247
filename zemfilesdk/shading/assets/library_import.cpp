// Moving assets from one library into another.

#include <set>
#include <vector>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/fileio/safe_path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/assets/media_names_p.h"
#include "zemfilesdk/shading/assets/xref_copy.h"
#include "zemfilesdk/shading/images/video.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kToTheLeaves = 255;

/// The document and all that it lies in.
std::set<const KZemObject*> GetAncestors(const KZemDocument* document)
{
    std::set<const KZemObject*> way;
    while (document && way.insert(document).second) document = document->GetDocument();
    return way;
}

}  // namespace

bool KZemLibrary::ImportAssets(KZemLibrary* source)
{
    return ImportAssets(source, GetAssetCriteriaFilter());
}

bool KZemLibrary::ImportAssets(KZemLibrary* source, const KZemCriteria& criteria)
{
    if (!source) return false;
    if (source->GetSrcObjectCount(criteria) == 0) return true;
    // Connecting an asset where it is and then disconnecting it would lose it.
    if (source == this) return false;

    const KZemDocumentInfo* info = GetDocumentInfo();
    const KString file = info ? KZemGet<KString>(info->mSrcDocumentUrl) : KString();
    if (!file.IsEmpty()) KZemGatherMediaNames(*source);
    // A library can't move into itself.
    const std::set<const KZemObject*> staying = GetAncestors(this);
    KSet2<KZemObject*> moving;
    for (int i = 0; KZemObject* asset = source->GetSrcObject(criteria, i); ++i) {
        if (staying.count(asset)) continue;
        moving.Insert(asset);
        KZemDependenciesHelper::AddDependents(moving, asset, GetAssetDependentsFilter(), kToTheLeaves);
    }

    auto* processor =
        file.IsEmpty() ? nullptr : KZemProcessorXRefCopyUserLibrary::Create(GetZemSdkManager(), "");
    if (processor) {
        const KString folder = ChangeFileExtension(file, kZemMediaExtension);
        // A link gives way to a folder of the library's own.
        if (KZemLeadsThroughLink(folder)) platform::DeleteFile(folder.Buffer());
        processor->mOutputDirectory.Set(folder);
        processor->mCopyExternalAssets.Set(false);
        KDir().Create(folder);
        // An asset takes its textures into the new document at once, where their relative names lead nowhere.
        processor->ProcessImportedObjects(moving);
        processor->Destroy();
    }
    std::vector<KZemNamedPaths> names;
    for (auto object = moving.Begin(); processor && object != moving.End(); ++object)
        names.emplace_back(*object->GetValue());
    for (auto object = moving.Begin(); object != moving.End(); ++object) {
        if (staying.count(object->GetValue())) continue;
        ConnectSrcObject(object->GetValue());
        source->DisconnectSrcObject(object->GetValue());
    }
    // They count from this library already.
    for (const KZemNamedPaths& each : names) each.Restore();
    for (auto object = moving.Begin(); object != moving.End() && !file.IsEmpty(); ++object) {
        if (auto* video = KZemCheckedCast<KZemVideo>(object->GetValue())) KZemPropagateMediaName(*video);
    }
    return source->GetSrcObjectCount(criteria) == 0;
}

}  // namespace zemsdk_vq_infra
