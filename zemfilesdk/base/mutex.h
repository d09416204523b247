#pragma once

#include <atomic>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {
namespace kzemmp {

/// A recursive lock that costs one pointer until somebody first takes it.
///
/// The constructor is constant, so that a static mutex is ready before any code runs. Two threads may take a
/// new mutex at the same moment.
class ZEMSDK_API KZemMutex {
public:
    constexpr KZemMutex() = default;
    ~KZemMutex();
    KZemMutex(const KZemMutex&) = delete;
    KZemMutex& operator=(const KZemMutex&) = delete;

    void Acquire();

    /// By the thread that holds it, once for each `Acquire`.
    void Release();

private:
    struct Lock;
    std::atomic<Lock*> mLock{nullptr};
};

/// Holds a mutex for a scope.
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
