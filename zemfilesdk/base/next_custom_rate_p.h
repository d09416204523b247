#pragma once

#include <memory>

namespace zemsdk_vq_infra {

/// Returns a pointer to the next custom frame rate that the host sets for the process. The value is 0 until
/// the host sets this rate.
std::shared_ptr<const double> KGetNextCustomRate();

}  // namespace zemsdk_vq_infra
