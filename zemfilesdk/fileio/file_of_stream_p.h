#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KChainedFile;

/// Returns the name of the file on disk that a stream reads. Returns an empty string for all other streams,
/// even if they have a name. The position of the stream doesn't change.
KString KZemGetFileOf(KChainedFile& stream);

}  // namespace zemsdk_vq_infra
