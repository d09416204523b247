#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"

namespace zemsdk_vq_infra::wxsftk {

/// Reads a material like `GetMaterialByIndexwxs`, but skips unknown child chunks instead of recording an
/// error. Returns false if the material has such chunks. Maps without a strength in the file get a strength
/// of 1 instead of 0, since many programs leave out the strength of maps with full strength.
bool GetKnownMaterial(databasewxs* database, ulongwxs index, materialwxs** material);

}  // namespace zemsdk_vq_infra::wxsftk
