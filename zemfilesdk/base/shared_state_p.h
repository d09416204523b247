#pragma once

#include <mutex>
#include <shared_mutex>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Guards what the objects of all SDK managers share: classes, data types, options, weak pointers and the
/// like. A single mutex needs no locking order.
///
/// Don't hold it while listeners, plug-ins or callbacks of a host run: they may wait for another thread that
/// uses the library.
extern ZEMSDK_API std::recursive_mutex gSharedStateMutex;
using KSharedStateLock = std::lock_guard<std::recursive_mutex>;

/// Guards the table of `KZemStringSymbol`, which is read all the time and rarely changes. Code that holds it
/// must not lock `gSharedStateMutex`.
extern std::shared_mutex gSymbolMutex;

}  // namespace zemsdk_vq_infra
