#include <gmock/gmock.h>

#include "tests/zemioplugins/wxs/chunk_fixture.h"

namespace chunk_test {
namespace {

using WxsErrors = ChunkFixture;

TEST_F(WxsErrors, StackKeeps19ErrorsAndRecordsOverflow)
{
    PushErrListwxs(NO_FTK_ERRORS);  // Ignored.
    EXPECT_FALSE(ftkerrwxs);
    for (int i = 0; i < 21; ++i) PushErrListwxs(ERR_NO_MEM);
    EXPECT_EQ(TakeErrors(), Codes(19, ERR_NO_MEM));
    // The last entry reports the overflow. Clearing the stack keeps this entry.
    EXPECT_STREQ(ReturnErrListwxs()[20].text, "N_ERRORS: More errors were reported then could be recorded.");
    EXPECT_FALSE(ftkerrwxs);
}

TEST_F(WxsErrors, DumpPrintsLatestErrorFirst)
{
    EXPECT_THAT(Written([] {
                    // The codes 20 and 23 have no description.
                    for (ulongwxs code : {11, 13, 20, 23}) PushErrListwxs(code);
                    DumpErrListwxs(GetCurrentStreamwxs());
                }),
                testing::EndsWith("Unknown error code was encountered\n"
                                  "Unknown error code was encountered\n"
                                  "ERR_READING_FILE: Error occurred while reading file\n"
                                  "ERR_OPENING_FILE: Could not open requested file\n"));
    ClearErrListwxs();
}

}  // namespace
}  // namespace chunk_test
