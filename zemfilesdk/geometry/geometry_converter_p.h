#pragma once

// Functions that several source files of `KZemGeometryConverter` share.

#include <functional>
#include <memory>
#include <vector>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemGeometryConverter;
class KZemMesh;
class KZemNode;
class KZemNurbsSurface;
class KZemShape;

/// Destroys a geometry and its shapes. `KZemGeometry::Destroy` alone doesn't destroy the shapes.
struct KZemDestroyWithShapes {
    void operator()(KZemGeometry* geometry) const;
};

/// Owns a geometry that is needed only during a conversion.
template <class Geometry>
using KZemTemporary = std::unique_ptr<Geometry, KZemDestroyWithShapes>;

/// Returns a mesh of triangles with the skin and the shapes of the surface, or null if the surface is
/// invalid.
KZemMesh* KZemTriangulateSurface(KZemGeometryConverter& converter, KZemNurbsSurface& surface);

/// Which shapes get curves for their weights when the geometry of a node is replaced: only those with
/// animated weights, or all. If a weight isn't animated, its curve has a constant value.
enum class KZemWeightCurves { eAnimated, eAll };

/// Replaces the geometry of the node with `converted`. If this fails, destroys `converted` and returns false.
/// Also returns false if `converted` is null.
bool KZemReplaceGeometry(KZemGeometryConverter& converter, KZemNode* node, KZemGeometry* converted,
                         KZemWeightCurves curves);

/// Makes all weights positive, and scales them so that their sum is 1 for each destination element. Unlike
/// `KZemWeightedMapping::Normalize`, this also works if there are several relations between the same two
/// elements. The mappings of closed surfaces with few control points have such relations, for example.
void KZemNormalizeDestinations(KZemWeightedMapping& mapping);

/// Merges relations with the same index by adding their weights, and sorts the relations by index.
void KZemJoinRelations(std::vector<KZemWeightedMapping::KElement>& relations);

/// Computes the control points and normals of `shape` from those of the shape `old`. `points` contains the
/// control points of `old`. If `old` has fewer control points than its geometry, `points` also contains the
/// missing ones, copied from the geometry.
using KZemShapeFiller =
    std::function<void(const KZemShape& old, const std::vector<KZemVector4>& points, KZemShape& shape)>;

/// Adds a clone of each shape of the source to the destination, unless the destination already has a shape
/// with this name. The clone has `pointCount` control points and normals, all (0, 0, 0, 1), until `fill` sets
/// them.
void KZemCloneMissingShapes(KZemGeometryConverter& converter, const KZemGeometry& source,
                            KZemGeometry& destination, int pointCount, const KZemShapeFiller& fill);

}  // namespace zemsdk_vq_infra
