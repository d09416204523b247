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

/// A thread that it starts, or one that runs already.
///
/// Every operation answers false when no thread is attached: after a failed start and after `kill`. A thread
/// is never ended by force. The system may keep an ordinary user from raising a priority.
class ZEMSDK_API KMpThread {
public:
    using Routine = void (*)(void* argument);

    enum State : int {
        kRunning = 0,
        kReturned = 2,
        kNotAttached = 4,
    };

    /// Runs the routine in a new thread, which a suspended one begins only with `resume`. The affinity has
    /// one bit for each processor; 0 is the mask of the process.
    KMpThread(Routine routine, void* argument, KMpPriority priority, uint64_t affinity, bool suspended);
    KMpThread(Routine routine, void* argument, bool suspended);

    /// Stands for the calling thread, which goes on when the object is gone.
    KMpThread();

    /// As `kill`.
    ~KMpThread();

    KMpThread(const KMpThread&) = delete;
    KMpThread& operator=(const KMpThread&) = delete;

    bool affinity(uint64_t mask);
    bool prioritize(KMpPriority priority);

    /// Leaves the output unchanged when the system's priority is none of the scale.
    bool getPriority(KMpPriority& priority);

    /// Waits for the thread to end. False for the calling thread, which would wait for itself.
    bool join();

    /// True only for a thread that is suspended still; a running one can't be halted.
    bool suspend();
    bool resume();

    /// One of `State`.
    int state();

    /// Lets go of the thread. One that this object started gets 10 ms to end; when it still runs then, it
    /// runs on by itself and the answer is false. One that hasn't begun never will.
    bool kill();

private:
    std::shared_ptr<platform::Thread> mThread;  ///< Stays after `kill`, since it still points here.
    std::atomic<bool> mIsAttached{false};
    bool mHasStarted = false;  ///< This object made the thread.
};

/// The object that stands for the calling thread. A thread without one gets one that is never deleted.
ZEMSDK_API KMpThread* kMpSelf();

/// Ends a process at once: -1 is this one, a number above 0 the one with that id. False for any other.
ZEMSDK_API bool kMpKillProcess(int process);

}  // namespace zemsdk_vq_infra
