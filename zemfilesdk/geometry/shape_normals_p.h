#pragma once

// Normals that are missing after an edit, and those of shapes, while their mesh is edited or they go over to
// another one. A shape without normals is shaded by those of its mesh, and stays so.

#include <initializer_list>
#include <vector>

#include "zemfilesdk/geometry/layer_element_template.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemMesh;
class KZemShape;
class KZemWeightedMapping;

/// For each control point the sum of its corners' normals, or its own where they are mapped by point, scaled
/// to a length of 1. It is zero where there are none; what would cancel the others out is left out. Tangents
/// and binormals work alike.
std::vector<KZemVector4> KZemListPointNormals(const KZemGeometry& geometry,
                                              const KZemLayerElementTemplate<KZemVector4>* normals);

/// Whether polygons or points were added after the normals, and have none.
bool KZemLacksNormals(const KZemMesh& mesh);

/// Gives polygons and points that were added after the normals their own, in all layers that have some. A
/// shape that has fewer than its mesh, by the same mapping, gets those of the mesh for the rest.
///
/// An edit names the mappings whose arrays it brings to their full length. The others stay as they are, since
/// a host may be about to add the rest.
void KZemFillUpNormals(KZemMesh& mesh, std::initializer_list<KZemLayerElement::EMappingMode> mappings);

/// Gives `carried` the normals that `shape`, one of the source's, has by a mapping between the points: those
/// of the destination, turned as the shape turns the source's. Without normals of the shape it loses its own.
void KZemMapShapeNormals(const KZemGeometry& source, const KZemShape& shape, const KZemGeometry& destination,
                         const KZemWeightedMapping& mapping, KZemShape& carried);

}  // namespace zemsdk_vq_infra
