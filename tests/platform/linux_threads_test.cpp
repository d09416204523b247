#include <sys/wait.h>
#include <unistd.h>

#include "zemfilesdk/platform/threads.h"

using namespace zemsdk_vq_infra::platform;

TEST(Threads, ForkedProcessCannotChangePriorityOfParentThreads)
{
    // A forked process has only a copy of the calling thread. It can change the priority of this copy, but
    // not that of `other`, which exists only in the parent process.
    int before = 99;
    ASSERT_TRUE(Thread::Current()->GetPriority(before));
    const auto other = Thread::Start([] {}, true);
    const pid_t child = fork();
    if (child == 0) _exit(Thread::Current()->SetPriority(-3) && !other->SetPriority(-3) ? 0 : 1);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    for (const auto& thread : {Thread::Current(), other}) {
        int after = 99;
        EXPECT_TRUE(thread->GetPriority(after));
        EXPECT_EQ(after, before);
    }
    other->End(0);
}
