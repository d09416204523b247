#pragma once

#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemTexture;
class KZemVideo;

// Functions that create videos (`KZemVideo`) for the images of textures and lights, and copy file names
// between these objects.
//
// Textures and lights store the names of their files as strings, but videos store them in a URL property. The
// videos are necessary because code that copies files processes only URL properties. Besides, only names in
// URL properties can be relative to a media folder.

/// Creates a background texture for each camera that has the name of a background image, but no background
/// texture. This is necessary because newer native files store background images only as textures. Returns
/// the new textures.
std::vector<KZemTexture*> KZemTextureBackgrounds(KZemDocument& document);

/// Creates videos for the textures that `KZemDocument::ConnectVideos` skips: reference clones, and textures
/// whose video belongs to another document. A clone gets no video if it shows the same image as its original,
/// and the original is saved in another file. Returns the new videos.
std::vector<KZemVideo*> KZemConnectMissingVideos(KZemDocument& document);

/// Creates videos for the lights that `KZemDocument::ConnectVideos` skips: reference clones, and lights
/// without a node, as in libraries. Returns the new videos.
///
/// By default, a clone gets no video if it reads the name of its image from an original in the same document.
/// Pass false for `areClonesKept` if clones are written as ordinary lights, which need their own videos.
std::vector<KZemVideo*> KZemConnectVideosOfLights(KZemDocument& document, bool areClonesKept = true);

/// Creates videos for the textures, lights and camera backgrounds of the document that need a video, but have
/// none. Videos that have only a relative file name get this name as their file name too. Call this function
/// before files are copied, because only files to which a URL property refers are copied.
ZEMSDK_API void KZemGatherMediaNames(KZemDocument& document);

/// `KZemPropagateMediaName` and `KZemPropagateMediaNames` copy the absolute paths of videos to their textures
/// and lights. Call them after files have been copied.
ZEMSDK_API void KZemPropagateMediaName(KZemVideo& video);
ZEMSDK_API void KZemPropagateMediaNames(KZemDocument& document);

}  // namespace zemsdk_vq_infra
