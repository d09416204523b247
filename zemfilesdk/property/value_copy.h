#pragma once

#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

/// Converts a value of one type into an existing value of another; callers read and write properties in any
/// type they like, and this is how.
///
/// False, with the destination unchanged, when nothing leads from the one type to the other or the text is no
/// date. Text and string lists grow: lists are appended to a text, and texts and URIs to a string list, so
/// start from an empty one.
ZEMSDK_API bool zemCopy(void* dst, EZemType dstType, const void* src, EZemType srcType);

/// Whether two values of one type are equal. Always false for eZemNone and eZemReference.
ZEMSDK_API bool zemIsEqual(const void* a, const void* b, EZemType type);

/// Append ":" and the numbers, joined by ",", of each colour. Always true.
ZEMSDK_API bool zemColor3ListToString(KString& text, const zemColor3List& list);
ZEMSDK_API bool zemColor4ListToString(KString& text, const zemColor4List& list);

}  // namespace zemsdk_vq_infra
