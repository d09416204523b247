#pragma once

#include <memory>
#include <optional>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Gives the polygons' runs of corners their order again, ascending and without gaps, after a host has
/// changed `mPolygons` alone. Polygons keep their numbers, and corners, edges and layers what they have.
///
/// Files store corners without saying whose they are. The content of the mesh is loaded.
ZEMSDK_API void KZemCompactPolygonVertices(KZemMesh& mesh);

/// For a mesh whose points were mirrored: the corners of each polygon run the other way round, so that its
/// outside stays outside. The first corner stays the first, all keep their values in the layers of the mesh
/// and of its shapes, and edges their numbers. A second time takes it back.
///
/// The corners get their order too.
ZEMSDK_API void KZemReverseWinding(KZemMesh& mesh);

/// Gives a mesh the polygons, corners, edges and layers back that it had: a host goes on using a mesh that is
/// changed for a file.
class KZemPolygonRestorer {
public:
    explicit KZemPolygonRestorer(KZemMesh& mesh);
    ~KZemPolygonRestorer();

private:
    struct KBefore;

    std::unique_ptr<const KBefore> mBefore;
};

/// The corners of a mesh as they go into a native file, for as long as it lives: in order, and turned over
/// when the pivot, through which the points go out, mirrors them.
class KZemWrittenCorners {
public:
    explicit KZemWrittenCorners(KZemMesh& mesh);

private:
    std::optional<KZemPolygonRestorer> mRestorer;
};

}  // namespace zemsdk_vq_infra
