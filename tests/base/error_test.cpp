#include "zemfilesdk/base/error.h"

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

namespace {
const char* const kTexts[] = {"File is corrupted", "File not opened", "Disk full"};
}

TEST(Error, StoresIdAndMessageOfLastError)
{
    // `kTexts` contains 3 messages. The id of an error is the index of its message, or -1 if there is no
    // error.
    KError error(kTexts, 3);
    EXPECT_EQ(error.GetLastErrorID(), -1);
    EXPECT_STREQ(error.GetLastErrorString(), "");
    EXPECT_EQ(error.GetErrorCount(), 3);

    error.SetLastError(2, "No room for a.zem");
    EXPECT_EQ(error.GetLastErrorID(), 2);
    EXPECT_STREQ(error.GetLastErrorString(), "No room for a.zem");
    EXPECT_STREQ(error.GetErrorString(2), "Disk full");

    error.SetLastErrorID(1);
    EXPECT_STREQ(error.GetLastErrorString(), "File not opened");
    const KError copy(error);
    error.ClearLastError();
    EXPECT_EQ(error.GetLastErrorID(), -1);
    EXPECT_STREQ(error.GetLastErrorString(), "");
    EXPECT_EQ(copy.GetLastErrorID(), 1);
    EXPECT_STREQ(copy.GetLastErrorString(), "File not opened");
}

TEST(Error, UnknownIdsHaveEmptyMessages)
{
    // `kTexts` contains the messages for the ids 0 to 2.
    KError error(kTexts, 3);
    error.SetLastErrorID(0);
    error.SetLastErrorID(3);
    EXPECT_STREQ(error.GetLastErrorString(), "");
    EXPECT_STREQ(error.GetErrorString(-1), "");

    // Without a table of messages, all ids are unknown. The id is then 0 by default, not -1.
    KError bare;
    EXPECT_EQ(bare.GetLastErrorID(), 0);
    bare.SetLastErrorID(5);
    EXPECT_EQ(bare.GetLastErrorID(), 5);
    EXPECT_STREQ(bare.GetLastErrorString(), "");
}
