#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Represents a thread of this process. `Start` creates a thread, and `Current` also works in threads that
/// other code has created.
///
/// The object can exist longer than the thread. The priority and the affinity of an ended thread can't be
/// changed. Threads are never ended by force, since they might have locked a mutex.
class ZEMSDK_API Thread {
public:
    static constexpr int kLowestPriority = -3;
    static constexpr int kHighestPriority = 3;

    /// Creates a thread that calls `routine`. If `suspended` is true, the thread waits for `Resume` before it
    /// calls `routine`. Returns null if the system can't create a thread.
    static std::shared_ptr<Thread> Start(std::function<void()> routine, bool suspended);

    /// Returns the calling thread. Always returns the same object in the same thread.
    static std::shared_ptr<Thread> Current();

    /// Whether the thread hasn't ended yet. Also returns true for a suspended thread.
    bool IsRunning() const;

    /// Lets a suspended thread call its routine. Does nothing if the thread isn't suspended. Always returns
    /// true.
    bool Resume();

    /// Whether the thread is still waiting for `Resume`. There is no function that suspends a running thread,
    /// since this wouldn't be safe.
    bool IsSuspended();

    /// Waits until the thread has ended and has destroyed its `thread_local` objects. Returns false
    /// immediately if the thread is the calling one.
    bool Wait();

    /// Waits for the thread to end, but no longer than `milliseconds`. A thread that is still suspended ends
    /// without calling its routine. Returns true if the thread has ended, and false immediately if it is the
    /// calling one.
    bool End(int milliseconds);

    /// Sets the priority, which must be from `kLowestPriority` to `kHighestPriority`. Returns false on
    /// failure, for example if this user may not set the priority.
    bool SetPriority(int priority);

    /// Gets the priority. Returns false on failure. Returns true but leaves `priority` unchanged if the
    /// thread has a system priority that `SetPriority` never sets.
    bool GetPriority(int& priority) const;

    /// Sets the processors on which the thread may run. Each bit of `mask` represents one of the first 64
    /// processors.
    bool SetAffinity(uint64_t mask);

    /// The object that represents the thread in higher layers, such as a `KMpThread`. Null by default.
    std::atomic<void*> object{nullptr};

    struct State;
    explicit Thread(std::unique_ptr<State> state);
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

private:
    bool IsCaller() const;

    std::unique_ptr<State> mState;
};

/// Registers functions that are called at each later fork of this process: `before` just before the fork, and
/// afterwards `inParent` in this process and `inChild` in the new one. Returns false if there isn't enough
/// memory. Windows processes never fork, so the functions aren't called there.
bool CallAroundFork(void (*before)(), void (*inParent)(), void (*inChild)());

}  // namespace zemsdk_vq_infra::platform
