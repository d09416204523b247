// How objects that go to another document go on naming their files.

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

void KZemKeepFiles(KZemObject& object)
{
    const KZemNotificationBatch changes;
    const KZemDocument* home = object.GetDocument();
    KZemVideo* video = KZemCheckedCast<KZemVideo>(&object);
    for (KZemProperty property : KZemGetPathProperties(object)) {
        // What a clone reads from its original counts from there, wherever the clone goes.
        if (property.GetValueInheritType() != eInheritTypeLocal) continue;
        const KString paths = KZemMakePathsAbsolute(property);
        if (paths.IsEmpty()) continue;
        if (video && property == video->mPath) {
            // This tells the textures.
            video->SetFileName(paths);
        } else {
            property.Set(&paths, eZemString);
        }
    }

    // The document alone knows the copies of temporary media.
    const KString copy = video && home ? KZemGetPersistentCopy(*home, video->GetFileName()) : KString();
    if (!copy.IsEmpty()) video->SetMissing(video->GetFileName(), copy);

    // These name their files in texts of their own.
    if (KZemTexture* texture = KZemCheckedCast<KZemTexture>(&object)) {
        if (!texture->GetSrcObject(KZemVideo::ClassId))
            texture->SetFileName(KZemMakePathsAbsolute(texture->GetFileName(), home));
    } else if (KZemLight* light = KZemCheckedCast<KZemLight>(&object)) {
        const KString path = KZemMakePathsAbsolute(light->FileName.Get(), home);
        if (!path.IsEmpty()) light->FileName.Set(path);
    } else if (KZemCamera* camera = KZemCheckedCast<KZemCamera>(&object)) {
        const KString path = KZemMakePathsAbsolute(camera->GetBackgroundFileName(), home);
        if (!path.IsEmpty()) camera->SetBackgroundFileName(path);
    }
}

}  // namespace zemsdk_vq_infra
