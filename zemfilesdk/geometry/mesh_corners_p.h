#pragma once

#include <memory>
#include <optional>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Sorts the corners in the order of their polygons and removes gaps between them. They can get out of order
/// if a host changes only `mPolygons`. Polygons keep their indices, and edges and layer elements are updated.
///
/// Files need this order, since they don't store which polygon a corner belongs to. The content of the mesh
/// must be loaded.
ZEMSDK_API void KZemCompactPolygonVertices(KZemMesh& mesh);

/// Reverses the winding of all polygons. After the control points have been mirrored, this keeps the outside
/// of the polygons outside. A second call restores the previous order.
///
/// The first corner of each polygon stays the first. Edges keep their indices, and corners keep their values
/// in the layers of the mesh and its shapes. This also sorts the corners, like `KZemCompactPolygonVertices`.
ZEMSDK_API void KZemReverseWinding(KZemMesh& mesh);

/// Saves the polygons, corners, edges and affected layer elements of a mesh, and restores them in the
/// destructor. Writers use this to change the mesh temporarily.
class KZemPolygonRestorer {
public:
    explicit KZemPolygonRestorer(KZemMesh& mesh);
    ~KZemPolygonRestorer();

private:
    struct KBefore;

    std::unique_ptr<const KBefore> mBefore;
};

/// Prepares the corners of a mesh for a native file, and restores them in the destructor. The corners are
/// sorted by polygon. If the pivot mirrors the control points, the polygons also get a reversed winding,
/// since the file contains the control points transformed by the pivot.
class KZemWrittenCorners {
public:
    explicit KZemWrittenCorners(KZemMesh& mesh);

private:
    std::optional<KZemPolygonRestorer> mRestorer;
};

}  // namespace zemsdk_vq_infra
