#pragma once

// The layers of a geometry and their elements, with which the body of every geometry ends.

#include <map>
#include <string_view>
#include <vector>

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGeometry;
class KZemLayerElement;

namespace native {

/// "GeometryVersion", the records of the elements, the "Layer" and the "Shape" records. Polygons without
/// corners are not written, and neither are their entries in elements that are mapped by polygon.
ZEMSDK_API void WriteLayers(KZem& file, KZemGeometry& geometry, RecordWriteForm& form);

/// The records of the elements, then the "Layer" records. Points and polygons are read before. An
/// element that no "Layer" record names goes to the first layer that got none of its kind. Given the names of
/// some records of elements, all others are skipped.
ZEMSDK_API void ReadLayers(KZem& file, KZemGeometry& geometry, RecordReadForm& form,
                           const std::vector<std::string_view>& recordNames = {});

// The steps of these. A kind of element goes by the name of its records; nothing happens for an unknown one.

/// For each kind that has records, the number of that of each layer; -1 for a layer without one.
using KTypedIndices = std::map<std::string_view, std::vector<int>>;

/// The records of one kind, whose numbers go into `indices`.
ZEMSDK_API void WriteLayerElements(KZem& file, KZemGeometry& geometry, const char* recordName,
                                   KTypedIndices& indices, RecordWriteForm& form);
/// The same for all texture channels.
enum EChannelElements { eChannelTextures, eChannelUVs };
ZEMSDK_API void WriteChannelElements(KZem& file, KZemGeometry& geometry, EChannelElements elements,
                                     KTypedIndices& indices, RecordWriteForm& form);
/// The "Layer" records.
ZEMSDK_API void WriteLayerRecords(KZem& file, KZemGeometry& geometry, const KTypedIndices& indices);

/// Appended by number; null for a record that only holds its place. They belong to no layer yet.
ZEMSDK_API void ReadLayerElements(KZem& file, KZemGeometry& geometry, const char* recordName,
                                  std::vector<KZemLayerElement*>& elements);

/// The words for `KZemLayerElement::EMappingMode`. What has none is "NoMappingInformation", and the reverse.
ZEMSDK_API const char* GetMappingModeWord(int mode);
ZEMSDK_API int FindMappingMode(const char* word);

}  // namespace native
}  // namespace zemsdk_vq_infra
