#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KChainedFile;

/// Returns the name of the file on disk that a stream reads. Returns an empty string if the stream reads
/// something else, even if the stream has a name. The position of the stream doesn't change.
KString KZemGetFileOf(KChainedFile& stream);

}  // namespace zemsdk_vq_infra
