#pragma once

// Reads and writes "GeometryWeightedMap" records. They don't contain the two geometries of a map, which are
// connected to the map.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGeometryWeightedMap;

namespace native {

ZEMSDK_API void WriteGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordWriteForm& form);

/// Reads the properties of `map`, and replaces its mapping if the record contains one. Ignores relations with
/// an index that is out of range.
///
/// The mapping becomes null if it has no elements. It also becomes null if the number of source or
/// destination elements is negative or too large. In this case, the reader's error is set.
ZEMSDK_API void ReadGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
