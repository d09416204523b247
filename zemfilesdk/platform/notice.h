#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Tells the person at the machine something: one line "caption: text" on standard error. Never waits; when
/// nobody reads there, the notice is lost.
ZEMSDK_API void ShowNotice(const char* caption, const char* text);

using NoticeFunction = void (*)(const char* caption, const char* text);

/// Has another function show the notices, in a window for instance, and returns the old one. Null restores
/// the line on standard error.
ZEMSDK_API NoticeFunction ReplaceNotice(NoticeFunction function);

}  // namespace zemsdk_vq_infra::platform
