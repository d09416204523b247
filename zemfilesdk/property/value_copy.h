#pragma once

#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

/// Copies the value `src` to `dst`, and converts it to the type `dstType`. `dst` must point to an existing
/// value of this type. Properties use this function if callers get or set a value whose type isn't that of
/// the property.
///
/// Returns false and leaves `dst` unchanged if the conversion isn't possible, for example because a string
/// contains no date. Some conversions append to the value of `dst`: lists are appended to a string, and
/// strings and URIs are appended to a string list. To avoid this, pass an empty value as `dst`.
ZEMSDK_API bool zemCopy(void* dst, EZemType dstType, const void* src, EZemType srcType);

/// Whether two values of the same type are equal. Always returns false for `eZemNone` and `eZemReference`.
ZEMSDK_API bool zemIsEqual(const void* a, const void* b, EZemType type);

/// `zemColor3ListToString` and `zemColor4ListToString` append each color to `text`, in a form such as
/// ":1.000000,0.500000,0.000000". They always return true.
ZEMSDK_API bool zemColor3ListToString(KString& text, const zemColor3List& list);
ZEMSDK_API bool zemColor4ListToString(KString& text, const zemColor4List& list);

}  // namespace zemsdk_vq_infra
