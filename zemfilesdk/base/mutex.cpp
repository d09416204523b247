#include "zemfilesdk/base/mutex.h"

#include <memory>

#include "zemfilesdk/platform/lock.h"

namespace zemsdk_vq_infra {
namespace kzemmp {

struct KZemMutex::Lock {
    platform::Lock mutex;
};

KZemMutex::~KZemMutex()
{
    delete mLock.exchange(nullptr);
}

void KZemMutex::Acquire()
{
    Lock* lock = mLock.load(std::memory_order_acquire);
    if (lock == nullptr) {
        auto made = std::make_unique<Lock>();
        // If another thread has stored a lock in the meantime, `lock` receives that lock, and the new one is
        // deleted.
        if (mLock.compare_exchange_strong(lock, made.get(), std::memory_order_acq_rel)) lock = made.release();
    }
    lock->mutex.lock();
}

void KZemMutex::Release()
{
    if (Lock* lock = mLock.load(std::memory_order_acquire)) lock->mutex.unlock();
}

}  // namespace kzemmp
}  // namespace zemsdk_vq_infra
