#pragma once

// The bodies of animation objects. Those of layers and curve nodes are their property block alone.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemAnimCurve;
class KZemAnimStack;

namespace native {

ZEMSDK_API void WriteAnimStack(KZem& file, KZemAnimStack& stack, RecordWriteForm& form);
ZEMSDK_API void ReadAnimStack(KZem& file, KZemAnimStack& stack, RecordReadForm& form);

/// The caller writes no record for a curve without keys.
ZEMSDK_API void WriteAnimCurve(KZem& file, KZemAnimCurve& curve, RecordWriteForm& form);

/// Damaged keys don't fail the read: unlike any other body, this one puts the file's error record back as it
/// was when they are all that is wrong. A damaged array or an unreadable value stays in it.
ZEMSDK_API void ReadAnimCurve(KZem& file, KZemAnimCurve& curve, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
