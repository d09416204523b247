#pragma once

// What the layers of a geometry use without a connection, on the way to another document.

#include <vector>

#include "zemfilesdk/geometry/layer_container.h"

namespace zemsdk_vq_infra {

class KZemSurfaceMaterial;

/// The materials of a layer's own, without those that it only mirrors from a node.
std::vector<KZemSurfaceMaterial*> KZemListOwnMaterials(const KZemLayer& layer);

/// Leads a material or texture of a layer after the container, unless another one in its document has it too.
void KZemTakeItemAlong(const KZemLayerContainer& user, KZemObject& item, KZemDocument* document);

}  // namespace zemsdk_vq_infra
