// Creates the videos for the textures and lights of a document.

#include <vector>

#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

/// Returns the members of class `T` that have no video and aren't reference clones. Collects them in a list,
/// because creating a video changes the members of the document.
template <class T>
std::vector<T*> GetOriginalsWithoutVideo(const KZemDocument& document)
{
    std::vector<T*> objects;
    for (T* object : KZemSources<T>(document)) {
        if (!object->IsAReferenceTo() && !object->GetSrcObject(KZemVideo::ClassId)) {
            objects.push_back(object);
        }
    }
    return objects;
}

void ConnectVideo(KZemObject& object, const KString& name, const KString& fileName,
                  const KString& relativeFileName)
{
    KZemVideo* video = KZemVideo::Create(object.GetZemSdkManager(), name);
    if (!video) return;
    video->SetFileName(fileName);
    video->SetRelativeFileName(relativeFileName);
    if (!object.ConnectSrcObject(video)) video->Destroy();
}

}  // namespace

void KZemDocument::ConnectVideos()
{
    const KZemNamesFromFile names;
    for (KZemTexture* texture : GetOriginalsWithoutVideo<KZemTexture>(*this)) {
        const KString fileName = texture->GetFileName();
        const KString relativeFileName = texture->GetRelativeFileName();
        const KString mediaName = texture->GetMediaName();
        if (fileName.IsEmpty() && relativeFileName.IsEmpty() && mediaName.IsEmpty()) continue;
        ConnectVideo(*texture, mediaName.IsEmpty() ? texture->GetNameOnly() : mediaName, fileName,
                     relativeFileName);
    }

    // If the document has never been saved, `documentFile` can be empty. `GetRelativeFilePath` then returns a
    // path relative to the current folder.
    const KZemDocumentInfo* info = GetDocumentInfo();
    const KString documentFile = info ? KZemGet<KString>(info->mDocumentUrl) : KString();
    for (KZemNode* node : GetOriginalsWithoutVideo<KZemNode>(*this)) {
        const KZemLight* light = node->GetLight();
        if (!light || light->IsAReferenceTo()) continue;
        const KString fileName = light->FileName.Get();
        if (fileName.IsEmpty()) continue;
        ConnectVideo(*node, ExtractFileName(fileName), fileName,
                     GetIsRelativePath(fileName) ? KString() : GetRelativeFilePath(documentFile, fileName));
    }
}

}  // namespace zemsdk_vq_infra
