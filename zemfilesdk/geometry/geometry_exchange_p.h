#pragma once

// What a converted geometry takes over from the one that it was made of.

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemNode;

/// The weights of the shapes, by their names: outside of animation and in every take of the source. The
/// destination must be on a node, or it has no weights.
void KZemCopyShapeWeights(KZemGeometry& source, KZemGeometry& destination);

/// Puts `replacement` in the place of the node's geometry, with the weights of its shapes. The node's other
/// attributes stay, and the old geometry is destroyed unless it is still in use. False, with nothing changed,
/// for a node without geometry or one that refuses the new one; that then remains the caller's to destroy.
bool KZemExchangeGeometry(KZemNode& node, KZemGeometry& replacement);

}  // namespace zemsdk_vq_infra
