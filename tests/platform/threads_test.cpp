#include "zemfilesdk/platform/threads.h"

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/machine.h"
#include "zemfilesdk/platform/thread_slot.h"

using namespace zemsdk_vq_infra::platform;

TEST(Threads, SuspendedThreadRunsOnlyAfterResume)
{
    std::atomic<bool> hasRun{false};
    const auto thread = Thread::Start([&] { hasRun = true; }, true);  // Suspended.
    EXPECT_TRUE(thread->IsSuspended());
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_FALSE(hasRun);
    EXPECT_TRUE(thread->Resume());
    EXPECT_TRUE(thread->Wait());
    EXPECT_TRUE(hasRun);
    EXPECT_FALSE(thread->IsRunning());
    EXPECT_FALSE(thread->SetPriority(Thread::kLowestPriority));  // The thread has ended.
}

TEST(Threads, EndCancelsSuspendedThreadButNotRunningThread)
{
    // The second argument of `Start` is whether the thread is suspended. The argument of `End` is the maximum
    // time to wait, in milliseconds.
    std::atomic<bool> hasRun{false};
    const auto waiting = Thread::Start([&] { hasRun = true; }, true);
    EXPECT_TRUE(waiting->End(0));
    EXPECT_FALSE(hasRun);

    std::promise<void> release;
    const auto busy = Thread::Start([&] { release.get_future().wait(); }, false);
    EXPECT_FALSE(busy->End(1));
    EXPECT_TRUE(busy->IsRunning());
    release.set_value();
    EXPECT_TRUE(busy->Wait());
}

TEST(Threads, WaitReturnsAfterThreadLocalObjectsAreDestroyed)
{
    static std::atomic<bool> isGone{false};
    struct Local {
        ~Local()
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            isGone = true;
        }
        int value = 0;
    };
    const auto thread = Thread::Start(
        [] {
            thread_local Local local;
            local.value = 1;
        },
        false);
    EXPECT_TRUE(thread->Wait());
    EXPECT_TRUE(isGone);
}

TEST(Threads, SetPriorityChangesOnlyTheGivenThread)
{
    int before = 99;
    ASSERT_TRUE(Thread::Current()->GetPriority(before));
    std::promise<void> release;
    const auto thread = Thread::Start([&] { release.get_future().wait(); }, false);
    EXPECT_TRUE(thread->SetPriority(-3));
    EXPECT_FALSE(thread->SetPriority(4));  // Priorities are from -3 to 3.
    int priority = 0;
    EXPECT_TRUE(thread->GetPriority(priority));
    EXPECT_EQ(priority, -3);
    int after = 99;
    EXPECT_TRUE(Thread::Current()->GetPriority(after));
    EXPECT_EQ(after, before);
    release.set_value();
    thread->Wait();
}

TEST(Threads, SetAffinityOfThreadDoesNotChangeProcessMask)
{
    // Each bit of a mask is a processor that may be used.
    const uint64_t mask = GetProcessMask();
    std::thread([mask] {
        // Allow this thread only the first processor of the mask.
        EXPECT_TRUE(Thread::Current()->SetAffinity(mask & ~(mask - 1)));
        EXPECT_EQ(GetProcessMask(), mask);
    }).join();
}

TEST(Threads, CurrentAlwaysReturnsTheSameObjectForAThread)
{
    std::shared_ptr<Thread> record;
    std::thread([&] {
        record = Thread::Current();
        EXPECT_EQ(record, Thread::Current());
        EXPECT_FALSE(record->Wait());  // A thread can't wait for itself.
    }).join();
    EXPECT_FALSE(record->IsRunning());  // The object still exists after the thread has ended.
}

TEST(Threads, SlotHasValueOfEachThreadAndDestroysItAtEndOfThread)
{
    static std::atomic<int> destroyed{0};
    static const ThreadSlot slot([](void* value) { destroyed += *static_cast<int*>(value); });
    static int values[] = {1, 20, 300};
    struct Local {
        // The thread can still use the slot while it destroys its `thread_local` objects.
        ~Local() { slot.Set(&values[2]); }
        int value = 0;
    };
    destroyed = 0;
    slot.Set(&values[0]);
    std::thread([] {
        EXPECT_EQ(slot.Get(), nullptr);
        slot.Set(&values[1]);
        EXPECT_EQ(slot.Get(), &values[1]);
    }).join();
    EXPECT_EQ(destroyed, 20);
    std::thread([] {
        thread_local Local local;
        local.value = 1;
    }).join();
    // On Windows, the value that `Local` has set isn't always destroyed.
    EXPECT_TRUE(destroyed == 320 || (kIsWindows && destroyed == 20)) << destroyed;
    EXPECT_EQ(slot.Get(), &values[0]);
    slot.Set(nullptr);
}
