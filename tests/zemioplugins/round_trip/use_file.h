#pragma once

#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"

namespace zemsdk_vq_infra {

/// Writes `bytes` to a file, and uses this file as hosts do: imports the scene, and then evaluates, copies,
/// saves and destroys it. If the import fails, uses the part that was read. The extension of `name`
/// determines the import format. `choice` selects options, the type of the copies and the format for saving.
///
/// The bytes can be damaged. This can cause errors, but no crashes. If the scene is saved without an error,
/// expects that the new file can be imported.
void UseFile(KZemSdkManager* manager, const TemporaryFolder& folder, const std::string& name,
             const std::string& bytes, unsigned choice);

}  // namespace zemsdk_vq_infra
