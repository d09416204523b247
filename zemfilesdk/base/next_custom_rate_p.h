#pragma once

#include <memory>

namespace zemsdk_vq_infra {

/// Returns a variable that receives the next custom frame rate that the host sets for the process. The
/// variable is 0 until then, and doesn't change afterwards.
std::shared_ptr<const double> KGetNextCustomRate();

}  // namespace zemsdk_vq_infra
