#pragma once

// Reads and writes the layers of geometries and their layer elements.

#include <map>
#include <string_view>
#include <vector>

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGeometry;
class KZemLayerElement;

namespace native {

/// Writes the record "GeometryVersion", the layer elements, the layers and the shapes of a geometry. If an
/// element is mapped by polygon, leaves out the values for polygons without corners, because files don't
/// contain these polygons.
ZEMSDK_API void WriteLayers(KZem& file, KZemGeometry& geometry, RecordWriteForm& form);

/// Reads the layer elements and the layers of a geometry. Its control points and polygons must have been read
/// before. If no "Layer" record lists an element, adds it to the first layer without an element of the same
/// kind.
///
/// If `recordNames` contains names, such as "LayerElementUV", reads only the elements in records with these
/// names.
ZEMSDK_API void ReadLayers(KZem& file, KZemGeometry& geometry, RecordReadForm& form,
                           const std::vector<std::string_view>& recordNames = {});

// The functions from here to `ReadLayerElements` perform single steps of `WriteLayers` and `ReadLayers`.
// `recordName` selects the kind of layer element, such as "LayerElementUV". The functions do nothing if the
// name is unknown.

/// Maps a record name, such as "LayerElementUV", to a list with an index for each layer of the geometry. This
/// is the index of the layer's element among the records with this name. It is -1 if the layer has no such
/// element, or if the element has no record.
using KTypedIndices = std::map<std::string_view, std::vector<int>>;

/// Writes the layer elements of one kind, and adds their indices to `indices`.
ZEMSDK_API void WriteLayerElements(KZem& file, KZemGeometry& geometry, const char* recordName,
                                   KTypedIndices& indices, RecordWriteForm& form);
/// Selects what `WriteChannelElements` writes.
enum EChannelElements { eChannelTextures, eChannelUVs };
/// Writes the textures or the UVs of all texture channels, such as diffuse and specular. Adds their indices
/// to `indices`.
ZEMSDK_API void WriteChannelElements(KZem& file, KZemGeometry& geometry, EChannelElements elements,
                                     KTypedIndices& indices, RecordWriteForm& form);
/// Writes a "Layer" record for each layer that has elements. The record contains the indices of these
/// elements.
ZEMSDK_API void WriteLayerRecords(KZem& file, KZemGeometry& geometry, const KTypedIndices& indices);

/// Reads the layer elements of one kind and appends them to `elements`, but doesn't add them to a layer.
/// Appends null for a user data record without a block.
ZEMSDK_API void ReadLayerElements(KZem& file, KZemGeometry& geometry, const char* recordName,
                                  std::vector<KZemLayerElement*>& elements);

/// Returns the word that files contain for a `KZemLayerElement::EMappingMode`, such as "ByPolygon". Returns
/// "NoMappingInformation" if the mode is unknown.
ZEMSDK_API const char* GetMappingModeWord(int mode);
/// Returns the mode for a word in a file, or `eNone` if the word is unknown.
ZEMSDK_API int FindMappingMode(const char* word);

}  // namespace native
}  // namespace zemsdk_vq_infra
