#pragma once

#include <memory>

namespace zemsdk_vq_infra {

/// Returns a pointer to the next custom frame rate that the host sets for the process. Until then, the value
/// is 0.
std::shared_ptr<const double> KGetNextCustomRate();

}  // namespace zemsdk_vq_infra
