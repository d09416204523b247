#pragma once

#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"

namespace zemsdk_vq_infra {

/// Writes a file that may hold anything and does with it what hosts do: imports it in the format that its
/// extension names, walks, evaluates, copies, saves and destroys the scene, also the part of it that a failed
/// import leaves. `choice` tells how it is copied and saved.
///
/// Nothing may come of it but errors; a saved file can be read again.
void UseFile(KZemSdkManager* manager, const TemporaryFolder& folder, const std::string& name,
             const std::string& bytes, unsigned choice);

}  // namespace zemsdk_vq_infra
