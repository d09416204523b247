#pragma once

#include <atomic>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {
namespace kzemmp {

/// A recursive mutex. It is as small as a pointer, and allocates more memory only when it is first acquired.
///
/// The constructor is `constexpr`, so a global mutex can be used even while other global objects are
/// initialized.
class ZEMSDK_API KZemMutex {
public:
    constexpr KZemMutex() = default;
    ~KZemMutex();
    KZemMutex(const KZemMutex&) = delete;
    KZemMutex& operator=(const KZemMutex&) = delete;

    void Acquire();

    /// Releases the mutex. The thread that has acquired it has to call this once for each `Acquire`.
    void Release();

private:
    struct Lock;
    std::atomic<Lock*> mLock{nullptr};
};

/// Acquires a mutex, and releases it at the end of the scope.
class ZEMSDK_API KZemMutexHelper {
public:
    explicit KZemMutexHelper(KZemMutex& mutex) : mMutex(mutex) { mMutex.Acquire(); }
    ~KZemMutexHelper() { mMutex.Release(); }
    KZemMutexHelper(const KZemMutexHelper&) = delete;
    KZemMutexHelper& operator=(const KZemMutexHelper&) = delete;

private:
    KZemMutex& mMutex;
};

}  // namespace kzemmp
}  // namespace zemsdk_vq_infra
