#pragma once

namespace zemsdk_vq_infra {

class KZemDocument;

/// Makes `KZemIsInLayers` search the document again for the containers that use a material or texture. Call
/// this when a layer container has joined the document.
void KZemInvalidateLayerUsers(const KZemDocument& document);

}  // namespace zemsdk_vq_infra
