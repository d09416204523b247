// Keeps the file names of objects valid when the objects move to another document.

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
        // Skip paths that a reference clone reads from its original. They are relative to the original's
        // document, so they stay valid when the clone moves.
        if (property.GetValueInheritType() != eInheritTypeLocal) continue;
        const KString paths = KZemMakePathsAbsolute(property);
        if (paths.IsEmpty()) continue;
        if (video && property == video->mPath) {
            // Use `SetFileName`, which also sets the file name of the textures that use the video.
            video->SetFileName(paths);
        } else {
            property.Set(&paths, eZemString);
        }
    }

    // If the video's file is in a temporary folder, saving the previous document may have created a permanent
    // copy of this file. Only that document knows the path of the copy, so store the path in the video before
    // it moves.
    const KString copy = video && home ? KZemGetPersistentCopy(*home, video->GetFileName()) : KString();
    if (!copy.IsEmpty()) video->SetMissing(video->GetFileName(), copy);

    // The loop above changes only URL properties. The file names of textures, lights and cameras are stored
    // in other ways, so change them here.
    if (KZemTexture* texture = KZemCheckedCast<KZemTexture>(&object)) {
        // Reference clones have a copy of the original's name, which is relative to the original's document.
        const auto* original = KZemCheckedCast<KZemTexture>(texture->GetReferenceTo());
        const KString name = texture->GetFileName();
        const bool isCopy = original && original->GetFileName() == name;
        if (!texture->GetSrcObject(KZemVideo::ClassId))
            texture->SetFileName(KZemMakePathsAbsolute(name, isCopy ? original->GetDocument() : home));
    } else if (KZemLight* light = KZemCheckedCast<KZemLight>(&object)) {
        const KString path = KZemMakePathsAbsolute(light->FileName);
        if (!path.IsEmpty()) light->FileName.Set(path);
    } else if (KZemCamera* camera = KZemCheckedCast<KZemCamera>(&object)) {
        const KString path = KZemMakePathsAbsolute(camera->GetBackgroundFileName(), home);
        if (!path.IsEmpty()) camera->SetBackgroundFileName(path);
    }
}

void KZemKeepFilesWithin(const KZemDocument& document)
{
    if (!KZemGetDocumentPaths(document).AreUnknown()) return;
    const KZemNotificationBatch changes;
    for (KZemObject* member : KZemGetMembersRelativeTo(document)) KZemKeepFiles(*member);
}

}  // namespace zemsdk_vq_infra
