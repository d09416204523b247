#pragma once

// Calculates the missing normals of edited meshes, and transfers the normals of shapes to other geometries.
// Shapes without normals don't get any, since they use the normals of their mesh.

#include <initializer_list>
#include <vector>

#include "zemfilesdk/geometry/layer_element_template.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemMesh;
class KZemShape;
class KZemWeightedMapping;

/// Returns a normal with length 1 for each control point, or (0, 0, 0) if the point has none. Normals that
/// are mapped by control point are only normalized. Otherwise, the result is the sum of the normals at the
/// corners. A normal that would cancel out the sum is left out.
///
/// Also works for tangents and binormals.
std::vector<KZemVector4> KZemListPointNormals(const KZemGeometry& geometry,
                                              const KZemLayerElementTemplate<KZemVector4>* normals);

/// Whether normals are missing for polygons or control points that were added after the other normals.
bool KZemLacksNormals(const KZemMesh& mesh);

/// Calculates the missing normals of polygons and control points that were added after the other normals, in
/// all layers that have normals. If a shape has fewer normals than its mesh, with the same mapping mode, the
/// shape gets the rest from the mesh.
///
/// The normals of the mesh are only completed if their mapping mode is in `mappings`. Pass the modes for
/// which the following edit extends the arrays to their full length anyway. Leave out the others, since the
/// host might be about to add the missing normals itself.
void KZemFillUpNormals(KZemMesh& mesh, std::initializer_list<KZemLayerElement::EMappingMode> mappings);

/// Transfers normals from `shape`, a shape of `source`, to `carried`, the same shape of `destination`.
/// `mapping` relates the control points of the two geometries.
///
/// `shape` changes the normals of `source`. `carried` gets the normals of `destination` with the same
/// changes. If `shape` has no normals, `carried` loses its normals.
void KZemMapShapeNormals(const KZemGeometry& source, const KZemShape& shape, const KZemGeometry& destination,
                         const KZemWeightedMapping& mapping, KZemShape& carried);

}  // namespace zemsdk_vq_infra
