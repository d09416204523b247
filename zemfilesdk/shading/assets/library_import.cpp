// Moving assets from one library into another.

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/assets/xref_copy.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kMediaExtension[] = ".zmf";
constexpr int kToTheLeaves = 255;

}  // namespace

bool KZemLibrary::ImportAssets(KZemLibrary* source)
{
    return ImportAssets(source, GetAssetCriteriaFilter());
}

bool KZemLibrary::ImportAssets(KZemLibrary* source, const KZemCriteria& criteria)
{
    if (!source) return false;
    const int count = source->GetSrcObjectCount(criteria);
    if (count == 0) return true;
    // Connecting an asset where it is and then disconnecting it would lose it.
    if (source == this) return false;

    KSet2<KZemObject*> moving;
    for (int i = 0; i < count; ++i) {
        KZemObject* asset = source->GetSrcObject(criteria, i);
        moving.Insert(asset);
        KZemDependenciesHelper::AddDependents(moving, asset, GetAssetDependentsFilter(), kToTheLeaves);
    }

    const KZemDocumentInfo* info = GetDocumentInfo();
    const KString file = info ? KZemGet<KString>(info->mSrcDocumentUrl) : KString();
    auto* processor =
        file.IsEmpty() ? nullptr : KZemProcessorXRefCopyUserLibrary::Create(GetZemSdkManager(), "");
    if (processor) {
        const KString folder = ChangeFileExtension(file, kMediaExtension);
        processor->mOutputDirectory.Set(folder);
        processor->mCopyExternalAssets.Set(false);
        KDir().Create(folder);
        // An asset takes its textures into the new document at once, where their relative names lead nowhere.
        processor->ProcessImportedObjects(moving);
        processor->Destroy();
    }
    for (auto object = moving.Begin(); object != moving.End(); ++object) {
        if (object->GetValue() == this) continue;
        ConnectSrcObject(object->GetValue());
        source->DisconnectSrcObject(object->GetValue());
    }
    return source->GetSrcObjectCount(criteria) == 0;
}

}  // namespace zemsdk_vq_infra
