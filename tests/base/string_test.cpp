#include "zemfilesdk/base/string.h"

#include <cfloat>
#include <new>
#include <stdexcept>
#include <string>
#include <vector>

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

namespace {

std::string Bytes(const KString& text)
{
    return std::string(text.Buffer(), text.GetLen());
}

const char* const kNull = nullptr;
const std::string kWithNul("abc\0x", 5);

}  // namespace

// `KString(3, 'x')` must not compile, because the character comes before the count.
static_assert(std::is_constructible_v<KString, char, int> && !std::is_constructible_v<KString, int, char>);

TEST(String, ConvertsNumbersAndCharactersToStrings)
{
    EXPECT_EQ(Bytes(KString(0)), "0");
    EXPECT_EQ(Bytes(KString('x')), "x");
    EXPECT_EQ(Bytes(KString(-2147483647 - 1)), "-2147483648");
    EXPECT_EQ(Bytes(KString(2.5f)), "2.500000");
    EXPECT_EQ(Bytes(KString(-0.1)), "-0.100000");
    EXPECT_EQ(KString(DBL_MAX).GetLen(), 316u);  // 309 digits, a decimal point and 6 decimals.
    EXPECT_EQ(Bytes(KString("n") + 3 + ' ' + 0.5 + "," + KString(1.5f)), "n3 0.500000,1.500000");
}

TEST(String, NullCountsAsEmptyStringExceptInCopy)
{
    EXPECT_TRUE(KString(kNull).IsEmpty());
    EXPECT_TRUE(KString() == kNull);
    KString text("abc");
    text.Copy(nullptr, 5);  // Does nothing, instead of emptying the string.
    text.Append(nullptr, 5);
    text += kNull;
    EXPECT_EQ(Bytes(text + kNull), "abc");
    text = kNull;
    EXPECT_TRUE(text.IsEmpty());
}

TEST(String, ConstructorWithLengthAndAssignmentKeepNulBytes)
{
    const KString counted(kWithNul.data(), kWithNul.size());  // "abc\0x"
    EXPECT_EQ(Bytes(counted), kWithNul);
    EXPECT_EQ(Bytes(KString(counted)), kWithNul);
    EXPECT_EQ(Bytes(KString("<") + counted + ">"), "<" + kWithNul + ">");
    EXPECT_EQ(Bytes(counted.UnPad(KString::eBoth)), kWithNul);
    EXPECT_FALSE(counted == "abc");
    EXPECT_TRUE(counted != KString("abc"));

    KString nul("abc");
    nul = '\0';  // The string now contains a NUL byte, so it isn't empty.
    EXPECT_EQ(nul.GetLen(), 1u);
    EXPECT_FALSE(nul == "");
}

TEST(String, CopyAppendLeftRightUpperAndGetTokenStopAtFirstNulByte)
{
    const KString counted(kWithNul.data(), kWithNul.size());  // "abc\0x"
    EXPECT_EQ(Bytes(KString().Copy(kWithNul.data(), 5)), "abc");
    EXPECT_EQ(Bytes(KString("-").Append(kWithNul.data(), 5)), "-abc");
    EXPECT_EQ(Bytes(counted.Left(5)), "abc");
    EXPECT_EQ(Bytes(counted.Right(4)), "bc");
    EXPECT_EQ(Bytes(counted.Upper()), "ABC");
    EXPECT_EQ(Bytes(counted.GetToken(0, "a")), "bc");
}

TEST(String, AcceptsItsOwnCharactersAsArguments)
{
    // The functions must still be able to read their argument after they have changed the string.
    KString text("0123456789abcdef");
    text += text.Buffer();
    EXPECT_EQ(Bytes(text), "0123456789abcdef0123456789abcdef");
    text += text;
    EXPECT_EQ(text.GetLen(), 64u);
    text = text.Buffer() + 58;
    EXPECT_EQ(Bytes(text), "abcdef");
    text.FindAndReplace(text.Buffer() + 2, text);
    EXPECT_EQ(Bytes(text), "ababcdef");
    const KString& same = text;
    text = same;
    EXPECT_EQ(Bytes(text), "ababcdef");
}

