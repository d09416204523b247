#pragma once

#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemTexture;
class KZemVideo;

// Textures and lights name their files in texts of their own, and videos in a URL. Only URLs are seen when
// files are copied, and only they may count from a media folder.

/// Cameras may name the file of their background, which newer files know by its texture only. Those without
/// one get it; the new textures are answered.
std::vector<KZemTexture*> KZemTextureBackgrounds(KZemDocument& document);

/// A document gives videos to its own textures that have none. Those that show the video of another document
/// get theirs from this, and so do clones, unless their picture comes with the original from another file;
/// the new videos are answered.
std::vector<KZemVideo*> KZemConnectMissingVideos(KZemDocument& document);

/// The same for lights. A document gives videos to nodes with lights of their own: these are for the lights
/// of libraries, and for clones whose original lies in another file, or all where a file keeps no clones.
std::vector<KZemVideo*> KZemConnectVideosOfLights(KZemDocument& document, bool areClonesKept = true);

/// Before a copy: whatever the textures, lights and videos of a document name stands in the URL of a video.
ZEMSDK_API void KZemGatherMediaNames(KZemDocument& document);

/// After it: textures and lights have the whole path of what their video names.
ZEMSDK_API void KZemPropagateMediaName(KZemVideo& video);
ZEMSDK_API void KZemPropagateMediaNames(KZemDocument& document);

}  // namespace zemsdk_vq_infra
