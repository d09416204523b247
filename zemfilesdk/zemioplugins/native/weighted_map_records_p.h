#pragma once

// The body of a "GeometryWeightedMap" record. Its two geometries are connections.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGeometryWeightedMap;

namespace native {

/// It has no property block.
ZEMSDK_API void WriteGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordWriteForm& form);

/// Counts that are both 0 give no mapping; so do counts that are refused, which set the reader's error.
/// Relations with an index outside their side are left out.
ZEMSDK_API void ReadGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
