#pragma once

#include "zemfilesdk/base/processor.h"

namespace zemsdk_vq_infra {

/// Starts the base library: the microsecond clock, the processors, and an object for the calling thread, all
/// to be found in `kMpInfo`. Calls may nest; the last `KBaseLib_Terminate` releases. One thread at a time.
ZEMSDK_API bool KBaseLib_Init();
ZEMSDK_API void KBaseLib_Terminate();

/// Starts or releases the parts whose `KMpState` bits are given, and answers the state afterwards.
ZEMSDK_API int kMpInit(int flags);
ZEMSDK_API int kMpUnInit(int flags);

}  // namespace zemsdk_vq_infra
