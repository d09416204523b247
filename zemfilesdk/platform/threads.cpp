#include "zemfilesdk/platform/threads.h"

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <system_error>
#include <thread>

#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

namespace zemsdk_vq_infra::platform {

namespace {

/// How willing a thread is to let others go first, by priority from -3 on.
constexpr int kNiceness[] = {19, 10, 5, 0, -5, -10, -20};

}  // namespace

struct Thread::State {
    enum Phase { kStarting, kAtGate, kRunning, kEnded };

    std::mutex mutex;
    std::condition_variable changed;
    Phase phase = kStarting;
    bool isGateOpen = false;
    bool isCancelled = false;
    pid_t id = 0;

    void SetPhase(Phase next)
    {
        const std::lock_guard<std::mutex> lock(mutex);
        phase = next;
        changed.notify_all();
    }

    /// The record of the calling thread. Its destruction is what ends the record, so that whoever waits finds
    /// the thread-local objects gone that were made after it.
    struct Holder {
        std::shared_ptr<Thread> thread;
        ~Holder()
        {
            if (thread != nullptr) thread->mState->SetPhase(kEnded);
        }
    };
    static thread_local Holder tCurrent;
};

thread_local Thread::State::Holder Thread::State::tCurrent;

Thread::Thread(std::unique_ptr<State> state) : mState(std::move(state)) {}

Thread::~Thread() = default;

std::shared_ptr<Thread> Thread::Start(std::function<void()> routine, bool suspended)
{
    auto thread = std::make_shared<Thread>(std::make_unique<State>());
    State& state = *thread->mState;
    state.isGateOpen = !suspended;
    try {
        std::thread([thread, routine = std::move(routine)]() mutable {
            State::tCurrent.thread = std::move(thread);
            State& own = *State::tCurrent.thread->mState;
            {
                std::unique_lock<std::mutex> lock(own.mutex);
                own.id = gettid();
                own.phase = State::kAtGate;
                own.changed.notify_all();
                own.changed.wait(lock, [&] { return own.isGateOpen || own.isCancelled; });
                if (own.isCancelled) return;
                own.phase = State::kRunning;
            }
            routine();
        }).detach();
    } catch (const std::system_error&) {
        return nullptr;
    }
    std::unique_lock<std::mutex> lock(state.mutex);
    state.changed.wait(lock, [&] { return state.phase != State::kStarting; });
    return thread;
}

std::shared_ptr<Thread> Thread::Current()
{
    std::shared_ptr<Thread>& current = State::tCurrent.thread;
    if (current == nullptr) {
        current = std::make_shared<Thread>(std::make_unique<State>());
        current->mState->id = gettid();
        current->mState->isGateOpen = true;
        current->mState->phase = State::kRunning;
    }
    return current;
}

bool Thread::IsRunning() const
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    return mState->phase != State::kEnded;
}

bool Thread::Resume()
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    mState->isGateOpen = true;
    mState->changed.notify_all();
    return true;
}

bool Thread::Suspend()
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    return mState->phase == State::kAtGate && !mState->isGateOpen;
}

bool Thread::Wait()
{
    if (State::tCurrent.thread.get() == this) return false;
    std::unique_lock<std::mutex> lock(mState->mutex);
    mState->changed.wait(lock, [&] { return mState->phase == State::kEnded; });
    return true;
}

bool Thread::End(int milliseconds)
{
    if (State::tCurrent.thread.get() == this) return false;
    std::unique_lock<std::mutex> lock(mState->mutex);
    const auto hasEnded = [&] { return mState->phase == State::kEnded; };
    if (mState->phase == State::kAtGate && !mState->isGateOpen) {
        mState->isCancelled = true;
        mState->changed.notify_all();
        mState->changed.wait(lock, hasEnded);
        return true;
    }
    return mState->changed.wait_for(lock, std::chrono::milliseconds(milliseconds), hasEnded);
}

// The lock keeps the thread from ending meanwhile: its id could then be another thread's.

bool Thread::SetPriority(int priority)
{
    if (priority < kLowestPriority || priority > kHighestPriority) return false;
    const std::lock_guard<std::mutex> lock(mState->mutex);
    return mState->phase != State::kEnded && setpriority(PRIO_PROCESS, static_cast<id_t>(mState->id),
                                                         kNiceness[priority - kLowestPriority]) == 0;
}

bool Thread::GetPriority(int& priority) const
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    if (mState->phase == State::kEnded) return false;
    errno = 0;
    const int niceness = getpriority(PRIO_PROCESS, static_cast<id_t>(mState->id));
    if (errno != 0) return false;
    for (size_t i = 0; i < std::size(kNiceness); ++i) {
        if (kNiceness[i] == niceness) priority = kLowestPriority + static_cast<int>(i);
    }
    return true;
}

bool Thread::SetAffinity(uint64_t mask)
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int i = 0; i < 64; ++i) {
        if ((mask >> i & 1) != 0) CPU_SET(i, &processors);
    }
    const std::lock_guard<std::mutex> lock(mState->mutex);
    return mState->phase != State::kEnded &&
           sched_setaffinity(mState->id, sizeof processors, &processors) == 0;
}

}  // namespace zemsdk_vq_infra::platform
