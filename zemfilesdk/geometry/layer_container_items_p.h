#pragma once

namespace zemsdk_vq_infra {

class KZemDocument;

/// Call this when a layer container has joined the document. `KZemIsInLayers` then searches the document
/// again for the containers that use a material or texture, since layers only have plain pointers to these.
void KZemInvalidateLayerUsers(const KZemDocument& document);

}  // namespace zemsdk_vq_infra
