#include "zemfilesdk/platform/threads.h"

#include <condition_variable>
#include <mutex>
#include <utility>

#include "zemfilesdk/platform/thread_slot.h"
#include "zemfilesdk/platform/threads_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr int kForever = -1;

/// The slot for the `Thread` object of the calling thread. Its value is a pointer to a `std::shared_ptr`.
const ThreadSlot& GetCurrentSlot()
{
    static const ThreadSlot slot([](void* value) { delete static_cast<std::shared_ptr<Thread>*>(value); });
    return slot;
}

std::shared_ptr<Thread>* FindCurrent()
{
    return static_cast<std::shared_ptr<Thread>*>(GetCurrentSlot().Get());
}

/// Makes `thread` represent the calling thread.
void SetCurrent(const std::shared_ptr<Thread>& thread)
{
    auto value = std::make_unique<std::shared_ptr<Thread>>(thread);
    GetCurrentSlot().Set(value.get());
    value.release();
}

}  // namespace

struct Thread::State {
    std::mutex mutex;
    std::condition_variable changed;
    // Lock `mutex` before you use these members.
    bool isSuspended = false;
    bool isCancelled = false;
    /// Null until `Start` has created the thread. `Start` doesn't return before that, and the thread doesn't
    /// call its routine either. So later code can use this member without locking `mutex`.
    std::unique_ptr<SystemThread> system;

    /// Waits until the thread may call its routine. Returns false if it has to end instead.
    bool WaitForResume()
    {
        std::unique_lock<std::mutex> lock(mutex);
        changed.wait(lock, [this] { return system != nullptr && (!isSuspended || isCancelled); });
        return !isCancelled;
    }
};

Thread::Thread(std::unique_ptr<State> state) : mState(std::move(state)) {}

Thread::~Thread() = default;

std::shared_ptr<Thread> Thread::Start(std::function<void()> routine, bool suspended)
{
    auto thread = std::make_shared<Thread>(std::make_unique<State>());
    State& state = *thread->mState;
    state.isSuspended = suspended;
    auto system = SystemThread::Start([thread, routine = std::move(routine)] {
        SetCurrent(thread);
        if (thread->mState->WaitForResume()) routine();
    });
    if (system == nullptr) return nullptr;
    const std::lock_guard<std::mutex> lock(state.mutex);
    state.system = std::move(system);
    state.changed.notify_all();
    return thread;
}

std::shared_ptr<Thread> Thread::Current()
{
    if (FindCurrent() == nullptr) {
        auto state = std::make_unique<State>();
        state->system = std::make_unique<SystemThread>();
        SetCurrent(std::make_shared<Thread>(std::move(state)));
    }
    return *FindCurrent();
}

bool Thread::IsCaller() const
{
    const std::shared_ptr<Thread>* current = FindCurrent();
    return current != nullptr && current->get() == this;
}

bool Thread::IsRunning() const
{
    return !mState->system->Wait(0);
}

bool Thread::Resume()
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    mState->isSuspended = false;
    mState->changed.notify_all();
    return true;
}

bool Thread::IsSuspended()
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    return mState->isSuspended && !mState->isCancelled;
}

bool Thread::Wait()
{
    return !IsCaller() && mState->system->Wait(kForever);
}

bool Thread::End(int milliseconds)
{
    if (IsCaller()) return false;
    {
        const std::lock_guard<std::mutex> lock(mState->mutex);
        if (mState->isSuspended) {
            mState->isCancelled = true;
            mState->changed.notify_all();
            milliseconds = kForever;
        }
    }
    return mState->system->Wait(milliseconds);
}

bool Thread::SetPriority(int priority)
{
    return priority >= kLowestPriority && priority <= kHighestPriority &&
           mState->system->SetPriority(priority);
}

bool Thread::GetPriority(int& priority) const
{
    return mState->system->GetPriority(priority);
}

bool Thread::SetAffinity(uint64_t mask)
{
    return mState->system->SetAffinity(mask);
}

}  // namespace zemsdk_vq_infra::platform
