#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// One thread of this process: one that `Start` made, or any other that asked for `Current`.
///
/// The record outlives the thread as long as somebody holds it; of a thread that has ended nothing can be
/// changed any more. No thread is ever ended by force, since it may hold locks.
class ZEMSDK_API Thread {
public:
    static constexpr int kLowestPriority = -3;
    static constexpr int kHighestPriority = 3;

    /// Runs the routine in a new thread. A suspended one waits before its first step until `Resume`. Null
    /// when the system has no thread to give.
    static std::shared_ptr<Thread> Start(std::function<void()> routine, bool suspended);

    /// The calling thread: the same record each time.
    static std::shared_ptr<Thread> Current();

    bool IsRunning() const;

    /// Lets a suspended thread begin. True also when it runs already.
    bool Resume();

    /// True only for a thread that is suspended still: a running one can't be halted safely.
    bool Suspend();

    /// Waits until the thread has ended, its thread-local objects included. False for the calling thread.
    bool Wait();

    /// Waits no longer than that; true when the thread has ended. One that hasn't begun never will, and ends.
    bool End(int milliseconds);

    /// From -3 to 3. What the system doesn't allow this user answers false.
    bool SetPriority(int priority);

    /// False when the priority can't be read. One outside the scale leaves the output unchanged.
    bool GetPriority(int& priority) const;

    /// The processors that the thread may run on, one bit for each of the first 64.
    bool SetAffinity(uint64_t mask);

    /// Whatever stands for the thread on the floors above; null at first.
    std::atomic<void*> object{nullptr};

    struct State;
    explicit Thread(std::unique_ptr<State> state);
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

private:
    std::unique_ptr<State> mState;
};

/// Has `before` called before each fork, then `inParent`, and `inChild` in the new process. Returns false if
/// the system has no memory for that.
bool CallAroundFork(void (*before)(), void (*inParent)(), void (*inChild)());

}  // namespace zemsdk_vq_infra::platform
