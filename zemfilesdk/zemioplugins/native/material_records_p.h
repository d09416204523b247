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

/// What follows the shading model, into a material that is there.
void ReadMaterialValues(KZem& file, KZemSurfaceMaterial& material, int version, RecordReadForm& form);

ZEMSDK_API void WriteTexture(KZem& file, KZemTexture& texture, RecordWriteForm& form);
ZEMSDK_API void ReadTexture(KZem& file, KZemTexture& texture, RecordReadForm& form);

// Records of textures that all versions hold alike. Missing ones change nothing.

void WriteTextureAlphaSource(KZem& file, const KZemTexture& texture);
void WriteTextureCropping(KZem& file, const KZemTexture& texture);
void WriteTextureMapping(KZem& file, const KZemTexture& texture);
void ReadTextureMapping(KZem& file, KZemTexture& texture);
/// The UV transform, the alpha source and the cropping.
void ReadTextureTransform(KZem& file, KZemTexture& texture);

}  // namespace native
}  // namespace zemsdk_vq_infra
