#pragma once

// Calculates missing normals after a mesh has been edited, and transfers the normals of shapes to other
// geometries. Shapes without normals don't get any, since they use the normals of their mesh.

#include <initializer_list>
#include <vector>

#include "zemfilesdk/geometry/layer_element_template.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemMesh;
class KZemShape;
class KZemWeightedMapping;

/// Returns a normal with length 1 for each control point, or (0, 0, 0) if it has none. It is the sum of the
/// normals at the corners, or the control point's own normal if they are mapped by control point. A normal
/// that would cancel out the sum is left out. Also works for tangents and binormals.
std::vector<KZemVector4> KZemListPointNormals(const KZemGeometry& geometry,
                                              const KZemLayerElementTemplate<KZemVector4>* normals);

/// Whether some polygons or control points have no normals, since they were added after the other normals.
bool KZemLacksNormals(const KZemMesh& mesh);

/// Calculates the missing normals of polygons and control points that were added after the other normals, in
/// all layers that have normals. If a shape has fewer normals than its mesh, with the same mapping mode, it
/// gets the rest from the mesh.
///
/// Only completes normals with one of the mapping modes in `mappings`. Pass the modes whose arrays the
/// following edit brings to their full length anyway. A host might be about to add the missing normals for
/// the others.
void KZemFillUpNormals(KZemMesh& mesh, std::initializer_list<KZemLayerElement::EMappingMode> mappings);

/// Transfers normals from `shape`, a shape of `source`, to `carried`, the same shape of `destination`.
/// `mapping` relates the control points of the two geometries. `carried` gets the normals of `destination`,
/// changed in the way in which `shape` changes the normals of `source`. If `shape` has no normals, removes
/// those of `carried`.
void KZemMapShapeNormals(const KZemGeometry& source, const KZemShape& shape, const KZemGeometry& destination,
                         const KZemWeightedMapping& mapping, KZemShape& carried);

}  // namespace zemsdk_vq_infra
