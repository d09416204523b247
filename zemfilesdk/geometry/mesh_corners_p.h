#pragma once

#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Gives the polygons' runs of corners their order again, ascending and without gaps, after a host has
/// changed `mPolygons` alone. Polygons keep their numbers, and corners, edges and layers what they have.
///
/// Files store corners without saying whose they are. The content of the mesh is loaded.
ZEMSDK_API void KZemArrangeCorners(KZemMesh& mesh);

/// The same for as long as it lives: a host goes on using the mesh that is written. Then its polygons,
/// corners, edges and layers are what they were.
class KZemArrangedCorners {
public:
    explicit KZemArrangedCorners(KZemMesh& mesh);
    ~KZemArrangedCorners();

private:
    struct KBefore;

    /// Null when the corners are in order.
    std::unique_ptr<const KBefore> mBefore;
};

}  // namespace zemsdk_vq_infra
