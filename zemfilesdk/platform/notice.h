#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Shows a message to the user.
///
/// On Windows, opens a message box by default, and returns when the user has closed it. If the process has no
/// visible desktop, as in a service, sends the message to the debugger instead.
///
/// On other systems, writes one line with `caption` and `text` to standard error by default, but discards the
/// message if writing could block.
ZEMSDK_API void ShowNotice(const char* caption, const char* text);

using NoticeFunction = void (*)(const char* caption, const char* text);

/// Sets the function that shows messages, and returns the previous function. Null restores the default
/// function.
ZEMSDK_API NoticeFunction ReplaceNotice(NoticeFunction function);

/// Returns the reason why the last system call of this thread has failed, in words for the user.
std::string GetLastErrorText();

}  // namespace zemsdk_vq_infra::platform
