#pragma once

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemCamera;

/// For cameras from files that only tell the angle of view, while projections go by the focal length: where
/// the angle, one of the camera's fields of view, moves in a take, the focal length moves with it. Null is
/// the current take.
void KZemAnimateFocalLength(KZemCamera& camera, KZemProperty angle, const char* takeName = nullptr);

}  // namespace zemsdk_vq_infra
