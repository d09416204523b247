#include "zemfilesdk/platform/notice.h"

#include <fcntl.h>
#include <unistd.h>

using namespace zemsdk_vq_infra::platform;

TEST(Notice, ShowNoticeWritesOneLineAndNeverBlocks)
{
    // Replace standard error by a pipe. Control characters, such as line feeds, are written as spaces.
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const int before = dup(STDERR_FILENO);
    ASSERT_GE(dup2(ends[1], STDERR_FILENO), 0);
    ShowNotice("Caption", "first\nsecond \x1b[31m");
    char text[100] = {};
    const ssize_t length = read(ends[0], text, sizeof text - 1);
    // Write more than fits into the pipe, while nobody reads from the pipe. `ShowNotice` must still return.
    const std::string long_text(4000, 'x');
    for (int i = 0; i < 1000; ++i) ShowNotice("Caption", long_text.c_str());
    dup2(before, STDERR_FILENO);
    for (const int end : {before, ends[0], ends[1]}) close(end);
    ASSERT_GT(length, 0);
    EXPECT_STREQ(text, "Caption: first second  [31m\n");
}
