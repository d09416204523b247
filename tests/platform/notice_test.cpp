#include "zemfilesdk/platform/notice.h"

using namespace zemsdk_vq_infra::platform;

TEST(Notice, ReplaceNoticeSetsFunctionForMessagesAndReturnsPreviousOne)
{
    static std::string shown;
    const NoticeFunction own = [](const char* caption, const char* text) {
        shown = std::string(caption) + text;
    };
    const NoticeFunction before = ReplaceNotice(own);
    ShowNotice("a", nullptr);
    EXPECT_EQ(shown, "a");
    // Null restores the default function.
    EXPECT_EQ(ReplaceNotice(nullptr), own);
    EXPECT_EQ(ReplaceNotice(nullptr), before);
}
