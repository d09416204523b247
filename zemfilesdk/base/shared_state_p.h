#pragma once

#include <mutex>
#include <shared_mutex>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Protects the data that all SDK managers share, such as classes, data types, options and weak pointers. A
/// single mutex protects all of this data. So threads can't cause a deadlock by locking several mutexes in
/// different orders.
///
/// Unlock the mutex before you call a listener, a plug-in or a callback of the host. That code can wait for
/// another thread that needs the mutex, and then both threads wait forever.
extern ZEMSDK_API std::recursive_mutex gSharedStateMutex;
using KSharedStateLock = std::lock_guard<std::recursive_mutex>;

/// Protects the tables of `KZemStringSymbol` and `KZemSymbol`. Several threads can look up a
/// `KZemStringSymbol` at the same time.
///
/// Don't lock `gSharedStateMutex` while you hold this mutex. Other code locks the two mutexes in the opposite
/// order, so two threads could wait for each other forever.
extern std::shared_mutex gSymbolMutex;

}  // namespace zemsdk_vq_infra
