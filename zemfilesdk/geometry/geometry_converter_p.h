#pragma once

// What the converter's sampling, mappings and transfer of deformations share.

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

/// Destroys a geometry, and the shapes that would outlive it.
struct KZemDestroyWithShapes {
    void operator()(KZemGeometry* geometry) const;
};

/// A geometry that is only a step on the way.
template <class Geometry>
using KZemTemporary = std::unique_ptr<Geometry, KZemDestroyWithShapes>;

/// A mesh of triangles as `TriangulateNurb` makes it, or null.
KZemMesh* KZemTriangulateSurface(KZemGeometryConverter& converter, KZemNurbsSurface& surface);

/// Which weights of shapes have curves after an exchange. Those without animation hold their value.
enum class KZemWeightCurves { eAnimated, eAll };

/// Exchanges the node's geometry for one that was made for it, and that goes again when the node doesn't take
/// it. False also for null.
bool KZemInstall(KZemGeometryConverter& converter, KZemNode* node, KZemGeometry* made,
                 KZemWeightCurves curves);

/// `Normalize(eDestination, true)`, but both sides come out right also where a pair is repeated, as it is on
/// a closed surface with few control points, and among borrowed relations.
void KZemNormalizeDestinations(KZemWeightedMapping& mapping);

/// Leaves one relation for each index, ascending, with the sum of its weights.
void KZemJoinRelations(std::vector<KZemWeightedMapping::KElement>& relations);

/// Gets an old shape and its points, filled up with its geometry's own, and writes those of the new one.
using KZemShapeFiller =
    std::function<void(const KZemShape& old, const std::vector<KZemVector4>& points, KZemShape& shape)>;

/// Gives the destination a clone of each shape whose name it doesn't have yet. `fill` finds `pointCount`
/// points and normals of (0, 0, 0, 1) in it.
void KZemCloneMissingShapes(KZemGeometryConverter& converter, const KZemGeometry& source,
                            KZemGeometry& destination, int pointCount, const KZemShapeFiller& fill);

}  // namespace zemsdk_vq_infra
