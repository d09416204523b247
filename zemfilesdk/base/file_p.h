#pragma once

#include <cstdarg>
#include <string>

namespace zemsdk_vq_infra {

/// Returns the text that `printf` would write in the "C" locale, or an empty string if `format` is invalid.
std::string FormatText(const char* format, va_list arguments);

}  // namespace zemsdk_vq_infra