TEST(String, ZeroFilledMemoryIsAnEmptyString)
{
    // Arrays create strings by filling memory with zeros, without calling a constructor.
    alignas(KString) unsigned char block[sizeof(KString)] = {};
    KString& slot = *std::launder(reinterpret_cast<KString*>(block));
    const KString& read = slot;
    EXPECT_STREQ(read.Buffer(), "");
    EXPECT_EQ(read.GetLen(), 0u);
    EXPECT_TRUE(read == "" && read == KString() && read < "a" && !(read < kNull));
    // The first `Find` returns -1, and the second returns 0.
    EXPECT_EQ(read.Find('a', 0) + read.GetToken(0, " ").Find("", 0), -1);
    EXPECT_EQ(Bytes(read.Pad(KString::eLeft, 2, '*') + read.Mid(0) + read.Upper()), "**");
    EXPECT_TRUE(KString(read).IsEmpty());
    EXPECT_FALSE(slot.ReplaceAll('a', 'b'));
    slot.Empty();
    slot += "text";
    EXPECT_EQ(Bytes(slot), "text");
    slot.~KString();
}

TEST(String, ComparesStringsByUnsignedBytes)
{
    // The strings are in ascending order. "\xE9" comes last, because bytes are compared as unsigned numbers.
    const char* const ordered[] = {"", "a", "ab", "b", "z", "\xE9"};
    for (size_t i = 0; i + 1 < std::size(ordered); ++i) {
        const KString lower(ordered[i]), higher(ordered[i + 1]);
        EXPECT_TRUE(lower < higher && lower <= higher && higher > lower && higher >= lower) << i;
        EXPECT_TRUE(lower < ordered[i + 1] && higher > ordered[i] && higher >= ordered[i]) << i;
        EXPECT_LT(lower.Compare(ordered[i + 1]), 0);
    }
    // `CompareNoCase` compares letters in lowercase, so "_" sorts before "A".
    EXPECT_EQ(KString("ABC").CompareNoCase("abc"), 0);
    EXPECT_LT(KString("_").CompareNoCase("A"), 0);
    EXPECT_GT(KString("ab").CompareNoCase("A"), 0);
    EXPECT_GT(KString("a").CompareNoCase(nullptr), 0);
    EXPECT_TRUE("abc" == KString("abc"));
}

TEST(String, FindFunctionsReturnPositionOrMinusOne)
{
    // The second argument is the position at which the search starts.
    const KString text("abcabc");
    EXPECT_EQ(text.Find('b', 2), 4);
    EXPECT_EQ(text.Find('x', 100), -1);
    EXPECT_EQ(text.Find("ca", 0), 2);
    EXPECT_EQ(text.Find("ca", 3), -1);
    EXPECT_EQ(text.Find("", 6), 6);
    EXPECT_EQ(text.Find("", 7), -1);
    EXPECT_EQ(text.ReverseFind('a'), 3);
    EXPECT_EQ(KString().ReverseFind('a'), -1);
    EXPECT_EQ(text.FindOneOf("xc", 3), 5);
    EXPECT_EQ(text.FindOneOf("", 0), -1);
}

TEST(String, FindAndReplaceChangesFirstMatchAndReplaceAllEveryMatch)
{
    // The search begins at the position `start`. If nothing is found, `result` is null, and the string
    // doesn't change.
    const struct {
        const char *text, *find, *replace;
        size_t start;
        const char* result;
    } cases[] = {
        {"abcb", "b", "", 0, "acb"},
        {"abcb", "b", "xyz", 2, "abcxyz"},
        {"abc", "", "x", 0, "xabc"},
        {"abc", "abcd", "x", 0, nullptr},
    };
    for (const auto& c : cases) {
        KString text(c.text);
        EXPECT_EQ(text.FindAndReplace(c.find, c.replace, c.start), c.result != nullptr);
        EXPECT_STREQ(text, c.result ? c.result : c.text);
    }
    KString text("a-b-c");
    EXPECT_TRUE(text.ReplaceAll('-', '+'));
    EXPECT_FALSE(text.ReplaceAll('-', '+'));
    EXPECT_STREQ(text, "a+b+c");
}

