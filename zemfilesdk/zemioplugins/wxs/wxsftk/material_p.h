#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"

namespace zemsdk_vq_infra::wxsftk {

/// Reads a material like `GetMaterialByIndexwxs`, but ignores child chunks that aren't part of a material.
/// Returns false if there were any.
bool GetKnownMaterial(databasewxs* database, ulongwxs index, materialwxs** material);

}  // namespace zemsdk_vq_infra::wxsftk
