#pragma once

// The bodies of materials and textures.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemSurfaceMaterial;
class KZemTexture;

namespace native {

ZEMSDK_API void WriteMaterial(KZem& file, KZemSurfaceMaterial& material, RecordWriteForm& form);

/// The body tells the class, so this one also makes the material, or clones the reference, and applies the
/// template; null when nothing could be made.
ZEMSDK_API KZemSurfaceMaterial* ReadMaterial(KZem& file, const char* name, const char* subType,
                                             KZemSurfaceMaterial* reference, RecordReadForm& form);

ZEMSDK_API void WriteTexture(KZem& file, KZemTexture& texture, RecordWriteForm& form);
ZEMSDK_API void ReadTexture(KZem& file, KZemTexture& texture, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
