// Materials, textures and videos: the steps of their records, and the names of files once all are read.

#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/scene_p.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/layered_texture.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

// Writing.

void KZemWriterZem6Impl::WriteMaterials(KZemDocument& document)
{
    native::WriteMaterials(*mFile, GetMembersByDepth(document), *this);
}

void KZemWriterZem6Impl::WriteMaterial(KZemSurfaceMaterial& material)
{
    native::WriteMaterial(*mFile, material, *this);
}

void KZemWriterZem6Impl::WriteTextures(KZemDocument& document)
{
    const native::KObjectList objects = GetMembersByDepth(document);
    native::WriteTextures(*mFile, objects, *this);
    native::WriteLayeredTextures(*mFile, objects, *this);
}

void KZemWriterZem6Impl::WriteTexture(KZemTexture& texture)
{
    native::WriteTextureRecord(*mFile, texture, *this);
}

void KZemWriterZem6Impl::WriteLayeredTexture(KZemLayeredTexture& texture)
{
    WriteRecord(texture, "LayeredTexture", [&] { native::WriteLayeredTexture(*mFile, texture, *this); });
}

void KZemWriterZem6Impl::WriteVideos(KZemDocument& document)
{
    native::WriteVideos(*mFile, GetMembersByDepth(document), *this);
}

void KZemWriterZem6Impl::WriteVideo(KZemVideo& video, native::KVideoContents* contents)
{
    native::WriteVideo(*mFile, video, *this, contents);
}

// Reading.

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
