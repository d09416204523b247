#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <unordered_set>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

struct KMpExecutor;

/// A task that runs once or periodically. A host derives its own type from this struct, and owns the tasks.
/// While a task is scheduled, don't change its members. The only exceptions are the bits of `flags` that the
/// worker threads of a `KMpExecutor` have to clear.
struct KMpTask {
    /// The bits of `flags`.
    enum Flag : uint64_t {
        kQueued = 1,      ///< In the executor's queue. A worker clears this bit when it takes the task.
        kHandedOver = 2,  ///< In the queue or running. The worker clears this bit after the run.
        kRemovalRequested = 8,
    };

    KMpTask* link = nullptr;  ///< The next task in the executor's queue.
    KMpTask* left = nullptr;
    KMpTask* right = nullptr;
    uint64_t dueTime = 0;  ///< Time of the next run, on the clock of `kMpGetMicroseconds`.
    uint64_t startTime = 0;
    int64_t baseIndex = 0;
    int64_t periodOccurrences = 0;  ///< Number of runs in each period. If this is 0, the task runs only once.
    int64_t periodMicroseconds = 0;  ///< Length of a period. If this is 0, the task runs only once.
    double rate = 0;                 ///< Number of runs per microsecond.
    int64_t occurrenceCount = 0;
    int32_t remainingRuns = 0;  ///< Number of runs that are left. If this is 0 or less, there is no limit.
    KMpExecutor* executor = nullptr;
    std::atomic<uint64_t> flags{0};
};

/// Contains tasks that are due, until a worker thread takes them. `Take` returns the task that was added
/// last.
class ZEMSDK_API KMpTaskQueue {
public:
    void Put(KMpTask* task);

    /// Removes a task from the queue and returns it. If the queue is empty, waits for a task.
    KMpTask* Take();

private:
    std::mutex mMutex;
    std::condition_variable mFilled;
    KMpTask* mHead = nullptr;
};

/// Passes due tasks to worker threads. The library doesn't create these threads: the host has to start them,
/// and to set `workerCount` to their number. While `workerCount` is 0, due tasks are skipped.
///
/// In each worker thread, the host has to repeat these steps: take a task from `queue`, clear
/// `KMpTask::kQueued`, run the task, clear `KMpTask::kHandedOver`, and decrement `pendingCount`. If a task is
/// due again before its previous run has ended, the new run is skipped.
struct KMpExecutor {
    std::atomic<int32_t> workerCount{0};
    std::atomic<int64_t> pendingCount{0};
    KMpTaskQueue queue;
};

/// Passes due tasks to their executors. The scheduler has no thread of its own, so the host has to call
/// `schedule` periodically, from one thread at a time. The other functions can be called from several threads
/// at the same time.
class ZEMSDK_API KMpScheduler {
public:
    KMpScheduler() = default;
    KMpScheduler(const KMpScheduler&) = delete;
    KMpScheduler& operator=(const KMpScheduler&) = delete;

    /// Schedules a task, and makes it due immediately. The members of the task determine when it is repeated.
    /// Does nothing if the task is already scheduled.
    void add(KMpTask* task);

    /// Schedules a task whose first run is due at the time `start`, in microseconds of the clock
    /// `kMpGetMicroseconds`. The task runs `occurrences` times every `seconds` seconds, until it has run
    /// `count` times in total. If `count` is 0 or less, there is no limit. If `occurrences` or `seconds` is 0
    /// or less, the task runs only once. Does nothing if the task is already scheduled.
    void add(KMpTask* task, uint64_t start, int64_t occurrences, int64_t seconds, int32_t count);

    /// Removes a task from the scheduler. Waits until the next call of `schedule` has removed it. So don't
    /// call this function in the thread that calls `schedule`, or it waits forever. Returns immediately if
    /// the task isn't scheduled.
    ///
    /// Afterwards, the task can still be in the queue of its executor, or running.
    void remove(KMpTask* task);

    /// Passes all due tasks to their executors. `scheduler` must point to a `KMpScheduler`. The other
    /// parameters are ignored. They allow you to use this function as the callback of a timer.
    static void schedule(uint32_t timer, uint32_t message, void* scheduler, uint32_t first, uint32_t second);

private:
    static KMpTask* merge(KMpTask* a, KMpTask* b);
    void insert(KMpTask* task);
    KMpTask* remove();
    void RemoveRequested();
    void LetGo(KMpTask* task);
    void Run(uint64_t now);

    std::mutex mMutex;
    std::condition_variable mRemoved;
    KMpTask* mHeap = nullptr;  ///< Root of a skew heap: the task that is due first.
    int64_t mRequests = 0;     ///< Number of waiting `remove` calls.
    /// The tasks in the heap. A flag in each task couldn't replace this set: a task can outlive its
    /// scheduler, and would then still be marked as scheduled.
    std::unordered_set<const KMpTask*> mScheduled;
};

}  // namespace zemsdk_vq_infra
