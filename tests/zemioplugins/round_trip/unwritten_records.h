#pragma once

#include <string>

#include "tests/zemioplugins/round_trip/test_scene.h"

namespace zemsdk_vq_infra {

/// Returns the text of a file with additional records, many of which only other or older programs write.
/// Leaves out records whose section isn't in the file.
std::string AddUnwrittenRecords(std::string file, EForm form);

}  // namespace zemsdk_vq_infra
