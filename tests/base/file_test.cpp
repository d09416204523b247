#include "zemfilesdk/base/file.h"

#include <random>

#include "tests/base/temporary_file.h"
#include "tests/system/disk_limit.h"

using namespace zemsdk_vq_infra;

namespace {

std::vector<std::string> ReadLines(const char* name, bool text, int size)
{
    KFile file;
    file.Open(name, kFileRead, text);
    std::vector<char> buffer(size);
    std::vector<std::string> lines;
    while (file.ReadString(buffer.data(), size)) lines.push_back(buffer.data());
    return lines;
}

/// Returns the lines that `ReadString` should return if its buffer has space for `room` characters.
std::vector<std::string> SplitLines(const std::string& content, bool text, size_t room)
{
    std::vector<std::string> lines(1);
    for (size_t i = 0; i < content.size(); ++i) {
        std::string& line = lines.back();
        const bool isCrLf = content[i] == '\r' && i + 1 < content.size() && content[i + 1] == '\n';
        if (isCrLf && text) {
            line += '\n';
            ++i;
        } else {
            line += content[i];
            if (isCrLf && line.size() < room) line += content[++i];
        }
        if (line.back() == '\n' || line.back() == '\r' || line.size() == room) lines.emplace_back();
    }
    if (lines.back().empty()) lines.pop_back();
    return lines;
}

}  // namespace

TEST(File, ReadStringEndsLinesAtLfCrOrCrLf)
{
    // `size` is the size of the buffer, including the terminator. Longer lines are split. `binary` and `text`
    // are the lines in binary mode and in text mode. In text mode, `ReadString` converts CR LF to LF.
    const struct {
        const char* content;
        int size;
        std::vector<std::string> binary;
        std::vector<std::string> text;
    } cases[] = {
        {"ab\r\ncd", 5, {"ab\r\n", "cd"}, {"ab\n", "cd"}},
        {"abc\r\n", 5, {"abc\r", "\n"}, {"abc\n"}},  // In binary mode, the buffer has no space for the LF.
        {"x\ry", 5, {"x\r", "y"}, {"x\r", "y"}},
        {"x\r\r\n\n", 9, {"x\r", "\r\n", "\n"}, {"x\r", "\n", "\n"}},
        {"abcdef", 4, {"abc", "def"}, {"abc", "def"}},
        {"", 5, {}, {}},
    };
    for (const auto& c : cases) {
        const TemporaryFile file(c.content);
        EXPECT_EQ(ReadLines(file.Name(), false, c.size), c.binary) << c.content;
        EXPECT_EQ(ReadLines(file.Name(), true, c.size), c.text) << c.content;
    }
}

TEST(File, ReadStringReadsMixedLineEndingsInLargeFiles)
{
    // The file is loaded in parts, so some lines have to be put together from several parts.
    std::mt19937 random(7);
    std::string content;
    while (content.size() < 300000) {
        content.append(random() % 4 ? random() % 90 : random() % 9000, char('a' + random() % 26));
        content += std::vector<std::string>{"\n", "\r\n", "\r", "\r\r\n", "\n\n"}[random() % 5];
    }
    // `SplitLines` calculates the expected lines. Its last argument is the greatest length of a line.
    const TemporaryFile file(content);
    for (const int size : {2, 60, 5000}) {
        for (const bool text : {false, true}) {
            EXPECT_EQ(ReadLines(file.Name(), text, size), SplitLines(content, text, size - 1))
                << size << text;
        }
    }
}

TEST(File, OpenUsesTextModeUnlessModeContainsB)
{
    // In text mode, `ReadString` converts CR LF to LF.
    const TemporaryFile temporary("a\r\n");
    const struct {
        const char* mode;
        const char* line;
    } cases[] = {{"r", "a\n"}, {"r+", "a\n"}, {"rt", "a\n"}, {"r+b", "a\r\n"}};
    for (const auto& c : cases) {
        KFile file;
        char line[8];
        ASSERT_TRUE(file.Open(temporary.Name(), c.mode));
        EXPECT_STREQ(file.ReadString(line, sizeof(line)), c.line) << c.mode;
    }
}

TEST(File, GetFileModeMatchesModeString)
{
    const TemporaryFile temporary;
    const struct {
        const char* modeString;
        kFileMode mode;
    } cases[] = {{"rb", kFileRead},       {"r+b", kFileReadWrite}, {"wb", kFileWrite},
                 {"w+t", kFileReadWrite}, {"ab", kFileAppend},     {"r", kFileRead}};
    for (const auto& c : cases) {
        KFile file;
        EXPECT_TRUE(file.Open(temporary.Name(), c.modeString));
        EXPECT_EQ(file.GetFileMode(), c.mode) << c.modeString;
    }
}

TEST(File, OpenDeletesContentUnlessReadingOrAppending)
{
    // Each case opens a file that contains "old", and tries to write "new".
    const struct {
        kFileMode mode;
        const char* content;
    } cases[] = {{kFileRead, "old"}, {kFileWrite, "new"}, {kFileReadWrite, "new"}, {kFileAppend, "oldnew"}};
    for (const auto& c : cases) {
        const TemporaryFile temporary("old");
        KFile file;
        EXPECT_TRUE(file.Open(temporary.Name(), c.mode, false));
        file.Write("new", 3);
        file.Close();
        EXPECT_EQ(temporary.Content(), c.content) << c.mode;
    }
}

