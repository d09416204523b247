#pragma once

#include <mutex>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// A recursive mutex: the thread that has locked it can lock it again.
#ifdef _WIN32
class ZEMSDK_API Lock {
public:
    Lock();
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    // These functions have the names that `std::lock_guard` expects.

    void lock();
    void unlock();

private:
    static constexpr int kSectionSize = 40;

    /// Contains a `CRITICAL_SECTION`. The type isn't used here, because each file that includes this header
    /// would have to include <windows.h>.
    alignas(void*) unsigned char mSection[kSectionSize];
};
#else
class Lock : public std::recursive_mutex {};
#endif

using LockGuard = std::lock_guard<Lock>;

}  // namespace zemsdk_vq_infra::platform
