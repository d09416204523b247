#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Gives the polygons' runs of corners their order again, ascending and without gaps, after a host has
/// changed `mPolygons` alone. Polygons keep their numbers, and corners, edges and layers what they have.
///
/// Files store corners without saying whose they are. The content of the mesh is loaded.
ZEMSDK_API void KZemArrangeCorners(KZemMesh& mesh);

}  // namespace zemsdk_vq_infra