TEST(File, FailedOpenClosesPreviousFileAndStoresNewName)
{
    const TemporaryFile temporary;
    KFile file;
    ASSERT_TRUE(file.Open(temporary.Name(), kFileWrite, false));
    file.Write("kept", 4);
    // The first path doesn't exist, and the second is a folder.
    for (const std::string& name : {std::string("/nowhere/at/all"), platform::GetTemporaryFolder()}) {
        EXPECT_FALSE(file.Open(name.c_str(), kFileRead, false));
        EXPECT_FALSE(file.IsOpened());
        EXPECT_STREQ(file.GetFullFileName().Buffer(), name.c_str());
    }
    EXPECT_EQ(temporary.Content(), "kept");
}

TEST(File, ReadInt32CanSwapBytesAndReadsMissingBytesAsZero)
{
    // If the second argument is true, the bytes are swapped.
    const TemporaryFile temporary("\x01\x02\x03\x04\x01\x02\x03\x04\x01\x02\x05");
    KFile file;
    ASSERT_TRUE(file.Open(temporary.Name(), kFileRead, false));
    int32_t value = 0;
    EXPECT_EQ(file.ReadInt32(&value, false), 0x04030201);
    EXPECT_EQ(file.ReadInt32(&value, true), 0x01020304);
    EXPECT_EQ(value, 0x01020304);
    uint16_t small = 0;
    EXPECT_EQ(file.ReadUInt16(&small, true), 0x0102);
    value = -1;
    // Only one byte is left.
    EXPECT_EQ(file.ReadInt32(&value), 5);
    EXPECT_EQ(value, 5);
    EXPECT_TRUE(file.EndOfFile());
    // If the file is closed, `ReadInt32` returns 0 and doesn't change `value`.
    file.Close();
    value = 9;
    EXPECT_EQ(file.ReadInt32(&value), 0);
    EXPECT_EQ(value, 9);
}

TEST(File, WriteSeekAndTruncateSupportPositionsAbove4GiB)
{
    constexpr int64_t kFar = int64_t(5) << 30;
    const TemporaryFile temporary;
    KFile file;
    ASSERT_TRUE(file.Open(temporary.Name(), kFileReadWrite, false));
    // Write a single byte at 5 GiB. The gap before it usually needs no space on the disk.
    file.SetPosition(kFar);
    file.Write("x", 1);
    EXPECT_EQ(file.GetPosition(), kFar + 1);
    file.Seek(kSeekPos(7), 10);  // An invalid origin counts as the start.
    EXPECT_EQ(file.GetPosition(), 10);
    file.Seek(kSeekEnd, -1);
    EXPECT_EQ(file.GetPosition(), kFar);
    EXPECT_EQ(file.Truncate(3), 0);
    file.Seek(kSeekEnd, 0);
    EXPECT_EQ(file.GetPosition(), 3);
}

TEST(File, TruncateAlsoShortensBufferedData)
{
    const TemporaryFile temporary;
    KFile file;
    ASSERT_TRUE(file.Open(temporary.Name(), kFileWrite, false));
    file.Write("abcdef", 6);  // These characters are still in the buffer.
    EXPECT_EQ(file.Truncate(4), 0);
    file.Close();
    EXPECT_EQ(temporary.Content(), "abcd");
}

TEST(File, ReadingAndWritingContinueAtSamePositionWithoutSeek)
{
    const TemporaryFile temporary("abcdefgh");
    KFile file;
    char text[2] = "";
    ASSERT_TRUE(file.Open(temporary.Name(), "r+b"));
    const auto read = [&] { return file.Read(text, 1) == 1 ? text : ""; };
    EXPECT_STREQ(read(), "a");
    EXPECT_EQ(file.Write("BC", 2), 2u);
    EXPECT_STREQ(read(), "d");
    EXPECT_TRUE(file.Flush());
    EXPECT_STREQ(read(), "e");
    EXPECT_EQ(file.Truncate(6), 0);
    EXPECT_STREQ(read(), "f");
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(temporary.Content(), "aBCdef");
}

TEST(File, EmptyWriteKeepsEndOfFile)
{
    // If an empty write reset `EndOfFile`, a loop that reads and writes until the end of the file would never
    // end.
    const TemporaryFile temporary("a");
    KFile file;
    char text[2];
    ASSERT_TRUE(file.Open(temporary.Name(), "r+b"));
    EXPECT_EQ(file.Read(text, 2), 1u);
    EXPECT_EQ(file.Write("", 0), 0u);
    EXPECT_TRUE(file.EndOfFile());
}

TEST(File, FormatWritesStringsOfAnyLength)
{
    const TemporaryFile temporary;
    const std::string longText(40000, 'x');
    KFile file;
    ASSERT_TRUE(file.Open(temporary.Name(), kFileWrite, false));
    file.Format("%d %s %.1f", 42, longText.c_str(), 2.5);
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(temporary.Content(), "42 " + longText + " 2.5");
}

TEST(File, FlushAndCloseFailIfDiskIsFull)
{
    // `Write` only fills a buffer, so it succeeds.
    const FullFile full;
    KFile file;
    ASSERT_TRUE(file.Open(full.Name().c_str(), "r+b"));
    EXPECT_EQ(file.Write("abc", 3), 3u);
    EXPECT_FALSE(file.Flush());
    EXPECT_NE(file.GetError(), 0);
    EXPECT_FALSE(file.Flush()) << "the first failure is still reported";
    EXPECT_FALSE(file.Close());
}
