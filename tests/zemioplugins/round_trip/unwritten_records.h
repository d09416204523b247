#pragma once

#include <string>

#include "tests/zemioplugins/round_trip/test_scene.h"

namespace zemsdk_vq_infra {

/// Adds to a text file what only other and older programs write. Records whose place isn't there are left
/// out.
std::string AddUnwrittenRecords(std::string file, EForm form);

}  // namespace zemsdk_vq_infra
