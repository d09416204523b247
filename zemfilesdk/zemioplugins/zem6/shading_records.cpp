// What materials and textures need beyond the bodies of their records.

#include <string>
#include <unordered_map>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/scene_p.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Whether the texture names one file of a disk.
bool HasFileName(const KZemTexture& texture)
{
    const zemURI uri = texture.GetURI();
    return uri.GetNumberOfURIs() == 1 && !uri.GetURI(0).IsEmpty() &&
           (uri.Scheme(0) == eUriFile || uri.Scheme(0) == eUriNone);
}

}  // namespace

bool KZemReaderZem6Impl::ResolveTextureFileNames(KZemDocument& document)
{
    std::unordered_map<std::string, KString> fileOfMedia;
    for (KZemTexture* texture : KZemListSources<KZemTexture>(document)) {
        if (HasFileName(*texture)) {
            const KString given = texture->GetFileName();
            const KString cleaned = KZemCleanPath(given);
            if (cleaned != given) texture->SetFileName(cleaned);
            if (texture->GetRelativeFileName().IsEmpty())
                texture->SetRelativeFileName(mFile->GetRelativeFilePath(cleaned));
        }
        fileOfMedia.try_emplace(texture->GetMediaName().Buffer(), texture->GetFileName());
    }

    // Cameras and lights know their pictures by the names of the media.
    const auto find = [&](const char* media) -> const KString* {
        const auto found = media && *media ? fileOfMedia.find(media) : fileOfMedia.end();
        return found != fileOfMedia.end() ? &found->second : nullptr;
    };
    for (KZemCamera* camera : KZemListSources<KZemCamera>(document)) {
        if (const KString* file = find(camera->GetBackgroundMediaName()))
            camera->SetBackgroundFileName(*file);
    }
    for (KZemLight* light : KZemListSources<KZemLight>(document)) {
        if (const KString* file = find(light->GetFileName())) light->SetFileName(*file);
    }
    return true;
}

}  // namespace zemsdk_vq_infra
