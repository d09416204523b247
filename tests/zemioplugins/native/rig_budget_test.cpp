#include <gtest/gtest.h>

#include <new>

#include "zemfilesdk/zemioplugins/native/object_creation_p.h"

namespace zemsdk_vq_infra::native {
namespace {

int CountUntilRefused()
{
    int count = 0;
    try {
        for (;; ++count) CountRig();
    } catch (const std::bad_alloc&) {
        return count;
    }
}

TEST(RigBudget, GrowsWithTheFileAndNotWithTheScenesOfItsPoses)
{
    int inSmallFile = 0;
    {
        const KRigBudget file(100);
        {
            const KRigBudget pose(0);
            inSmallFile = CountUntilRefused();
        }
        const KRigBudget pose(0);
        EXPECT_EQ(CountUntilRefused(), 0);
    }
    // A character takes 23 KB in any file that was saved.
    const KRigBudget file(10000 * 23000);
    EXPECT_GT(CountUntilRefused(), inSmallFile + 10000);
}

}  // namespace
}  // namespace zemsdk_vq_infra::native
