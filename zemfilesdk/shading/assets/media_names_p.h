#pragma once

#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemTexture;
class KZemVideo;

// Textures and lights store the names of their files as strings, and videos in a URL property. Code that
// copies files processes only URL properties, and only these can be relative to a media folder. So these
// functions create videos for textures and lights, and copy the names in both directions.

/// Creates a background texture for each camera that has the name of a background image but no texture. Newer
/// files store the image only with the texture. Returns the new textures.
std::vector<KZemTexture*> KZemTextureBackgrounds(KZemDocument& document);

/// Creates videos for the textures that `KZemDocument::ConnectVideos` skips: clones, and textures whose video
/// belongs to another document. A clone gets no video if it shows the image of an original that is stored in
/// another file. Returns the new videos.
std::vector<KZemVideo*> KZemConnectMissingVideos(KZemDocument& document);

/// Creates videos for the lights that `KZemDocument::ConnectVideos` skips: clones, and lights without a node,
/// as in libraries. A clone gets no video if it reads its image from an original in the same document. Pass
/// false for `areClonesKept` if the file won't contain clones: all clones then get a video. Returns the new
/// videos.
std::vector<KZemVideo*> KZemConnectVideosOfLights(KZemDocument& document, bool areClonesKept = true);

/// Makes sure that the file of each texture, light and camera is also in the URL property of a video. Call
/// this function before files are copied.
ZEMSDK_API void KZemGatherMediaNames(KZemDocument& document);

/// `KZemPropagateMediaName` and `KZemPropagateMediaNames` copy the absolute paths of videos to their textures
/// and lights. Call them after files have been copied.
ZEMSDK_API void KZemPropagateMediaName(KZemVideo& video);
ZEMSDK_API void KZemPropagateMediaNames(KZemDocument& document);

}  // namespace zemsdk_vq_infra
