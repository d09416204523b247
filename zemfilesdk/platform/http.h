#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Fetches a text by http or https, redirects followed, and gives its whole body whatever the status.
///
/// False when the transfer fails, when it takes more than a minute, or when the server announces more than
/// 64 MiB. A body of which the server names no length is cut after 1 MiB.
ZEMSDK_API bool HttpGet(const std::string& url, const std::string& agent, std::string& body);

}  // namespace zemsdk_vq_infra::platform
