#include "zemfilesdk/platform/threads.h"

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

namespace zemsdk_vq_infra::platform {

namespace {

/// The niceness of a thread for each priority, starting with `kLowestPriority`.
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
    pid_t process = getpid();

    void SetPhase(Phase next)
    {
        const std::lock_guard<std::mutex> lock(mutex);
        phase = next;
        changed.notify_all();
    }

    bool IsCaller() const { return tCurrent != nullptr && (*tCurrent)->mState.get() == this; }

    /// Gets the system's id of the thread. Returns false if the thread no longer exists. After a fork, only
    /// the thread that called `fork` exists in the new process, with a new id.
    bool FindId(pid_t& found) const
    {
        found = IsCaller() ? gettid() : id;
        return phase != kEnded && (IsCaller() || process == getpid());
    }

    /// Makes `thread` represent the calling thread. The thread counts as ended when all `thread_local`
    /// objects that are created after this call have been destroyed.
    static void Adopt(std::shared_ptr<Thread> thread)
    {
        struct Ender {
            ~Ender()
            {
                const std::unique_ptr<std::shared_ptr<Thread>> record(std::exchange(tCurrent, nullptr));
                (*record)->mState->SetPhase(kEnded);
            }
        };
        tCurrent = new std::shared_ptr<Thread>(std::move(thread));
        thread_local Ender ender;
    }

    /// The `Thread` object of the calling thread. This is a plain pointer, because destructors and exit
    /// handlers can use it after the `thread_local` objects have been destroyed.
    static thread_local std::shared_ptr<Thread>* tCurrent;
};

thread_local std::shared_ptr<Thread>* Thread::State::tCurrent = nullptr;

Thread::Thread(std::unique_ptr<State> state) : mState(std::move(state)) {}

Thread::~Thread() = default;

std::shared_ptr<Thread> Thread::Start(std::function<void()> routine, bool suspended)
{
    auto thread = std::make_shared<Thread>(std::make_unique<State>());
    State& state = *thread->mState;
    state.isGateOpen = !suspended;
    try {
        std::thread([thread, routine = std::move(routine)]() mutable {
            State& own = *thread->mState;
            State::Adopt(std::move(thread));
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
    if (State::tCurrent == nullptr) {
        auto state = std::make_unique<State>();
        state->id = gettid();
        state->isGateOpen = true;
        state->phase = State::kRunning;
        State::Adopt(std::make_shared<Thread>(std::move(state)));
    }
    return *State::tCurrent;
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

bool Thread::IsSuspended()
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    return mState->phase == State::kAtGate && !mState->isGateOpen;
}

bool Thread::Wait()
{
    if (mState->IsCaller()) return false;
    std::unique_lock<std::mutex> lock(mState->mutex);
    mState->changed.wait(lock, [&] { return mState->phase == State::kEnded; });
    return true;
}

bool Thread::End(int milliseconds)
{
    if (mState->IsCaller()) return false;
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

// Priority and affinity. These functions lock the mutex while they use the thread's id. Otherwise, the thread
// could end, and the system could give its id to another thread.

bool Thread::SetPriority(int priority)
{
    if (priority < kLowestPriority || priority > kHighestPriority) return false;
    const std::lock_guard<std::mutex> lock(mState->mutex);
    pid_t id = 0;
    return mState->FindId(id) &&
           setpriority(PRIO_PROCESS, static_cast<id_t>(id), kNiceness[priority - kLowestPriority]) == 0;
}

bool Thread::GetPriority(int& priority) const
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    pid_t id = 0;
    if (!mState->FindId(id)) return false;
    errno = 0;
    const int niceness = getpriority(PRIO_PROCESS, static_cast<id_t>(id));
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
    pid_t id = 0;
    return mState->FindId(id) && sched_setaffinity(id, sizeof processors, &processors) == 0;
}

bool CallAroundFork(void (*before)(), void (*inParent)(), void (*inChild)())
{
    return pthread_atfork(before, inParent, inChild) == 0;
}

}  // namespace zemsdk_vq_infra::platform
