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

/// Returns a normal with length 1 for each control point, or (0, 0, 0) if the point has none. If the normals
/// aren't mapped by control point, adds up the normals at the corners of each control point. Skips a normal
/// if the sum would become 0.
///
/// Also works for tangents and binormals.
std::vector<KZemVector4> KZemListPointNormals(const KZemGeometry& geometry,
                                              const KZemLayerElementTemplate<KZemVector4>* normals);

/// Whether a layer has too few normals, for example because polygons or control points were added later.
/// Layers without normals don't count.
bool KZemLacksNormals(const KZemMesh& mesh);

/// Completes the normals of all layers that have too few of them, for example because polygons or control
/// points were added later. Layers without normals don't get any. If a shape has fewer normals than its mesh,
/// with the same mapping mode, the shape gets the missing ones from the mesh.
///
/// The normals of the mesh are only completed if their mapping mode is in `mappings`. Before an edit, pass
/// the modes for which the edit extends the arrays to their full length anyway. Leave out the others, since
/// the host might be about to add the missing normals itself.
void KZemFillUpNormals(KZemMesh& mesh, std::initializer_list<KZemLayerElement::EMappingMode> mappings);

/// Transfers normals from `shape`, a shape of `source`, to `carried`, the same shape of `destination`.
/// `mapping` relates the control points of the two geometries.
///
/// Calculates how `shape` changes the normals of `source`. `carried` gets the normals of `destination` with
/// the same changes. If `shape` has no normals, `carried` loses its normals.
void KZemMapShapeNormals(const KZemGeometry& source, const KZemShape& shape, const KZemGeometry& destination,
                         const KZemWeightedMapping& mapping, KZemShape& carried);

}  // namespace zemsdk_vq_infra
