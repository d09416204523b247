#pragma once

namespace zemsdk_vq_infra {

class KZemConnectionPointFilter;

/// Whether the filter belongs to one of the simple queries of this library. These are so fast that short
/// lists of connections can be searched without caching the results. Returns false for queries of the host,
/// which can be slow, and for operators, because they can contain queries of the host.
bool KZemIsPlainQuery(const KZemConnectionPointFilter& filter);

}  // namespace zemsdk_vq_infra
