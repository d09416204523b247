#include "zemfilesdk/base/scheduler.h"

#include <chrono>
#include <future>

#include "zemfilesdk/base/processor.h"

using namespace zemsdk_vq_infra;

namespace {

/// Stops the clock, so that each test sets the time itself.
class SchedulerTest : public testing::Test {
protected:
    SchedulerTest() : mBefore(kMpInfo)
    {
        kMpInfo = {};
        kMpInfo.clockDivisor = 1;
    }
    ~SchedulerTest() override { kMpInfo = mBefore; }

    /// Sets the clock to a time in microseconds, and lets the scheduler queue the tasks that are due.
    void RunSchedulerAt(int64_t now)
    {
        kMpInfo.microsecondOffset = now;
        KMpScheduler::schedule(0, 0, &mScheduler, 0, 0);
    }

    /// Takes all tasks out of the queue, marks them as finished, and returns them. The task that was queued
    /// last comes first.
    std::vector<KMpTask*> FinishQueuedTasks()
    {
        std::vector<KMpTask*> tasks;
        for (; mExecutor.pendingCount > 0; --mExecutor.pendingCount) {
            tasks.push_back(mExecutor.queue.Take());
            tasks.back()->flags &= ~uint64_t{KMpTask::kQueued | KMpTask::kHandedOver};
        }
        return tasks;
    }

    struct KMpInfo mBefore;
    KMpScheduler mScheduler;
    KMpExecutor mExecutor;
};

using Tasks = std::vector<KMpTask*>;

}  // namespace

TEST_F(SchedulerTest, DueTimesOfRepeatedTaskDoNotDrift)
{
    // The rounding errors of the due times must not add up.
    KMpTask task;
    mScheduler.add(&task, 1000, 3, 1, 0);  // Three times a second, from 1000 microseconds on.
    for (const uint64_t due : {1000, 334'333, 667'666, 1'001'000, 1'334'333}) {
        EXPECT_EQ(task.dueTime, due);
        RunSchedulerAt(static_cast<int64_t>(due) - 1);
        EXPECT_EQ(task.dueTime, due);
        RunSchedulerAt(static_cast<int64_t>(due));
    }
}

