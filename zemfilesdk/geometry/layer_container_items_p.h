#pragma once

namespace zemsdk_vq_infra {

class KZemDocument;

// Layers know their materials and textures by plain pointers, so the other containers that have one are found
// by a search through its document. What that finds serves until one of these tells of a change.

/// A container, with what is in its layers, has joined the document.
void KZemInvalidateLayerUsers(const KZemDocument& document);

}  // namespace zemsdk_vq_infra
