#pragma once

// Reads and writes the records of binding tables, binding operators, layered textures and caches. Also writes
// objects whose records contain only properties.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemBindingTableBase;
class KZemCache;
class KZemLayeredTexture;

namespace native {

/// Writes the record "Version" and the properties of an object. The records of collections, generic nodes,
/// implementations and caches contain nothing else.
ZEMSDK_API void WriteSimpleObject(KZem& file, KZemObject& object, RecordWriteForm& form);

/// Reads a cache. If its absolute path doesn't lead to a file, but its relative path does, corrects the
/// absolute path. The relative path starts at the folder of the scene file.
ZEMSDK_API void ReadCache(KZem& file, KZemCache& cache, RecordReadForm& form);

/// Writes a binding table or a binding operator.
ZEMSDK_API void WriteBindingTable(KZem& file, KZemBindingTableBase& table, RecordWriteForm& form);
/// Reads a binding table or a binding operator. Replaces all existing entries, such as those that a reference
/// clone has copied from its original.
ZEMSDK_API void ReadBindingTable(KZem& file, KZemBindingTableBase& table, RecordReadForm& form);

ZEMSDK_API void WriteLayeredTexture(KZem& file, KZemLayeredTexture& texture, RecordWriteForm& form);
/// Reads a layered texture, including the blend modes of its input textures. The input textures are connected
/// later.
ZEMSDK_API void ReadLayeredTexture(KZem& file, KZemLayeredTexture& texture, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
