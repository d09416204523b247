#pragma once

// Reads and writes the records of materials and textures.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemSurfaceMaterial;
class KZemTexture;

namespace native {

ZEMSDK_API void WriteMaterial(KZem& file, KZemSurfaceMaterial& material, RecordWriteForm& form);

/// Creates a material from the open block of a record, and applies the template. Returns null if the material
/// can't be created.
///
/// If `reference` isn't null, the new material is a reference clone of `reference`. Otherwise, its class
/// depends on the shading model. The shading model is `subType` or, if that is null or empty, the value in
/// the record.
ZEMSDK_API KZemSurfaceMaterial* ReadMaterial(KZem& file, const char* name, const char* subType,
                                             KZemSurfaceMaterial* reference, RecordReadForm& form);

/// Reads the part of a material's record that follows the shading model, and sets the values in `material`.
/// `version` is the value of "Version" in the record.
void ReadMaterialValues(KZem& file, KZemSurfaceMaterial& material, int version, RecordReadForm& form);

ZEMSDK_API void WriteTexture(KZem& file, KZemTexture& texture, RecordWriteForm& form);
ZEMSDK_API void ReadTexture(KZem& file, KZemTexture& texture, RecordReadForm& form);

// The functions below write and read parts of a texture's record that are the same in all native versions. If
// the record doesn't contain a part, the texture keeps its values.

void WriteTextureAlphaSource(KZem& file, const KZemTexture& texture);
void WriteTextureCropping(KZem& file, const KZemTexture& texture);
void WriteTextureMapping(KZem& file, const KZemTexture& texture);
void ReadTextureMapping(KZem& file, KZemTexture& texture);
/// Reads the translation and scaling of UVs, the alpha source and the cropping.
void ReadTextureTransform(KZem& file, KZemTexture& texture);

}  // namespace native
}  // namespace zemsdk_vq_infra
