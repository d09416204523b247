#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Downloads a text over HTTP or HTTPS. Free the result with `ZEMFree_Internet_Buffer`. Returns null if the
/// transfer fails or takes longer than a minute, or if libcurl isn't installed on a Linux system. If the
/// server responds with an error, such as 404, returns the text of its error page.
///
/// If the response has no `Content-Length` header, returns at most the first 1 MiB of the text.
ZEMSDK_API char* ZEMGet_Internet_Source_File(const char* url);

/// Frees a text that `ZEMGet_Internet_Source_File` has returned. `buffer` can be null.
ZEMSDK_API void ZEMFree_Internet_Buffer(char* buffer);

}  // namespace zemsdk_vq_infra
