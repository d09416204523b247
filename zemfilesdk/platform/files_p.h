#pragma once

#include <string>

namespace zemsdk_vq_infra::platform {

/// Letters and digits that make a name nobody else's; always as many.
std::string GetUniqueSuffix();

}  // namespace zemsdk_vq_infra::platform
