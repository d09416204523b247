#pragma once

#include "zemfilesdk/base/processor.h"

namespace zemsdk_vq_infra {

/// Initializes the base library, unless it is already initialized. `kMpInfo` then describes the clock and the
/// processors, and contains a `KMpThread` for the thread that made the first call. Always returns true.
///
/// Each call needs a matching call of `KBaseLib_Terminate`. Neither function is thread-safe.
ZEMSDK_API bool KBaseLib_Init();
/// Reverts one call of `KBaseLib_Init`. The base library stays initialized until each call of `KBaseLib_Init`
/// has been reverted.
ZEMSDK_API void KBaseLib_Terminate();

/// Initializes the parts of the base library whose `KMpState` bits are set in `flags`. Returns the bits of
/// all parts that are now initialized.
ZEMSDK_API int kMpInit(int flags);
/// Releases the parts of the base library whose `KMpState` bits are set in `flags`. Returns the bits of the
/// parts that are still initialized.
ZEMSDK_API int kMpUnInit(int flags);

}  // namespace zemsdk_vq_infra
