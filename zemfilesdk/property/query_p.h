#pragma once

namespace zemsdk_vq_infra {

class KZemConnectionPointFilter;

/// Whether the filter belongs to one of the simple queries of this library. These are so fast that their
/// results don't need to be cached. Returns false for queries of the host, and for operators, because they
/// can contain such queries.
bool KZemIsPlainQuery(const KZemConnectionPointFilter& filter);

}  // namespace zemsdk_vq_infra