TEST_F(SchedulerTest, TaskRunsRequestedNumberOfTimes)
{
    // The task runs `occurrences` times in each period of `seconds`. It ends after `count` runs, unless
    // `count` is 0. If `occurrences` or `seconds` is invalid, the task runs only once. `runs` is the number
    // of runs in 10 seconds.
    const struct {
        int64_t occurrences;
        int64_t seconds;
        int32_t count;
        size_t runs;
    } cases[] = {{1, 2, 2, 2}, {1, 2, 0, 5}, {0, 2, 3, 1}, {1, 0, 3, 1}, {-1, 1, 0, 1}, {1, INT64_MAX, 0, 1}};
    mExecutor.workerCount = 1;
    for (const auto& c : cases) {
        KMpTask task;
        task.executor = &mExecutor;
        mScheduler.add(&task, 0, c.occurrences, c.seconds, c.count);
        size_t runs = 0;
        for (int64_t second = 0; second < 10; ++second) {
            RunSchedulerAt(second * 1'000'000);
            runs += FinishQueuedTasks().size();
        }
        EXPECT_EQ(runs, c.runs) << c.occurrences << " in " << c.seconds;
        // If the task is still scheduled, `remove` waits for the next call of the scheduler.
        auto removal = std::async(std::launch::async, [&] { mScheduler.remove(&task); });
        while (removal.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
            RunSchedulerAt(10'000'000);
        FinishQueuedTasks();
    }
}

TEST_F(SchedulerTest, TasksRunInOrderOfTheirDueTimes)
{
    // The tasks are due at 0 to 199 microseconds, but are added in a different order.
    constexpr int kTasks = 200;
    mExecutor.workerCount = 1;
    std::vector<KMpTask> tasks(kTasks);
    Tasks expected;
    for (int i = 0; i < kTasks; ++i) {
        tasks[i].executor = &mExecutor;
        mScheduler.add(&tasks[i], static_cast<uint64_t>(i * 37 % kTasks), 0, 0, 1);
    }
    for (int i = 0; i < kTasks; ++i) {
        RunSchedulerAt(i);
        const Tasks due = FinishQueuedTasks();
        ASSERT_EQ(due.size(), 1u);
        EXPECT_EQ(due[0]->dueTime, static_cast<uint64_t>(i));
    }
}

TEST_F(SchedulerTest, TaskIsNotQueuedAgainUntilItsRunHasEnded)
{
    // The task is due every second. `pendingCount` increases each time that the task is queued. Without
    // worker threads, nothing is queued.
    KMpTask task;
    task.executor = &mExecutor;
    mScheduler.add(&task, 0, 1, 1, 0);
    RunSchedulerAt(0);
    EXPECT_EQ(mExecutor.pendingCount, 0) << "there are no worker threads";
    mExecutor.workerCount = 1;
    RunSchedulerAt(1'000'000);
    // The task is still in the queue, so it isn't queued again.
    RunSchedulerAt(2'000'000);
    EXPECT_EQ(mExecutor.pendingCount, 1);
    EXPECT_EQ(mExecutor.queue.Take(), &task);
    task.flags &= ~uint64_t{KMpTask::kQueued};  // The task is running.
    RunSchedulerAt(3'000'000);
    EXPECT_EQ(mExecutor.pendingCount, 1);
    task.flags &= ~uint64_t{KMpTask::kHandedOver};  // The task has finished.
    RunSchedulerAt(4'000'000);
    // The first run still counts, because no worker has decremented `pendingCount`.
    EXPECT_EQ(mExecutor.pendingCount, 2);
}

TEST_F(SchedulerTest, RemoveAlsoRemovesTasksThatAreNotYetDue)
{
    // `remove` waits until the scheduler is called. So each `remove` runs in its own thread, while this
    // thread calls the scheduler.
    constexpr int kTasks = 20;
    std::vector<KMpTask> tasks(kTasks);
    for (int i = 0; i < kTasks; ++i) mScheduler.add(&tasks[i], static_cast<uint64_t>(1000 + i), 1, 1, 0);
    std::vector<std::future<void>> removals;
    for (int i = 1; i < kTasks; i += 2) {
        removals.push_back(std::async(std::launch::async, [&, i] { mScheduler.remove(&tasks[i]); }));
    }
    for (std::future<void>& removal : removals) {
        while (removal.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) RunSchedulerAt(0);
    }
    mScheduler.remove(&tasks[1]);  // Returns immediately, because the task is no longer scheduled.
    // Only the tasks with even indices are still scheduled.
    RunSchedulerAt(1'000'000);
    for (int i = 0; i < kTasks; ++i) {
        EXPECT_EQ(tasks[i].occurrenceCount, i % 2 == 0 ? 1 : 0) << i;
        EXPECT_EQ(tasks[i].flags, 0u) << i;
    }
}

TEST_F(SchedulerTest, FinishedTaskCanBeAddedAgain)
{
    mExecutor.workerCount = 1;
    KMpTask task;
    task.executor = &mExecutor;
    for (int i = 0; i < 3; ++i) {
        mScheduler.add(&task);
        mScheduler.add(&task);  // Ignored, because the task is already scheduled.
        RunSchedulerAt(i);
        EXPECT_EQ(FinishQueuedTasks(), Tasks{&task});
    }
}

TEST_F(SchedulerTest, TaskCanBeAddedAgainIfItsSchedulerWasDestroyed)
{
    mExecutor.workerCount = 1;
    KMpTask task;
    task.executor = &mExecutor;
    KMpScheduler().add(&task);  // This scheduler is destroyed immediately.
    mScheduler.add(&task);
    RunSchedulerAt(0);
    ASSERT_EQ(FinishQueuedTasks(), Tasks{&task});

    KMpScheduler other;
    other.add(&task);
    mScheduler.remove(&task);  // Returns immediately, because the task belongs to `other`.
}

TEST_F(SchedulerTest, TaskDoesNotRunAfterRemovalRequest)
{
    mExecutor.workerCount = 1;
    KMpTask task;
    task.executor = &mExecutor;
    mScheduler.add(&task, 0, 1, 1, 0);
    // `remove` sets this flag, and waits until the scheduler has removed the task.
    task.flags |= KMpTask::kRemovalRequested;
    RunSchedulerAt(0);
    RunSchedulerAt(1'000'000);
    EXPECT_EQ(FinishQueuedTasks(), Tasks{});
    EXPECT_EQ(task.flags, 0u);
}
