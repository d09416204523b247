#pragma once

// The layers of a geometry and their elements, with which the body of every geometry ends.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGeometry;

namespace native {

/// "GeometryVersion", the records of the elements, the "Layer" and the "Shape" records. Polygons without
/// corners are not written, and neither are their entries in elements that are mapped by polygon.
ZEMSDK_API void WriteLayers(KZem& file, KZemGeometry& geometry, RecordWriteForm& form);

/// The records of the elements, then the "Layer" records. Points and polygons are read before. An
/// element that no "Layer" record names goes to the first layer that got none of its kind.
ZEMSDK_API void ReadLayers(KZem& file, KZemGeometry& geometry, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
