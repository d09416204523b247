// Windows has no `fork`.

#include <atomic>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

using Fork = ManagerFixture;

TEST_F(Fork, NewProcessDoesNotHangIfAnotherThreadUsesLibraryDuringFork)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "With a sanitizer, a process can hang if it is forked while another thread is at work.";
#endif
    // While a worker thread creates nodes, fork the process repeatedly. Each new process creates an SDK
    // manager and a node, and must not hang.
    //
    // Create a node before that, because the first node initializes static variables. A process that is
    // forked during this initialization would wait forever for its end.
    KZemNode::Create(manager, "")->Destroy();
    std::atomic<bool> isOver{false};
    std::thread worker([&] {
        while (!isOver) KZemNode::Create(manager, "")->Destroy();
    });
    constexpr int kForks = 50;
    int failures = 0;
    for (int i = 0; i < kForks && failures == 0; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            // End the process after 20 seconds if it hangs.
            alarm(20);
            KZemSdkManager* own = KZemSdkManager::Create();
            KZemNode::Create(own, "");
            own->Destroy();
            _exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        failures += status != 0;
    }
    isOver = true;
    worker.join();
    EXPECT_EQ(failures, 0);
}
