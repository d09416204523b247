#pragma once

namespace zemsdk_vq_infra::platform {

/// The default function of `ShowNotice`.
void ShowSystemNotice(const char* caption, const char* text);

}  // namespace zemsdk_vq_infra::platform
