#pragma once

// The bodies of animation objects. Those of layers and curve nodes are their property block alone.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;
class KZemAnimCurve;
class KZemAnimStack;

namespace native {

ZEMSDK_API void WriteAnimStack(KZem& file, KZemAnimStack& stack, RecordWriteForm& form);
ZEMSDK_API void ReadAnimStack(KZem& file, KZemAnimStack& stack, RecordReadForm& form);

/// The caller writes no record for a curve without keys.
ZEMSDK_API void WriteAnimCurve(KZem& file, KZemAnimCurve& curve, RecordWriteForm& form);

ZEMSDK_API void ReadAnimCurve(KZem& file, KZemAnimCurve& curve, RecordReadForm& form);

/// Damaged keys don't fail a read: unlike any other body, those of curves put the file's error record back as
/// it was before them when that is all that is wrong. A damaged array or an unreadable value stays in it.
void IgnoreDamagedKeys(KZem& file, const KError& before);

}  // namespace native
}  // namespace zemsdk_vq_infra
