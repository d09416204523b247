#pragma once

#include <memory>

namespace zemsdk_vq_infra {

/// The custom frame rate that a host gives the process next; 0 until it does.
std::shared_ptr<const double> KGetNextCustomRate();

}  // namespace zemsdk_vq_infra
