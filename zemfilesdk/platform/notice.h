#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Shows a message to the user. By default, writes one line with `caption` and `text` to standard error, but
/// discards the message if writing could block.
ZEMSDK_API void ShowNotice(const char* caption, const char* text);

using NoticeFunction = void (*)(const char* caption, const char* text);

/// Sets the function that shows messages, for example in a window, and returns the previous function. Null
/// restores the default function, which writes to standard error.
ZEMSDK_API NoticeFunction ReplaceNotice(NoticeFunction function);

}  // namespace zemsdk_vq_infra::platform
