#pragma once

// Functions that replace a geometry, and copy its animation.

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemGeometryBase;
class KZemNode;

/// Copies the weights of the source's shapes, and the animation of these weights in all takes. Shapes of the
/// destination get the weight of the shape with the same name. Attach the destination to a node first, since
/// its shapes have no weights otherwise.
void KZemCopyShapeWeights(KZemGeometry& source, KZemGeometry& destination);

/// Replaces the geometry of the node with `replacement`. Copies the animation of the old geometry and of its
/// shapes' weights. Destroys the old geometry unless another object uses it.
///
/// Returns false if the node has no geometry, or if `replacement` can't be attached to it. The node then
/// stays unchanged, and the caller still has to destroy `replacement`.
bool KZemExchangeGeometry(KZemNode& node, KZemGeometry& replacement);

/// Destroys a replaced geometry unless a node or another geometry still uses it. Call this after
/// disconnecting it from its previous user. For example, two boundaries can share a curve.
void KZemDestroyIfUnused(KZemGeometryBase& replaced);

}  // namespace zemsdk_vq_infra