TEST(String, LeftRightAndMidReturnSubstrings)
{
    const KString text("abc");
    EXPECT_STREQ(text.Left(2), "ab");
    EXPECT_STREQ(text.Left(10), "abc");
    EXPECT_STREQ(text.Right(2), "bc");
    EXPECT_STREQ(text.Right(10), "abc");
    EXPECT_STREQ(text.Mid(1, 1), "b");
    EXPECT_STREQ(text.Mid(1), "bc");
    EXPECT_STREQ(text.Mid(3), "");
    EXPECT_THROW(text.Mid(4), std::out_of_range);
}

TEST(String, GetTokenSkipsEmptyTokens)
{
    // Each character in `separators` separates two tokens.
    const struct {
        const char *text, *separators;
        std::vector<std::string> tokens;
    } cases[] = {
        {"", "|", {}},
        {"|||", "|", {}},
        {"|a||b|", "|", {"a", "b"}},
        {"a b,c", " ,", {"a", "b", "c"}},
        {"a b", nullptr, {"a b"}},
    };
    for (const auto& c : cases) {
        const KString text(c.text);
        ASSERT_EQ(text.GetTokenCount(c.separators), int(c.tokens.size())) << c.text;
        for (size_t i = 0; i < c.tokens.size(); ++i)
            EXPECT_EQ(Bytes(text.GetToken(int(i), c.separators)), c.tokens[i]);
        EXPECT_TRUE(text.GetToken(-1, c.separators).IsEmpty());
        EXPECT_TRUE(text.GetToken(int(c.tokens.size()), c.separators).IsEmpty());
    }
}

TEST(String, PadFillsToLengthAndUnPadRemovesWhiteSpace)
{
    // The result has `count` characters. Longer strings are truncated. 3 isn't a valid side, so the string
    // doesn't change.
    const struct {
        const char* text;
        KString::PaddingType side;
        size_t count;
        const char* result;
    } pads[] = {
        {"ab", KString::eBoth, 6, "**ab**"}, {"abc", KString::eBoth, 6, "*abc**"},
        {"abcd", KString::eLeft, 2, "ab"},   {"ab", KString::eLeft, 3, "*ab"},
        {"ab", KString::eRight, 5, "ab***"}, {"ab", KString::PaddingType(3), 5, "ab"},
    };
    for (const auto& c : pads) EXPECT_STREQ(KString(c.text).Pad(c.side, c.count, '*'), c.result);

    const KString padded("\t a b \n");
    EXPECT_STREQ(padded.UnPad(KString::eRight), "\t a b");
    EXPECT_STREQ(padded.UnPad(KString::eLeft), "a b \n");
    EXPECT_STREQ(padded.UnPad(KString::eBoth), "a b");
    EXPECT_STREQ(KString(" \t ").UnPad(KString::eBoth), "");
}

TEST(String, EmptyKeepsAllocatedMemory)
{
    KString text('x', 100);
    const char* block = text.Buffer();
    text.Empty();
    EXPECT_TRUE(text.IsEmpty());
    for (int i = 0; i < 100; ++i) text += 'y';
    EXPECT_EQ(text.Buffer(), block);
}

TEST(String, AssignmentsReuseAllocatedMemory)
{
    // The memory for 100 characters is large enough for the next strings, but not for the last one.
    KString text('x', 100);
    const char* block = text.Buffer();
    text = text.Left(3);
    text = 2.5;
    text = 1e30;
    text = 7;
    EXPECT_STREQ(text, "7");
    EXPECT_EQ(text.Buffer(), block);
    text = KString('y', 1000);
    EXPECT_EQ(Bytes(text), std::string(1000, 'y'));
}
