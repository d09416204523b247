#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KChainedFile;

/// The file on the disk that a host has opened as a stream, by the name that the stream tells; empty for any
/// other stream. That stays where it is.
KString KZemGetFileOf(KChainedFile& stream);

}  // namespace zemsdk_vq_infra
