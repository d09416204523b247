#include "zemfilesdk/base/mutex.h"

#include <atomic>
#include <thread>

using namespace zemsdk_vq_infra::kzemmp;

TEST(Mutex, OnlyOneThreadAtATimeHoldsNewMutex)
{
    // A mutex allocates its lock when a thread first acquires it. Several threads that do this at the same
    // time must get the same lock.
    constexpr int kRounds = 300;
    constexpr int kThreads = 4;
    for (int round = 0; round < kRounds; ++round) {
        KZemMutex mutex;
        std::atomic<int> ready{0};
        int inside = 0;
        int collisions = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < kThreads; ++i) {
            threads.emplace_back([&] {
                for (++ready; ready < kThreads;) std::this_thread::yield();
                const KZemMutexHelper outer(mutex);
                const KZemMutexHelper again(mutex);  // The mutex is recursive.
                if (++inside != 1) ++collisions;
                --inside;
            });
        }
        for (std::thread& thread : threads) thread.join();
        ASSERT_EQ(collisions, 0);
    }
}
