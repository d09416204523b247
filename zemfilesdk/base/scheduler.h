#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <unordered_set>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

struct KMpExecutor;

/// A piece of work that falls due again and again. The host derives its own record from it and owns it; until
/// the scheduler has let go of the task, the fields belong to the scheduler.
struct KMpTask {
    /// Bits of `flags`.
    enum Flag : uint64_t {
        kQueued = 1,      ///< Waits in the executor's queue. Whoever takes it from there clears the bit.
        kHandedOver = 2,  ///< Waits or runs. The executor clears the bit when the run is over.
        kRemovalRequested = 8,
    };

    KMpTask* link = nullptr;  ///< The next one in the executor's queue.
    KMpTask* left = nullptr;
    KMpTask* right = nullptr;
    uint64_t dueTime = 0;  ///< In microseconds of `kMpGetMicroseconds`, like all times here.
    uint64_t startTime = 0;
    int64_t baseIndex = 0;
    int64_t periodOccurrences = 0;  ///< So many runs in `periodMicroseconds`. Without a period: one run.
    int64_t periodMicroseconds = 0;
    double rate = 0;  ///< Runs per microsecond.
    int64_t occurrenceCount = 0;
    int32_t remainingRuns = 0;  ///< 0 or less: without end.
    KMpExecutor* executor = nullptr;
    std::atomic<uint64_t> flags{0};
};

/// Tasks that are due, the last one on top.
class ZEMSDK_API KMpTaskQueue {
public:
    void Put(KMpTask* task);

    /// Waits until there is a task.
    KMpTask* Take();

private:
    std::mutex mMutex;
    std::condition_variable mFilled;
    KMpTask* mHead = nullptr;
};

/// Runs tasks, with as many threads as the host gives it. It is handed tasks only while it has workers.
///
/// A worker takes a task from the queue, clears `KMpTask::kQueued`, runs it, clears `KMpTask::kHandedOver`
/// and counts `pendingCount` down. A task that falls due while it still waits or runs is left out that time.
struct KMpExecutor {
    std::atomic<int32_t> workerCount{0};
    std::atomic<int64_t> pendingCount{0};
    KMpTaskQueue queue;
};

/// Hands tasks to their executors when they are due. It has no thread: the host calls `schedule`
/// periodically, from one thread at a time. All else may be called from any thread.
class ZEMSDK_API KMpScheduler {
public:
    KMpScheduler() = default;
    KMpScheduler(const KMpScheduler&) = delete;
    KMpScheduler& operator=(const KMpScheduler&) = delete;

    /// Due at once; afterwards as the task's own period and remaining runs say. A task that is scheduled
    /// already stays as it is.
    void add(KMpTask* task);

    /// Due first at `start`, then `occurrences` times in every `seconds`, `count` times in all; without end
    /// when that is 0 or less.
    void add(KMpTask* task, uint64_t start, int64_t occurrences, int64_t seconds, int32_t count);

    /// Waits until the next `schedule` has taken the task out; so never call it from the thread that
    /// schedules. Returns at once for a task that isn't scheduled. The executor may still hold the task.
    void remove(KMpTask* task);

    /// The tick. Only the third argument counts: the scheduler. The others let it serve as the callback of a
    /// timer.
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
    KMpTask* mHeap = nullptr;  ///< A skew heap, the task that is due first on top.
    int64_t mRequests = 0;     ///< How many `remove` calls wait.
    /// What the heap holds. No mark in the task could say it, since a task may outlive its scheduler.
    std::unordered_set<const KMpTask*> mScheduled;
};

}  // namespace zemsdk_vq_infra
