#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Downloads the content of a URL by HTTP or HTTPS, and follows redirects. Succeeds for every status code, so
/// `body` can contain the error page of the server. `agent` is sent to the server as the name of the client
/// (`User-Agent`).
///
/// Returns false if the transfer fails or takes more than a minute, or if the server announces more than 64
/// MiB. If the server doesn't announce a size, `body` is truncated after 1 MiB.
ZEMSDK_API bool HttpGet(const std::string& url, const std::string& agent, std::string& body);

}  // namespace zemsdk_vq_infra::platform
