#pragma once

namespace zemsdk_vq_infra::platform {

/// Returns the same letter for the upper-case and the lower-case form of a letter. Doesn't depend on the
/// operating system or the locale.
char32_t FoldCase(char32_t letter);

}  // namespace zemsdk_vq_infra::platform
