#pragma once

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemCamera;

/// Animates the focal length of a camera so that it matches the animated angle of view. Readers need this if
/// a file contains only the angle, because the library calculates projections from the focal length.
///
/// `angle` is one of the camera's properties for the field of view. If this property has no keys in the take,
/// the function does nothing. If `takeName` is null, the current take is used.
void KZemAnimateFocalLength(KZemCamera& camera, KZemProperty angle, const char* takeName = nullptr);

}  // namespace zemsdk_vq_infra
