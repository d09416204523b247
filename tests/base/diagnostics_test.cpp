#include "zemfilesdk/base/diagnostics.h"

#include <cstdio>
#include <thread>

#include "zemfilesdk/platform/notice.h"

using namespace zemsdk_vq_infra;

namespace {

std::string sNotice;

void KeepNotice(const char* caption, const char* text)
{
    sNotice = std::string(caption) + "|" + text;
}

int Record(int link, const char* text = "", bool copy = true)
{
    return KTimerTrace(7, KTime(1), KTime(2), link, 1.0f, 2.0f, 3.0f, text, copy);
}

}  // namespace

TEST(TimerTrace, EventLinksToLaterEventThatMarksItsEnd)
{
    // `Record` adds an event to a list, and returns its index. The first argument is the index of an earlier
    // event whose end the new event marks, or -1.
    KTimerTrace_Release();
    EXPECT_EQ(Record(-1), -1);  // Recording is stopped.
    KTimerTrace_Start();
    const std::string text(60, 'x');
    // If the third argument is false, the event points to `text` instead of containing a copy.
    EXPECT_EQ(Record(-1, text.c_str(), false), 0);
    EXPECT_EQ(Record(0, text.c_str()), 1);
    // An index that doesn't exist yet counts as -1.
    EXPECT_EQ(Record(2), 2);
    EXPECT_EQ(Record(1'000'000'000), 3);
    // `KTimerPrintf` also adds an event, and formats its text. The fourth argument corresponds to the first
    // one of `Record`.
    EXPECT_EQ(KTimerPrintf(8, KTime(3), KTime(4), -5, 0, 0, 0, "%s %d", "frame", 12), 4);
    // When the recording has stopped, `KTimerPrintf` returns the index of the last event.
    KTimerTrace_Stop();
    EXPECT_EQ(KTimerPrintf(8, KTime(3), KTime(4), -5, 0, 0, 0, "lost"), 4);
    EXPECT_EQ(KTimerTrace_GetEventCount(), 5);

    // `mLink` is the index of the event that marks the end of this event. It is -2 if this event itself marks
    // the end of another one, and otherwise -1. Other negative arguments, such as -5, are stored unchanged.
    const int links[] = {1, -2, -1, -1, -5};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(KTimerTrace_GetEvent(i)->mLink, links[i]) << i;
    EXPECT_EQ(KTimerTrace_GetEvent(0)->mText, text.c_str());
    EXPECT_EQ(KTimerTrace_GetEvent(1)->mText, std::string(51, 'x'));  // Copies have at most 51 characters.
    EXPECT_STREQ(KTimerTrace_GetEvent(4)->mText, "frame 12");
    EXPECT_EQ(KTimerTrace_GetEvent(5), nullptr);
}

TEST(TimerTrace, RecordingStopsAfter163840Events)
{
    // `Record` adds an event. Its argument is the index of an earlier event whose end the new event marks, or
    // -1.
    constexpr int kRoom = 163840;
    KTimerTrace_Start();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int j = 0; j < kRoom / 4; ++j) Record(-1);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(KTimerTrace_GetEventCount(), kRoom);
    // There is no space for another event. The first attempt stops the recording and returns the number of
    // events. After that, `Record` returns -1.
    EXPECT_EQ(Record(0), kRoom);
    EXPECT_EQ(Record(0), -1);
    EXPECT_EQ(KTimerTrace_GetEventCount(), kRoom);
    // The rejected events didn't mark the end of event 0.
    EXPECT_EQ(KTimerTrace_GetEvent(0)->mLink, -1);
}

TEST(TimerTrace, GetIdReturnsIdOfNameUntilThereAre100Ids)
{
    const std::string longName(60, 'n');
    const int first = KTimerTrace_GetId(longName.c_str());
    EXPECT_EQ(KTimerTrace_GetId(longName.c_str()), first);
    EXPECT_EQ(KTimerTrace_GetIdName(first), std::string(51, 'n'));  // Names have at most 51 characters.
    // As soon as there are 100 ids, every name gets the last one. This includes "id 0", which has an id of
    // its own.
    for (int i = 0; i < 150; ++i) {
        const std::string name = "id " + std::to_string(i);
        EXPECT_EQ(KTimerTrace_GetId(name.c_str()), std::min(first + 1 + i, 99));
    }
    EXPECT_EQ(KTimerTrace_GetId("id 0"), 99) << "a full table isn't searched";
    EXPECT_EQ(KTimerTrace_GetIdCount(), 100);
}

TEST(Diagnostics, KTraceFncWritesAtMost2047CharactersToStandardOutput)
{
    testing::internal::CaptureStdout();
    KTraceFnc("%.1f %s", 2.5, std::string(3000, 'x').c_str());
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "2.5 " + std::string(2043, 'x'));
}

TEST(Diagnostics, ShowLastErrorShowsContextAndReason)
{
    // `KeepNotice` stores the message in `sNotice`: its title, a "|" and its text.
    platform::ReplaceNotice(KeepNotice);
    EXPECT_EQ(std::fopen("missing/file", "r"), nullptr);
    ShowLastError("open");
#ifdef _WIN32
    const char* const reason = "";  // The text is in the language of Windows.
#else
    const char* const reason = "N";  // The first letter of "No such file or directory".
#endif
    EXPECT_THAT(sNotice, testing::StartsWith(std::string("GetLastError (open)|") + reason));
    ShowLastError(std::string(300, 'x').c_str());
    EXPECT_EQ(sNotice.find('|'), 255u);  // Long titles are truncated.
    platform::ReplaceNotice(nullptr);
}
