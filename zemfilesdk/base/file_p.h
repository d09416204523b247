#pragma once

#include <cstdarg>
#include <string>

namespace zemsdk_vq_infra {

/// The text that printf would write in the "C" locale, whatever its length. Empty when the format can't be
/// followed.
std::string FormatText(const char* format, va_list arguments);

}  // namespace zemsdk_vq_infra
