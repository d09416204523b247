#pragma once

#include <memory>
#include <optional>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Sorts the corners of a mesh by polygon. Also removes corners in between that belong to no polygon.
/// Polygons keep their indices, and edges and layer elements are updated.
///
/// This is necessary if a host has reordered or removed polygons directly in `KZemMesh::mPolygons`, without
/// updating `mPolygonVertices`. Writers need sorted corners, since files don't store which polygon a corner
/// belongs to. The content of the mesh must be loaded.
ZEMSDK_API void KZemCompactPolygonVertices(KZemMesh& mesh);

/// Reverses the winding of all polygons. Call this after mirroring the control points: otherwise, the
/// polygons would face inwards. A second call restores the order of the corners in each polygon.
///
/// The first corner of each polygon stays the first. Edges keep their indices, and corners keep their values
/// in the layers of the mesh and its shapes. Also sorts the corners by polygon, like
/// `KZemCompactPolygonVertices`.
ZEMSDK_API void KZemReverseWinding(KZemMesh& mesh);

/// Saves the polygons, corners and edges of a mesh, and the layer values that are mapped to corners or edges.
/// Restores them in the destructor. Writers use this to sort the corners or to reverse the winding
/// temporarily.
///
/// Don't remove polygons while this object exists, since values that are mapped to polygons aren't restored.
class KZemPolygonRestorer {
public:
    explicit KZemPolygonRestorer(KZemMesh& mesh);
    ~KZemPolygonRestorer();

private:
    struct KBefore;

    std::unique_ptr<const KBefore> mBefore;
};

/// Prepares the corners of a mesh for a native file, and restores them in the destructor. Sorts the corners
/// by polygon, since files don't store which polygon a corner belongs to.
///
/// Native files contain the control points after the pivot matrix has been applied to them. If this matrix
/// mirrors the control points, the winding is reversed too, so that the polygons in the file still face
/// outwards.
class KZemWrittenCorners {
public:
    explicit KZemWrittenCorners(KZemMesh& mesh);

private:
    std::optional<KZemPolygonRestorer> mRestorer;
};

}  // namespace zemsdk_vq_infra
