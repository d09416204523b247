#include "zemfilesdk/platform/threads.h"

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <future>
#include <iterator>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include "zemfilesdk/platform/thread_slot.h"
#include "zemfilesdk/platform/threads_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// The niceness of a thread for each priority, starting with `kLowestPriority`.
constexpr int kNiceness[] = {19, 10, 5, 0, -5, -10, -20};

}  // namespace

struct SystemThread::State {
    std::mutex mutex;
    std::condition_variable ended;
    bool hasEnded = false;
    const pid_t id = gettid();
    const pid_t process = getpid();

    /// What a thread stores in its slot, in order to set `hasEnded` at its end.
    struct Ending {
        std::shared_ptr<State> state;
        bool isPostponed = false;
    };

    static const ThreadSlot& GetSlot()
    {
        static const ThreadSlot slot(End);
        return slot;
    }

    static Ending* FindEnding() { return static_cast<Ending*>(GetSlot().Get()); }

    static void End(void* value)
    {
        auto* ending = static_cast<Ending*>(value);
        // The thread may still have to destroy the values of other slots. If this function sets the slot
        // again, the system calls it again after that.
        if (!std::exchange(ending->isPostponed, true)) return GetSlot().Set(ending);
        const std::unique_ptr<Ending> owner(ending);
        const std::lock_guard<std::mutex> lock(ending->state->mutex);
        ending->state->hasEnded = true;
        ending->state->ended.notify_all();
    }

    /// Gets the system's id of the thread. Returns false if the thread no longer exists. After a fork, only
    /// the thread that called `fork` exists in the new process, with a new id.
    bool FindId(pid_t& found) const
    {
        const Ending* caller = FindEnding();
        const bool isCaller = caller != nullptr && caller->state.get() == this;
        found = isCaller ? gettid() : id;
        return !hasEnded && (isCaller || process == getpid());
    }
};

std::unique_ptr<SystemThread> SystemThread::Start(std::function<void()> routine)
{
    std::promise<std::shared_ptr<State>> started;
    std::future<std::shared_ptr<State>> state = started.get_future();
    try {
        std::thread([started = std::move(started), routine = std::move(routine)]() mutable {
            started.set_value(SystemThread().mState);
            routine();
        }).detach();
    } catch (const std::system_error&) {
        return nullptr;
    }
    return std::unique_ptr<SystemThread>(new SystemThread(state.get()));
}

SystemThread::SystemThread()
{
    if (const State::Ending* known = State::FindEnding()) {
        mState = known->state;
        return;
    }
    mState = std::make_shared<State>();
    auto ending = std::make_unique<State::Ending>(State::Ending{mState});
    State::GetSlot().Set(ending.get());
    ending.release();
}

SystemThread::SystemThread(std::shared_ptr<State> state) : mState(std::move(state)) {}

SystemThread::~SystemThread() = default;

bool SystemThread::Wait(int milliseconds) const
{
    std::unique_lock<std::mutex> lock(mState->mutex);
    const auto hasEnded = [this] { return mState->hasEnded; };
    if (milliseconds >= 0) {
        return mState->ended.wait_for(lock, std::chrono::milliseconds(milliseconds), hasEnded);
    }
    mState->ended.wait(lock, hasEnded);
    return true;
}

// Priority and affinity. These functions lock the mutex while they use the thread's id. Otherwise, the thread
// could end, and the system could give its id to another thread.

bool SystemThread::SetPriority(int priority) const
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    const int niceness = kNiceness[priority - Thread::kLowestPriority];
    pid_t id = 0;
    return mState->FindId(id) && setpriority(PRIO_PROCESS, static_cast<id_t>(id), niceness) == 0;
}

bool SystemThread::GetPriority(int& priority) const
{
    const std::lock_guard<std::mutex> lock(mState->mutex);
    pid_t id = 0;
    if (!mState->FindId(id)) return false;
    errno = 0;
    const int niceness = getpriority(PRIO_PROCESS, static_cast<id_t>(id));
    if (errno != 0) return false;
    for (size_t i = 0; i < std::size(kNiceness); ++i) {
        if (kNiceness[i] == niceness) priority = Thread::kLowestPriority + static_cast<int>(i);
    }
    return true;
}

bool SystemThread::SetAffinity(uint64_t mask) const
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
