#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"

namespace zemsdk_vq_infra::wxsftk {

/// As `GetMaterialByIndexwxs`, but passes over chunks that aren't of a material. False when there were any.
bool GetKnownMaterial(databasewxs* database, ulongwxs index, materialwxs** material);

}  // namespace zemsdk_vq_infra::wxsftk
