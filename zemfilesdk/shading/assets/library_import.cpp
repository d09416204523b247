// Moves assets from one library to another.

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

/// Returns the document and all documents that contain it.
std::set<const KZemObject*> GetAncestors(const KZemDocument* document)
{
    std::set<const KZemObject*> ancestors;
    while (document && ancestors.insert(document).second) document = document->GetDocument();
    return ancestors;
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
    // The code below connects each asset to this library, and then disconnects it from `source`. If `source`
    // were this library, the assets would be lost.
    if (source == this) return false;

    const KZemDocumentInfo* info = GetDocumentInfo();
    const KString file = info ? KZemGet<KString>(info->mSrcDocumentUrl) : KString();
    if (!file.IsEmpty()) KZemGatherMediaNames(*source);
    // A library can't be moved into itself. So don't move this library or the libraries that contain it.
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
        // If the media folder is a symbolic link, delete the link. Otherwise the files would be written to
        // the folder to which the link leads.
        if (KZemLeadsThroughLink(folder)) platform::DeleteFile(folder.Buffer());
        processor->mOutputDirectory.Set(folder);
        processor->mCopyExternalAssets.Set(false);
        KDir().Create(folder);
        // Copy the files before the assets are moved. Moving an asset makes its relative paths absolute, and
        // files with absolute paths aren't copied.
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
    // Moving the objects may have made their paths absolute. Restore the paths that `processor` has set for
    // this library.
    for (const KZemNamedPaths& each : names) each.Restore();
    for (auto object = moving.Begin(); object != moving.End() && !file.IsEmpty(); ++object) {
        if (auto* video = KZemCheckedCast<KZemVideo>(object->GetValue())) KZemPropagateMediaName(*video);
    }
    return source->GetSrcObjectCount(criteria) == 0;
}

}  // namespace zemsdk_vq_infra
