#pragma once

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemCamera;

/// Animates the focal length of a camera in the same way as its angle of view. Call this function if a file
/// contains only the angle, because projections are calculated from the focal length.
///
/// `angle` is one of the camera's properties for the field of view. Nothing happens if it has no keys in the
/// take. If `takeName` is null, the current take is used.
void KZemAnimateFocalLength(KZemCamera& camera, KZemProperty angle, const char* takeName = nullptr);

}  // namespace zemsdk_vq_infra
