#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Fetches a text over HTTP or HTTPS, for the caller to release with ZEMFree_Internet_Buffer. Null when the
/// transfer fails; a page that tells of an error is a text like any other.
ZEMSDK_API char* ZEMGet_Internet_Source_File(const char* url);

/// Null is accepted.
ZEMSDK_API void ZEMFree_Internet_Buffer(char* buffer);

}  // namespace zemsdk_vq_infra
