#include "tests/zemioplugins/wxs/chunk_fixture.h"

namespace chunk_test {
namespace {

using WxsPrimitives = ChunkFixture;

TEST_F(WxsPrimitives, KeyHeaderInFileContainsOnlyValuesSelectedByItsFlags)
{
    // The frame, the flags, and five values: tension, continuity, bias, ease to and ease from. The flags
    // select only the tension and the bias.
    keyheaderwxs key = {10, WXS_KEY_TENSION | WXS_KEY_BIAS, 0.5f, 2, -1, 3, 4};
    const std::string bytes = Written([&] { WriteKeyHeaderwxs(&key); });
    EXPECT_EQ(bytes, Bytes(10, ushortwxs{5}, 0.5f, -1.f));
    // Reading sets the other values to 0.
    Open(bytes);
    ReadKeyHeaderwxs(&key);
    EXPECT_EQ(Bytes(key.tension, key.continuity, key.bias, key.easeto, key.easefrom),
              Bytes(0.5f, 0.f, -1.f, 0.f, 0.f));
}

TEST_F(WxsPrimitives, ReadFaceStopsAtIncompleteValue)
{
    // The file ends within the second value, which is then 0. The last two values keep their defaults, 2 and
    // 0.
    Open(Bytes(ushortwxs{9}) + "x");
    facewxs face;
    ReadFacewxs(&face);
    EXPECT_EQ(Bytes(face), Bytes(facewxs{9, 0, 2, 0}));
    EXPECT_EQ(TakeErrors(), Codes{ERR_READING_FILE});
}

TEST_F(WxsPrimitives, ReadStringFailsIfTerminatorOrRestOfFieldIsMissing)
{
    // Reads strings of at most `limit` characters and a terminator. If reading fails, the result is null.
    const std::string longText(5000, 'x');
    const struct {
        std::string bytes;
        ulongwxs limit;
        bool fixed;  ///< Whether the string is in a field of `limit` + 1 bytes, which is read completely.
        const char* text;
        ulongwxs end;  ///< The position in the file afterwards.
    } cases[] = {
        {"abc\0d"s, 3, false, "abc", 4},     {"abcd\0"s, 3, false, nullptr, 4},
        {"ab", 3, false, nullptr, 2},        {"a\0??e"s, 3, true, "a", 4},
        {"a\0?"s, 3, true, nullptr, 3},      {longText + '\0', 0xFFFFFFFF, false, longText.c_str(), 5001},
        {"", 0xFFFFFFFF, false, nullptr, 0},
    };
    for (const auto& c : cases) {
        Open(c.bytes);
        char* text = c.fixed ? ReadFixedStringwxs(c.limit) : ReadStringwxs(c.limit);
        EXPECT_STREQ(text, c.text);
        Freewxs(text);
        EXPECT_EQ(TakeErrors(), c.text != nullptr ? Codes{} : Codes{ERR_READING_FILE});
        EXPECT_EQ(FileTellwxs(), c.end);
    }
}

TEST_F(WxsPrimitives, WriteFixedStringPadsOrTruncatesToFieldWidth)
{
    EXPECT_EQ(Written([] {
                  WriteFixedStringwxs("ab", 4);
                  WriteFixedStringwxs("cdefg", 4);
              }),
              "ab\0\0cdef"s);
    Open("ab\0\0cdef"s);
    char buffer[4];
    ReadFixedStringIntowxs(buffer, sizeof buffer);
    EXPECT_STREQ(buffer, "ab");
    // The truncated string has no terminator, so reading it fails.
    ReadFixedStringIntowxs(buffer, sizeof buffer);
    EXPECT_STREQ(buffer, "");
    EXPECT_EQ(TakeErrors(), Codes{ERR_READING_FILE});
}

TEST_F(WxsPrimitives, StrICmpIgnoresCase)
{
    EXPECT_EQ(StrICmpwxs("Box", "box"), 0);
    EXPECT_EQ(StrICmpwxs("a", "B"), -1);
    EXPECT_EQ(StrICmpwxs("ab", "A"), 1);
}

}  // namespace
}  // namespace chunk_test
