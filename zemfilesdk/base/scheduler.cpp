#include "zemfilesdk/base/scheduler.h"

#include <numeric>
#include <utility>
#include <vector>

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/base/processor.h"

namespace zemsdk_vq_infra {

namespace {

bool IsRepeated(const KMpTask& task)
{
    return task.periodOccurrences > 0 && task.periodMicroseconds > 0;
}

bool IsStopRequested(const KMpTask& task)
{
    return (task.flags & KMpTask::kRemovalRequested) != 0;
}

/// Returns the time of the next run. Calculates it from the start time instead of the previous run, so that
/// rounding errors don't add up.
uint64_t GetNextDueTime(const KMpTask& task)
{
    const int64_t index = task.occurrenceCount - task.baseIndex;
    const int64_t periods = index / task.periodOccurrences;
    const int64_t rest = index % task.periodOccurrences;
    const auto share = static_cast<KInt128>(rest) * task.periodMicroseconds / task.periodOccurrences;
    return task.startTime + static_cast<uint64_t>(periods) * static_cast<uint64_t>(task.periodMicroseconds) +
           static_cast<uint64_t>(share);
}

void HandOver(KMpTask* task)
{
    KMpExecutor* executor = task->executor;
    if (executor == nullptr || executor->workerCount <= 0) return;
    if ((task->flags.fetch_or(KMpTask::kQueued) & KMpTask::kQueued) != 0) return;
    if ((task->flags.fetch_or(KMpTask::kHandedOver) & KMpTask::kHandedOver) != 0) {
        task->flags.fetch_and(~uint64_t{KMpTask::kQueued});
        return;
    }
    ++executor->pendingCount;
    executor->queue.Put(task);
}

}  // namespace

void KMpTaskQueue::Put(KMpTask* task)
{
    const std::lock_guard<std::mutex> lock(mMutex);
    task->link = mHead;
    mHead = task;
    mFilled.notify_one();
}

KMpTask* KMpTaskQueue::Take()
{
    std::unique_lock<std::mutex> lock(mMutex);
    mFilled.wait(lock, [this] { return mHead != nullptr; });
    return std::exchange(mHead, mHead->link);
}

void KMpScheduler::add(KMpTask* task)
{
    const std::lock_guard<std::mutex> lock(mMutex);
    if (!mScheduled.insert(task).second) return;
    task->dueTime = kMpGetMicroseconds();
    insert(task);
}

void KMpScheduler::add(KMpTask* task, uint64_t start, int64_t occurrences, int64_t seconds, int32_t count)
{
    constexpr int64_t kMicrosecondsPerSecond = 1'000'000;
    const std::lock_guard<std::mutex> lock(mMutex);
    if (!mScheduled.insert(task).second) return;
    int64_t microseconds = 0;
    if (KMultiplyOverflows(seconds, kMicrosecondsPerSecond, microseconds)) microseconds = 0;
    const bool isRepeated = occurrences > 0 && microseconds > 0;
    const int64_t divisor = isRepeated ? std::gcd(occurrences, microseconds) : 1;
    task->periodOccurrences = isRepeated ? occurrences / divisor : 0;
    task->periodMicroseconds = isRepeated ? microseconds / divisor : 0;
    task->rate = isRepeated ? static_cast<double>(occurrences) / static_cast<double>(microseconds) : 0;
    task->occurrenceCount = 0;
    task->baseIndex = 0;
    task->startTime = start;
    task->remainingRuns = count;
    task->dueTime = start;
    insert(task);
}

void KMpScheduler::remove(KMpTask* task)
{
    std::unique_lock<std::mutex> lock(mMutex);
    if (mScheduled.count(task) == 0) return;
    task->flags |= KMpTask::kRemovalRequested;
    ++mRequests;
    mRemoved.wait(lock, [task] { return !IsStopRequested(*task); });
    --mRequests;
}

void KMpScheduler::schedule(uint32_t, uint32_t, void* scheduler, uint32_t, uint32_t)
{
    auto& self = *static_cast<KMpScheduler*>(scheduler);
    const std::lock_guard<std::mutex> lock(self.mMutex);
    if (self.mRequests > 0) self.RemoveRequested();
    self.Run(kMpGetMicroseconds());
}

KMpTask* KMpScheduler::merge(KMpTask* a, KMpTask* b)
{
    KMpTask* merged = nullptr;
    KMpTask** place = &merged;
    while (a != nullptr && b != nullptr) {
        // If both tasks are due at the same time, keep `a` on top. `insert` passes the new task as `b`, so
        // the task that was first in the heap stays first.
        if (b->dueTime < a->dueTime) std::swap(a, b);
        *place = a;
        if (a->left == nullptr) {
            a->left = b;
            return merged;
        }
        KMpTask* next = a->right;
        a->right = a->left;
        place = &a->left;
        a = next;
    }
    *place = a != nullptr ? a : b;
    return merged;
}

void KMpScheduler::insert(KMpTask* task)
{
    task->left = task->right = nullptr;
    mHeap = merge(mHeap, task);
}

KMpTask* KMpScheduler::remove()
{
    KMpTask* task = mHeap;
    mHeap = merge(task->right, task->left);
    task->left = task->right = nullptr;
    return task;
}

/// Removes all tasks for which `remove(task)` is waiting, wherever they are in the heap.
void KMpScheduler::RemoveRequested()
{
    std::vector<KMpTask**> places{&mHeap};
    while (!places.empty()) {
        KMpTask** place = places.back();
        places.pop_back();
        while (*place != nullptr && IsStopRequested(**place)) {
            KMpTask* task = *place;
            *place = merge(task->right, task->left);
            task->left = task->right = nullptr;
            LetGo(task);
        }
        if (*place == nullptr) continue;
        places.push_back(&(*place)->left);
        places.push_back(&(*place)->right);
    }
}

void KMpScheduler::LetGo(KMpTask* task)
{
    mScheduled.erase(task);
    task->flags &= ~uint64_t{KMpTask::kRemovalRequested};
    mRemoved.notify_all();
}

void KMpScheduler::Run(uint64_t now)
{
    while (mHeap != nullptr && (mHeap->dueTime <= now || IsStopRequested(*mHeap))) {
        KMpTask* task = remove();
        if (IsStopRequested(*task)) {
            LetGo(task);
            continue;
        }
        const bool isLast = task->remainingRuns == 1 || !IsRepeated(*task);
        if (isLast) {
            mScheduled.erase(task);
        } else {
            if (task->remainingRuns > 0) --task->remainingRuns;
            ++task->occurrenceCount;
            task->dueTime = GetNextDueTime(*task);
            insert(task);
        }
        HandOver(task);
    }
}

}  // namespace zemsdk_vq_infra
