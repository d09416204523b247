#pragma once

// The bodies of binding tables and operators, of layered textures, and of objects that are little more than
// their properties.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemBindingTableBase;
class KZemCache;
class KZemLayeredTexture;

namespace native {

/// "Version" and the property block, which is all that a reader needs. For collections, generic nodes,
/// implementations, caches and the deformers that play them.
ZEMSDK_API void WriteSimpleObject(KZem& file, KZemObject& object, RecordWriteForm& form);

/// A cache whose file isn't at its absolute name finds it by the relative one, from the file that is read.
ZEMSDK_API void ReadCache(KZem& file, KZemCache& cache, RecordReadForm& form);

/// For operators too.
ZEMSDK_API void WriteBindingTable(KZem& file, KZemBindingTableBase& table, RecordWriteForm& form);
/// The record's entries replace those that a clone brought from its original.
ZEMSDK_API void ReadBindingTable(KZem& file, KZemBindingTableBase& table, RecordReadForm& form);

ZEMSDK_API void WriteLayeredTexture(KZem& file, KZemLayeredTexture& texture, RecordWriteForm& form);
/// The inputs find their modes when they are connected.
ZEMSDK_API void ReadLayeredTexture(KZem& file, KZemLayeredTexture& texture, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
