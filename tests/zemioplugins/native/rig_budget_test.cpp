#include <gtest/gtest.h>

#include <new>

#include "zemfilesdk/zemioplugins/native/object_creation_p.h"

namespace zemsdk_vq_infra::native {
namespace {

/// Returns how many characters can still be created, and uses up the limit.
int CountUntilRefused()
{
    int count = 0;
    try {
        for (;; ++count) CountRig();
    } catch (const std::bad_alloc&) {
        return count;
    }
}

TEST(RigBudget, CharacterLimitGrowsWithFileSizeButNotWithNestedScenes)
{
    // While a file is read, a `KRigBudget` limits the number of characters, so that a small file can't use up
    // the memory. Its argument is the size of the file in bytes.
    int inSmallFile = 0;
    {
        const KRigBudget file(100);
        {
            // The size 0 means a nested scene in the same file, such as that of a character pose.
            const KRigBudget pose(0);
            // `CountUntilRefused` returns how many characters can still be created, and uses up the limit.
            inSmallFile = CountUntilRefused();
        }
        const KRigBudget pose(0);
        // The next nested scene doesn't raise the limit.
        EXPECT_EQ(CountUntilRefused(), 0);
    }
    // A saved file with 10000 characters: each takes up 23 KB.
    const KRigBudget file(10000 * 23000);
    EXPECT_GT(CountUntilRefused(), inSmallFile + 10000);
}

}  // namespace
}  // namespace zemsdk_vq_infra::native
