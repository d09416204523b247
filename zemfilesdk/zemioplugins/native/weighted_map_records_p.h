#pragma once

// Reads and writes the content of "GeometryWeightedMap" records. These don't contain the two geometries of a
// map, which are connected to it.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGeometryWeightedMap;

namespace native {

ZEMSDK_API void WriteGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordWriteForm& form);

/// Reads the properties and the mapping of `map`. The map gets no mapping if it has neither source nor
/// destination elements. If one of these counts is negative or too large, it gets none either, and the
/// reader's error is set.
///
/// Ignores relations with an index that is out of range.
ZEMSDK_API void ReadGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
