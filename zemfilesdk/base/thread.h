#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

namespace platform {
class Thread;
}

enum KMpPriority : int {
    kMpIdle = -3,
    kMpLowest = -2,
    kMpBelowNormal = -1,
    kMpNormal = 0,
    kMpAboveNormal = 1,
    kMpHighest = 2,
    kMpTimeCritical = 3,
};

/// Starts a thread and controls it, or represents a thread that is already running.
///
/// If the thread couldn't be started, or after `kill`, this object has no thread. Functions that return
/// `bool` then return false. Not even `kill` ends a thread by force. `prioritize` can fail because the system
/// doesn't let ordinary users raise a priority.
class ZEMSDK_API KMpThread {
public:
    using Routine = void (*)(void* argument);

    enum State : int {
        kRunning = 0,
        kReturned = 2,
        kNotAttached = 4,
    };

    /// Starts a thread that calls `routine` with `argument`. If `suspended` is true, the thread first waits
    /// for a call of `resume`. `mask` has a bit for each processor on which the thread can run. 0 means all
    /// processors that the process can use.
    KMpThread(Routine routine, void* argument, KMpPriority priority, uint64_t mask, bool suspended);
    KMpThread(Routine routine, void* argument, bool suspended);

    /// Creates an object for the calling thread. Deleting the object doesn't end the thread.
    KMpThread();

    /// Calls `kill`, and so can wait up to 10 ms for the thread to end.
    ~KMpThread();

    KMpThread(const KMpThread&) = delete;
    KMpThread& operator=(const KMpThread&) = delete;

    bool affinity(uint64_t mask);
    bool prioritize(KMpPriority priority);

    /// Stores the priority of the thread in `priority`. If the system reports a value without a counterpart
    /// in `KMpPriority`, leaves `priority` unchanged but still returns true.
    bool getPriority(KMpPriority& priority);

    /// Waits until the thread has ended. If the thread itself calls `join`, returns false immediately,
    /// because a thread can't wait for its own end.
    bool join();

    /// Returns true if the thread was created suspended and `resume` hasn't been called yet. Does nothing
    /// else, because a running thread can't be suspended.
    bool suspend();
    bool resume();

    /// Returns a value of `State`. A thread that is still waiting for its first `resume` counts as running.
    int state();

    /// Detaches this object from its thread.
    ///
    /// If this object has started the thread, `kill` first waits up to 10 ms for the thread to end. A thread
    /// that is still running after that continues, and `kill` returns false. A thread that is still waiting
    /// for its first `resume` ends without calling its routine.
    bool kill();

private:
    std::shared_ptr<platform::Thread> mThread;  ///< Still set after `kill`: the destructor uses it.
    std::atomic<bool> mIsAttached{false};
    bool mHasStarted = false;  ///< Whether this object has started the thread.
};

/// Returns the object that represents the calling thread. If there is none, creates one that is never
/// deleted.
ZEMSDK_API KMpThread* kMpSelf();

/// Ends a process immediately, or the current process if `process` is -1. Returns false if this fails. It
/// always fails for 0, and for negative numbers other than -1.
///
/// On Windows, `process` is a handle with the right PROCESS_TERMINATE, converted to `int`. Don't pass the id
/// of a process: the number could be the handle of another one. On other systems, `process` is an id.
ZEMSDK_API bool kMpKillProcess(int process);

}  // namespace zemsdk_vq_infra
