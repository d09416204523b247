#include <gmock/gmock.h>

#include "tests/zemioplugins/wxs/chunk_fixture.h"

namespace chunk_test {
namespace {

using WxsErrors = ChunkFixture;

TEST_F(WxsErrors, ErrorListKeeps19ErrorsAndReportsOverflow)
{
    // `ftkerrwxs` is true while an error is pending.
    PushErrListwxs(NO_FTK_ERRORS);  // Ignored.
    EXPECT_FALSE(ftkerrwxs);
    for (int i = 0; i < 21; ++i) PushErrListwxs(ERR_NO_MEM);
    // The last two errors don't fit into the list. `TakeErrors` returns the others and clears the list.
    EXPECT_EQ(TakeErrors(), Codes(19, ERR_NO_MEM));
    // An additional entry, with the index 20, reports the overflow. Clearing the list keeps this entry, but
    // no error is pending afterwards.
    EXPECT_STREQ(ReturnErrListwxs()[20].text, "N_ERRORS: More errors were reported then could be recorded.");
    EXPECT_FALSE(ftkerrwxs);
}

TEST_F(WxsErrors, DumpErrListPrintsLatestErrorFirst)
{
    // Compares only the end of the text: if an earlier test has filled the list, the text starts with an
    // additional entry that reports the overflow.
    EXPECT_THAT(Written([] {
                    // 11 is ERR_OPENING_FILE, and 13 is ERR_READING_FILE. 20 and 23 have no description.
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
