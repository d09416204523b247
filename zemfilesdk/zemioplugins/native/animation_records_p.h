#pragma once

// Reads and writes the records of animation stacks and animation curves. Animation layers and curve nodes
// need no functions here, because their records contain only properties.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;
class KZemAnimCurve;
class KZemAnimStack;

namespace native {

ZEMSDK_API void WriteAnimStack(KZem& file, KZemAnimStack& stack, RecordWriteForm& form);
ZEMSDK_API void ReadAnimStack(KZem& file, KZemAnimStack& stack, RecordReadForm& form);

/// Writes a curve. Don't call this for curves without keys: files contain no records for them.
ZEMSDK_API void WriteAnimCurve(KZem& file, KZemAnimCurve& curve, RecordWriteForm& form);

ZEMSDK_API void ReadAnimCurve(KZem& file, KZemAnimCurve& curve, RecordReadForm& form);

/// Prevents damaged keys from making the whole import fail. If the last error of `file` reports them,
/// replaces it with `before`, the error from before the keys were read. Keeps all other errors.
void IgnoreDamagedKeys(KZem& file, const KError& before);

}  // namespace native
}  // namespace zemsdk_vq_infra
