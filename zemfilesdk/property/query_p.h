#pragma once

namespace zemsdk_vq_infra {

class KZemConnectionPointFilter;

/// Whether the filter belongs to one of this library's simple queries. These are so fast that short lists of
/// connections can be searched without caching the results. Returns false for queries that the host has
/// defined, because they can be slow. Also returns false for queries that combine others, because they can
/// contain queries of the host.
bool KZemIsPlainQuery(const KZemConnectionPointFilter& filter);

}  // namespace zemsdk_vq_infra
