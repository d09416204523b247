#pragma once

namespace zemsdk_vq_infra {

class KZemConnectionPointFilter;

/// Whether the filter is that of one of the library's own classes of queries. Operators don't count: their
/// operands may be a host's.
bool KZemIsPlainQuery(const KZemConnectionPointFilter& filter);

}  // namespace zemsdk_vq_infra
