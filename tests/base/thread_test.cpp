#include "zemfilesdk/base/thread.h"

#include <cstdlib>
#include <future>
#include <memory>
#include <thread>

using namespace zemsdk_vq_infra;

TEST(ThreadObject, MpSelfReturnsObjectThatStartedThread)
{
    // The new thread calls `kMpSelf` twice. Both calls must return `thread`, the object that started it.
    KMpThread* found[2] = {};
    KMpThread thread(
        [](void* argument) {
            auto* self = static_cast<KMpThread**>(argument);
            self[0] = kMpSelf();
            self[1] = kMpSelf();
        },
        found, kMpIdle, 0, false);
    EXPECT_TRUE(thread.join());
    EXPECT_EQ(thread.state(), KMpThread::kReturned);
    EXPECT_EQ(found[0], &thread);
    EXPECT_EQ(found[1], &thread);
}

TEST(ThreadObject, KillDetachesObjectFromEndedThread)
{
    KMpThread thread([](void*) {}, nullptr, kMpIdle, 0, false);
    ASSERT_TRUE(thread.join());
    EXPECT_TRUE(thread.kill());
    EXPECT_EQ(thread.state(), KMpThread::kNotAttached);
    // Without a thread, there is nothing to end or to resume.
    EXPECT_FALSE(thread.kill());
    EXPECT_FALSE(thread.resume());
}

TEST(ThreadObject, MpSelfIgnoresObjectDeletedByAnotherThread)
{
    // `KMpThread()` creates an object for the calling thread. The test deletes this object while the thread
    // is waiting. The thread then creates a second object, and `kMpSelf` must return that one.
    std::promise<KMpThread*> made;
    std::promise<void> deleted;
    std::thread thread([&] {
        auto* own = new KMpThread();
        EXPECT_EQ(kMpSelf(), own);
        made.set_value(own);
        deleted.get_future().wait();
        KMpThread next;
        EXPECT_EQ(kMpSelf(), &next);
    });
    delete made.get_future().get();
    deleted.set_value();
    thread.join();
}

TEST(ThreadObject, CanBeDeletedWhileItsThreadIsRunning)
{
    // Deleting the object doesn't end its thread. The thread can then create a new object for itself.
    struct Work {
        std::promise<void> release;
        std::promise<KMpThread*> self;
    } work;
    auto thread = std::make_unique<KMpThread>(
        [](void* argument) {
            auto& own = *static_cast<Work*>(argument);
            own.release.get_future().wait();
            KMpThread next;
            // Send null if `kMpSelf` returns the new object, as it should.
            own.self.set_value(kMpSelf() == &next ? nullptr : kMpSelf());
        },
        &work, false);
    EXPECT_EQ(thread->state(), KMpThread::kRunning);
    // A running thread can't be suspended or ended by force.
    EXPECT_FALSE(thread->suspend());
    EXPECT_FALSE(thread->kill());
    thread.reset();
    work.release.set_value();
    EXPECT_EQ(work.self.get_future().get(), nullptr);
}

TEST(ThreadObject, PrioritizeRejectsInvalidPriorities)
{
    KMpThread thread([](void*) {}, nullptr, true);
    EXPECT_TRUE(thread.prioritize(kMpLowest));
    EXPECT_FALSE(thread.prioritize(static_cast<KMpPriority>(4)));  // The highest priority is 3.
    KMpPriority priority = kMpNormal;
    EXPECT_TRUE(thread.getPriority(priority));
    EXPECT_EQ(priority, kMpLowest);
}

TEST(ThreadObject, IsAttachedToThreadBeforeRoutineStarts)
{
    // The routine can call `kMpSelf` immediately. The state of the result must be `kRunning`, not
    // `kNotAttached`. Repeat the test, because a failure would depend on the timing of the threads.
    for (int i = 0; i < 200; ++i) {
        int state = -1;
        KMpThread thread([](void* out) { *static_cast<int*>(out) = kMpSelf()->state(); }, &state, false);
        ASSERT_TRUE(thread.join());
        ASSERT_EQ(state, KMpThread::kRunning);
    }
}

TEST(ThreadObject, MpSelfCreatesObjectThatOutlivesItsThread)
{
    // No `KMpThread` has started this thread, so `kMpSelf` creates an object for it. This object is never
    // deleted, so it can still be used after the thread has ended.
    KMpThread* object = nullptr;
    std::thread([&] { object = kMpSelf(); }).join();
    EXPECT_TRUE(object->join());
    EXPECT_EQ(object->state(), KMpThread::kReturned);
}

TEST(ThreadObject, MpSelfReturnsRunningThreadInAtExitHandler)
{
    // A function that was passed to `std::atexit` can still call `kMpSelf`. The process exits with 0 if the
    // result is an object for the running thread.
    const auto checkAtExit = [] {
        // `kMpSelf` must not return this deleted object later.
        delete new KMpThread();
        // The handler is called after the `thread_local` objects have been destroyed.
        std::atexit([] { std::_Exit(kMpSelf()->state() == KMpThread::kRunning ? 0 : 1); });
        std::exit(2);
    };
    EXPECT_EXIT(checkAtExit(), testing::ExitedWithCode(0), "");
}
