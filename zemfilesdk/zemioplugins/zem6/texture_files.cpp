// Corrects the file names of textures, cameras and lights after these objects have been read.

#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"

namespace zemsdk_vq_infra {

bool KZemReaderZem6Impl::ResolveTextureFileNames(KZemDocument& document)
{
    native::KMediaFiles files;
    for (KZemTexture* texture : KZemListSources<KZemTexture>(document)) {
        if (native::IsDiskFile(texture->GetURI())) {
            const KString given = texture->GetFileName();
            const KString cleaned = KZemCleanPath(given);
            if (cleaned != given) texture->SetFileName(cleaned);
            if (texture->GetRelativeFileName().IsEmpty())
                texture->SetRelativeFileName(mFile->GetRelativeFilePath(cleaned));
        }
        files.Add(texture->GetMediaName(), texture->GetFileName());
    }
    files.ResolveCamerasAndLights(document);
    return true;
}

}  // namespace zemsdk_vq_infra
