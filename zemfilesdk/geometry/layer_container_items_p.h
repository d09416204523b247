#pragma once

namespace zemsdk_vq_infra {

class KZemDocument;

/// Makes the next call of `KZemIsInLayers` search the document again, instead of reusing earlier results.
/// Call this when a layer container has joined the document.
void KZemInvalidateLayerUsers(const KZemDocument& document);

}  // namespace zemsdk_vq_infra
