#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {
namespace {

using Parts = std::vector<int64_t>;

Parts Split(const KTime& time, int mode, double rate = 0.0)
{
    Parts parts(6, -99);
    time.GetTime(parts[0], parts[1], parts[2], parts[3], parts[4], parts[5], mode, rate);
    return parts;
}

std::string Text(const KTime& time, int info, int protocol, int mode = KTime::eRate30)
{
    char text[27];
    return time.GetTimeString(text, info, mode, protocol);
}

KTime Read(const char* text, int protocol, int mode = KTime::eRate30)
{
    KTime time(-12345);
    time.SetTimeString(text, mode, protocol);
    return time;
}

constexpr int64_t kFrame30 = 1539538600;

TEST(TimeCode, GetTimeReturnsPartsPassedToSetTimeInEveryMode)
{
    // `SetTime` calculates a time from the parts of a time code. `Split` calls `GetTime`, which must return
    // the same parts. `rates[mode]` is the number of frames in a second of the time code. The first entry
    // isn't used, because mode 0 means the global mode. Mode 14 has a custom rate, here 24 fps.
    const int rates[] = {0, 120, 100, 60, 50, 48, 30, 30, 30, 30, 25, 24, 1000, 24, 24};
    for (int mode = 1; mode <= 14; ++mode) {
        const bool isDrop = mode == KTime::eRate30Drop || mode == KTime::eRateNtscDrop;
        for (const int hour : {-1, 0, 1, 23, 100}) {
            for (const int minute : {0, 1, 9, 10, 59}) {
                for (const int second : {0, 1, 59}) {
                    for (const int frame : {0, 1, 2, rates[mode] - 1}) {
                        // Drop-frame time code skips these frame numbers.
                        if (isDrop && minute % 10 != 0 && second == 0 && frame < 2) continue;
                        KTime time;
                        time.SetTime(hour, minute, second, frame, 0, mode, 24.0);
                        EXPECT_EQ(Split(time, mode, 24.0), (Parts{hour, minute, second, frame, 0, 0}))
                            << "mode " << mode;
                    }
                }
            }
        }
    }
}

TEST(TimeCode, DropFrameSkipsTwoFrameNumbersPerMinuteExceptEveryTenth)
{
    // Drop-frame time code has no frames 0 and 1 at the start of a minute, except in the minutes 0, 10, 20
    // and so on. `frame * 1800` is the time of frame 1800. `Split` returns the hour, minute, second, frame,
    // field and hundredths of a frame.
    for (const int mode : {KTime::eRate30Drop, KTime::eRateNtscDrop}) {
        KTime frame;
        frame.SetTime(0, 0, 0, 1, 0, mode);
        EXPECT_EQ(Split(frame * 1799, mode), (Parts{0, 0, 59, 29, 0, 0}));
        EXPECT_EQ(Split(frame * 1800, mode), (Parts{0, 1, 0, 2, 0, 0}));
        // Ten minutes have 10 * 1800 - 9 * 2 = 17982 frames, and an hour has 6 * 17982 = 107892.
        EXPECT_EQ(Split(frame * 17981, mode), (Parts{0, 9, 59, 29, 0, 0}));
        EXPECT_EQ(Split(frame * 17982, mode), (Parts{0, 10, 0, 0, 0, 0}));
        EXPECT_EQ(Split(frame * 107892, mode), (Parts{1, 0, 0, 0, 0, 0}));

        // Minute 1 has no frame 0. `SetTime` then uses frame 2, the first frame of the minute.
        KTime missing, next;
        missing.SetTime(0, 1, 0, 0, 0, mode);
        next.SetTime(0, 1, 0, 2, 0, mode);
        EXPECT_EQ(missing, next);
    }
}

TEST(TimeCode, GetTimeAndSetTimeConvertFractionsOfFramesAndNegativeTimes)
{
    // `Split` returns the hour, minute, second, frame, field and hundredths of a frame. Mode 6 has 30 fps.
    // The time is one second and half a frame. A frame has two fields, so field 1 starts in the middle of the
    // frame.
    const KTime time(KTime::kSecondTicks + kFrame30 / 2);
    EXPECT_EQ(Split(time, 6), (Parts{0, 0, 1, 0, 1, 50}));
    // In a negative time, only the hour is negative: -1 second is hour -1, minute 59 and second 59.
    EXPECT_EQ(Split(KTime(-KTime::kSecondTicks), 6), (Parts{-1, 59, 59, 0, 0, 0}));
    // There is no mode 15, so `GetTime` doesn't change its arguments. `Split` has set them to -99.
    EXPECT_EQ(Split(time, 15), Parts(6, -99)) << "an unknown mode writes nothing";

    // At 23.976 fps, a frame has 1926347917.5 ticks. So frame 23 starts 11.5 ticks after 23 * 1926347917.
    // This is rounded up to 12.
    KTime slow;
    slow.SetTime(0, 0, 0, 23, 0, KTime::eRate23976);
    EXPECT_EQ(slow.Get(), 23 * 1926347917LL + 12);
    // A second of the time code has 24 frames, and so is slightly longer than a real second: it has
    // 24 * 1926347917.5 ticks.
    slow.SetTime(0, 0, 1, 0, 0, KTime::eRate23976);
    EXPECT_EQ(slow.Get(), 46232350020);

    KTime residual;
    residual.SetTime(0, 0, 0, 1, 0, 25, KTime::eRate30, 0.0);  // 1 frame and 25 hundredths of a frame.
    EXPECT_EQ(residual.Get(), kFrame30 + kFrame30 / 4);
}

TEST(TimeCode, GetFramedTimeReturnsStartOfCurrentOrNearestFrame)
{
    // `GetFramedTime(false)` returns the start of the frame that contains the time, and `GetFramedTime(true)`
    // the start of the nearest frame.
    const int64_t far = int64_t(1) << 32;  // More frames than an `int` can hold.
    for (const int64_t frames : {int64_t(10), far}) {
        // The time is `percent` of a frame after the start of a frame. If `rounded` is 1, the start of the
        // next frame is at least as near.
        for (const auto& [percent, rounded] : {std::pair(40, 0), std::pair(50, 1), std::pair(60, 1)}) {
            const KTime time(frames * kFrame30 + kFrame30 * percent / 100);
            EXPECT_EQ(time.GetFramedTime(false).Get(), frames * kFrame30);
            EXPECT_EQ(time.GetFramedTime(true).Get(), (frames + rounded) * kFrame30);
        }
    }
    // For an infinite time, the start of the next frame is out of range. The result must not wrap around to
    // a negative time.
    EXPECT_GT(KTime(KTime::kInfiniteTicks).GetFramedTime(true), KTime(0));
}

TEST(TimeCode, GetTimeStringWritesTimeCodeDownToSelectedPart)
{
    const KTime half(KTime::kSecondTicks + kFrame30 / 2);  // One second and half a frame.
    const KTime infinite(KTime::kInfiniteTicks), minusInfinite(KTime::kMinusInfiniteTicks);
    // `info` selects how much is written: 1 only the hours, 3 everything down to the seconds, and 4
    // everything down to the frames. 5 adds "*" to times between two frames, and 6 adds the hundredths of a
    // frame. 0 and 7 are invalid, and write only the sign of a negative time.
    const struct {
        KTime time;
        int info;
        const char* text;
    } cases[] = {
        {half, 0, ""},
        {half, 1, "000"},
        {half, 3, "000:00:01"},
        {half, 5, "000:00:01.00*"},
        {half, 6, "000:00:01.00 (50)"},
        {KTime(KTime::kSecondTicks), 5, "000:00:01.00"},
        {KTime(-KTime::kSecondTicks), 4, "-01:59:59.00"},  // Hour -1, minute 59, second 59.
        {KTime(-KTime::kSecondTicks), 7, "-"},
        {infinite, 5, "---:--:--.--"},
        {minusInfinite, 6, "- ---:--:--.-- (--)"},
    };
    for (const auto& c : cases) EXPECT_EQ(Text(c.time, c.info, KTime::eProtocolTimeCode), c.text) << c.info;
}

TEST(TimeCode, GetTimeStringTruncatesLongStringTo27Bytes)
{
    // Callers provide only 27 bytes. At 23 billion frames per second, frame numbers have 11 digits, so the
    // complete string wouldn't fit.
    char text[64];
    const KTime time(10000 * KTime::kHourTicks - 1);
    time.GetTimeString(text, 6, KTime::eRateCustom, KTime::eProtocolTimeCode, 23093079000.0);
    EXPECT_LE(std::string(text).size(), 26u) << text;  // Without the NUL.
}

TEST(TimeCode, GetTimeStringFormatsFrameCounts)
{
    const KTime frame(kFrame30);
    const KTime infinite(KTime::kInfiniteTicks), minusInfinite(KTime::kMinusInfiniteTicks);
    // `info` selects how precise the frame count is: 4 writes only whole frames, 5 adds "*" to times between
    // two frames, and 6 adds the hundredths of a frame. 7 is invalid. A space follows the minus sign, except
    // before whole frames with 5.
    const struct {
        KTime time;
        int info;
        const char* text;
    } cases[] = {
        {frame * 60, 4, "60"},
        {frame * -60, 4, "- 60"},
        {frame * -60, 5, "-60"},
        {KTime(kFrame30 * 5 / 2), 5, "2*"},
        {KTime(-kFrame30 * 5 / 2), 5, "- 2*"},
        {KTime(kFrame30 * 5 / 2), 6, "2 (50)"},
        {KTime(-kFrame30 * 9 / 4), 6, "- 2 (75)"},  // Frame -2.25 is 75 hundredths after frame -3.
        {infinite, 4, "---"},
        {infinite, 5, "  ---"},
        {minusInfinite, 6, "- --- (--)"},
        {frame, 7, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(Text(c.time, c.info, KTime::eProtocolFrameCount), c.text) << c.info;
}

TEST(TimeCode, SetTimeStringParsesTimeCodes)
{
    // A time code contains hours, minutes, seconds and frames. A fraction of a frame can follow, such as ".5"
    // or "(50)". Missing parts are 0. Hours and minutes can be omitted, so "5" means 5 seconds.
    const struct {
        const char* text;
        int hour, minute, second, frame, residual;  // `residual` is in hundredths of a frame.
    } cases[] = {
        {"001:02:03.04", 1, 2, 3, 4, 0},
        {"1;2;3", 1, 2, 3, 0, 0},
        {"02:03", 0, 2, 3, 0, 0},
        {"5", 0, 0, 5, 0, 0},
        {"5.10", 0, 0, 5, 10, 0},
        {".10", 0, 0, 0, 10, 0},
        {"1:02:03.04.5", 1, 2, 3, 4, 50},
        {"001:02:03.04 (50)", 1, 2, 3, 4, 50},
        {"x", 0, 0, 0, 0, 0},  // Letters count as 0.
    };
    for (const auto& c : cases) {
        KTime expected;
        expected.SetTime(c.hour, c.minute, c.second, c.frame, 0, c.residual, KTime::eRate30, 0.0);
        EXPECT_EQ(Read(c.text, KTime::eProtocolTimeCode), expected) << c.text;
    }
    // `Read` starts with a time of -12345 ticks. Strings that are empty or too long don't change it.
    for (const char* text : {"", "0001:02:03.04 (505)"}) EXPECT_EQ(Read(text, 0).Get(), -12345) << text;
    EXPECT_EQ(Read("1", 0, 15).Get(), -12345) << "an unknown mode";
}

TEST(TimeCode, SetTimeStringParsesFrameCounts)
{
    // Even in negative times, hundredths in parentheses count forward from the previous frame. So "- 60 (75)"
    // means frame -60.25, which is 75 hundredths after frame -61. Decimals after "-0" are read in the same
    // way: "-0.25" means frame -0.75.
    const struct {
        const char* text;
        double frames;
    } cases[] = {
        {"60", 60},       {"60.5", 60.5},      {"(25)", 0.25},        {"-60", -60}, {"- 60", -60},
        {"-0.25", -0.75}, {"- 0 (75)", -0.25}, {"- 60 (75)", -60.25}, {"-0", 0},    {"+7 (50)", 7.5},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(double(Read(c.text, KTime::eProtocolFrameCount).Get()), c.frames * kFrame30, 1) << c.text;
    // `Read` starts with a time of -12345 ticks. Invalid strings don't change it.
    for (const char* text : {"abc", "---", "", "1234567890123456789"})
        EXPECT_EQ(Read(text, KTime::eProtocolFrameCount).Get(), -12345) << text;
}

TEST(TimeCode, SetTimeStringReadsTimeThatGetTimeStringHasWritten)
{
    // All times are multiples of a quarter of a frame. `GetTimeString` writes hundredths of a frame here, so
    // only rounding can change the time, by one tick at most.
    for (const int protocol : {KTime::eProtocolTimeCode, KTime::eProtocolFrameCount}) {
        for (const int64_t quarters : {0, 1, 2, 4, 30, 119, 7201, 432003}) {
            for (const int sign : {-1, 1}) {
                const KTime time(sign * quarters * kFrame30 / 4);
                const std::string text = Text(time, 6, protocol);
                EXPECT_LE(std::abs((Read(text.c_str(), protocol) - time).Get()), 1) << text;
            }
        }
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
