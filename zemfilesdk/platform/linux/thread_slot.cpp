#include "zemfilesdk/platform/thread_slot.h"

#include <new>

#include <pthread.h>

namespace zemsdk_vq_infra::platform {

ThreadSlot::ThreadSlot(Destroyer destroy)
{
    if (pthread_key_create(&mIndex, destroy) != 0) throw std::bad_alloc();
}

void* ThreadSlot::Get() const
{
    return pthread_getspecific(mIndex);
}

void ThreadSlot::Set(void* value) const
{
    if (pthread_setspecific(mIndex, value) != 0) throw std::bad_alloc();
}

}  // namespace zemsdk_vq_infra::platform
