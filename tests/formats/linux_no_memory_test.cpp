/*
 * Lets each allocation of a registry write fail in turn, and checks after each attempt that the
 * lock file can be locked.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>

#include <new>

#include "tests/formats/failing_allocation.h"
#include "tests/own_registry.h"
#include "zemfilesdk/platform/linux/anchored_path_p.h"

using namespace zemsdk_vq_infra::platform;

TEST(NoMemoryOnLinux, RegistryIsUnlockedAfterWriteWithoutMemory)
{
    const OwnRegistry registry;
    RegistryKey key;
    ASSERT_EQ(key.Create(RegistryRoot::kCurrentUser, "Shared", "", kRegistryAllAccess), kRegistrySuccess);
    // `flock` locks belong to the opened file, so this separate descriptor conflicts with the
    // registry's lock even within one process.
    const Descriptor lock(open((registry.Folder() / OwnRegistry::kUserFile + ".lock").c_str(), O_RDWR));
    // Let the first memory allocation fail, then the second and so on, until none fails.
    bool hasFailed = true;
    for (int64_t index = 1; hasFailed; ++index) {
        FailingAllocation::count = 0;
        FailingAllocation::index = index;
        try {
            key.Write("Name", kRegistryText, "a value that needs memory");
        } catch (const std::bad_alloc&) {
        }
        // Must precede the assertion, which may allocate too. If a write needs 3 allocations,
        // index 4 leaves `count` at 3 and ends the loop.
        FailingAllocation::index = 0;
        hasFailed = FailingAllocation::count >= index;
        ASSERT_EQ(flock(lock.Get(), LOCK_EX | LOCK_NB), 0) << "allocation " << index;
        flock(lock.Get(), LOCK_UN);
    }
}
