#include <chrono>
#include <numeric>

#include "tests/fileio/record_text.h"
#include "tests/fileio/records.h"
#include "tests/system/memory.h"
#include "zemfilesdk/fileio/field_list.h"

using namespace zemsdk_vq_infra;

namespace {

/// Parses the records and returns them as text, followed by " damaged" if the list is damaged.
std::string Parse(const std::string& text)
{
    TextFile file(text);
    KZemFieldList list(file, 0, file.Size(), false, false);
    EXPECT_TRUE(list.Parse());
    return ToText(list) + (list.IsDamaged() ? " damaged" : "");
}

}  // namespace

TEST(AsciiFieldList, ParsesRecordsAndValues)
{
    const struct {
        const char* text;
        const char* records;  // "name:value,value{nested records}", sorted by name.
    } cases[] = {
        {"", ""},
        {"; a comment: 1\n\n  ; another {\nA: 1\n", "A:1"},
        {"A: 1, \"x{b\"\nB: 2,3", "A:1,x{b B:2,3"},
        {"A: 1;2\n", "A:1;2"},  // No comment: `;` isn't at the start of the line.
        {"Model: 5, \"Cube\" {\n    Name: \"a\"\n    In: {\n        B: 1\n    }\n}\nAfter: 6\n",
         "After:6 Model:5,Cube{In{B:1} Name:a}"},
        {"A: *3 {\na: 1,2,3\n} \nB: 1\n", "A:*3{a:1,2,3} B:1"},  // An array with three numbers.
        // Values can continue on the next lines.
        {"A: 1,\n   2\n   ,3\nB: 4\n", "A:1,2,3 B:4"},
        // Escape sequences for a quote and line ends. There is none for `&`.
        {"A: \"&quot;x&lf;y&cr;&amp;&\"\n", "A:\"x\ny\r&amp;&"},
        {"A: \"\",,1,\"\"\n", "A:,1,"},  // Empty values need quotes.
        // Names can contain blanks, but values without quotes end at a blank.
        {"Take 001: 5\n\"Take 002\": 6\n", "Take 001:5 Take 002:6"},
        {"A: b c d\n", "A:b,c,d"},
        // All kinds of line ends.
        {"A: 1\rB: 2\r\nC: 3\nD: 4\r{ E: 5\r}", "A:1 B:2 C:3 D:4{E:5}"},
        // Several records on one line.
        {"A: { B: 1 } C: { D: 2 { E: 3 } }\nF: 4", "A{B:1} C{D:2{E:3}} F:4"},
        // `@` and characters outside ASCII have no special meaning.
        {"Mail: a@b, 12@ c, \xC3\xA9t\xC3\xA9\n", "Mail:a@b,12@,c,\xC3\xA9t\xC3\xA9"},
        // Braces in quotes are part of the value.
        {"A: \"{\" { B: \"}\" }\nC: 1", "A:{{B:}} C:1"},
        // Records without a name.
        {"A: 1\n: 2\nB: 3\n", ":2 A:1 B:3"},
        {"1, 2 { A: 3 }\nB: 4", ":1,2{A:3} B:4"},
        // If a record has two blocks, the first one is ignored.
        {"A: 1 { B: 2 } 3 { C: 4 }", "A:1,3{C:4}"},
    };
    for (const auto& c : cases) EXPECT_EQ(Parse(c.text), c.records) << c.text;
}

TEST(AsciiFieldList, ReportsTruncatedTextAndUnbalancedBraces)
{
    const struct {
        const char* text;
        const char* records;  // "name:value,value{nested records}", and "damaged" if damage is reported.
    } cases[] = {
        {"A: 1 {\n B: 2\n", "A:1{B:2} damaged"},
        // A closing brace ends the list. Only comments and blanks can follow.
        {"A: 1\n}\n; a comment\n\n", "A:1"},
        {"A: 1\n}\nB: 2\n", "A:1 damaged"},
        {"A: 1\n} }", "A:1 damaged"},
        {"A: {\n}\n} B", "A{} damaged"},
        // Without a line end after the last line, the text is damaged only if its last record is incomplete.
        {"A: 1\nB: ", "A:1 B damaged"},
        {"A: 1\nB: \n", "A:1 B"},
        {"A: 1,2,", "A:1,2 damaged"},
        {"A: *3", "A:*3 damaged"},
        // "Connec" is read as a value of "A", but is probably the start of a truncated name.
        {"A: {\n}\nConnec", "A:Connec{} damaged"},
        // These records are complete.
        {"A: 1,\n Y", "A:1,Y"},
        {"A: 1\n ,Y", "A:1,Y"},
        {"A: 1\n 2", "A:1,2"},
        {"A: \"*\"", "A:*"},
        {"A: { B: }", "A{B}"},
        {"A:\n; a comment", "A"},
        // The closing quote is missing.
        {"A: 1\nB: \"x", "A:1 B:x\n damaged"},
        {"A: \"x\" \" {\nB: 1 }", "A:x, \n\n{B:1} damaged"},
    };
    for (const auto& c : cases) EXPECT_EQ(Parse(c.text), c.records) << c.text;
}

TEST(AsciiFieldList, ParsesVeryLongLinesQuickly)
{
    // Each blank can be part of a name, which ends with a colon. Searching the rest of the line for a colon
    // at each blank would take minutes.
    std::string blanks = "A:";
    for (int i = 0; i < 2'000'000; ++i) blanks += " 1";
    // The first brace is part of a value, although the quotes around it are far away. The text is larger than
    // the pieces in which it is read.
    const std::string filler(6'000'000, 'x');
    TextFile file(blanks + "\nB: \"" + filler + "{" + filler + "\" {\nC: 1\n}\n");

    const auto start = std::chrono::steady_clock::now();
    KZemFieldList list(file, 0, file.Size(), false, false);
    ASSERT_TRUE(list.Parse());
    EXPECT_FALSE(list.IsDamaged());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    ASSERT_EQ(list.GetFieldCount(), 2);
    EXPECT_EQ(list.GetField(0)->GetInstance(0)->GetValueCount(), 2'000'000);
    EXPECT_EQ(list.GetField(1)->GetInstance(0)->GetValueC(0, false), filler + "{" + filler);
    KZemFieldList* block = list.CreateChildFieldList(*list.GetField(1)->GetInstance(0));
    ASSERT_TRUE(block && block->Parse());
    EXPECT_EQ(ToText(*block), "C:1");
}

TEST(AsciiFieldList, LongLineIsNotKeptInMemoryForEachNestedBlock)
{
    // The line is inside 10 nested blocks. Each block has a list of its own, which has to read the whole
    // line.
    constexpr int kLevels = 10;
    constexpr size_t kLine = 5'000'000;
    TextFile file(std::string(kLevels, '{') + std::string(kLine, 'x') + std::string(kLevels, '}'));
    const double before = GetHeapInUse();
    KZemFieldList top(file, 0, file.Size(), false, false);
    KZemFieldList* list = &top;
    for (int i = 0; i < kLevels; ++i) {
        ASSERT_TRUE(list->Parse() && list->GetFieldCount() == 1) << i;
        list = list->CreateChildFieldList(*list->GetField(0)->GetInstance(0));
        ASSERT_TRUE(list) << i;
    }
    EXPECT_LT(GetHeapInUse() - before, kLine);
}

TEST(AsciiFieldList, TextIsNotReadAgainForEachNestedBlock)
{
    constexpr int kLevels = 10;
    std::string text;
    for (int i = 0; i < kLevels; ++i) text += "A: {\n";
    for (int i = 0; i < 1000; ++i) text += "Key: " + std::string(8000, '1') + "\n";
    for (int i = 0; i < kLevels; ++i) text += "}\n";
    CountingStream file(text);
    KZemFieldList top(file, 0, int64_t(text.size()), false, false);
    KZemFieldList* list = &top;
    for (int i = 0; list && list->Parse() && i < kLevels; ++i)
        list = list->CreateChildFieldList(*list->GetField(0)->GetInstance(0));
    ASSERT_TRUE(list);
    EXPECT_EQ(list->GetField(0)->GetInstanceCount(), 1000);
    // Each of the 10 nested blocks contains nearly the whole text. If it was read again for each block,
    // `mReadCount` would be about 10 times the size of the text.
    EXPECT_LT(file.mReadCount, 3 * text.size());
}

TEST(AsciiFieldList, LargeBlocksAreParsedLikeSmallBlocks)
{
    // The positions of large blocks are stored, so that their text can be skipped later. Small blocks are
    // always searched for their closing brace. The records must be the same in both cases.
    // `#` is replaced with values that make the block large.
    const char* const cases[] = {
        "A: { B: 1 { #\n} 2, \"}\" C: 3 { D: 4 }\n}\nE: 5\n",
        "A: { B: { C: { #\n}} D: \"{\" { \"}\", 6\n #\n}} E: 5",
        // A comment directly after an opening brace. The block skips the comment, but its parent counts the
        // braces in the comment.
        "A: {;} {\n B: { #\n}\n} C: 1\n}\n",
        "A: { ; {\n B: { #\n}\n} C: 1\n}\nD: 2 }\n",
        // Truncated, or with too many closing braces.
        "A: { B: { C: { #\n} D: 1",
        "A: { B: { #\n}\n",
        "A: { B: { #\n}",
        "A: { B: { #\n}}} C: 1 { #\n}",
    };
    const auto fill = [](std::string text, const std::string& values) {
        for (size_t at = 0; (at = text.find('#')) != std::string::npos;) text.replace(at, 1, values);
        return text;
    };
    for (const std::string text : cases) {
        for (const char lineEnd : {'\n', '\r'}) {
            std::string ended = text;
            std::replace(ended.begin(), ended.end(), '\n', lineEnd);
            const std::string filler(5000, '7');
            // Parse the text with large blocks, and compare the result with that for small blocks.
            EXPECT_EQ(Parse(fill(ended, filler)), fill(Parse(ended), filler)) << text;
        }
    }
}

TEST(AsciiFieldList, SetPositionToFirstBlockRequiresExactNameOfFirstRecord)
{
    // The function enters the block of the first record. `Parse` then reads the records in this block.
    const struct {
        const char* text;
        const char* name;
        const char* records;  // The records in the block, or "none" if the function fails.
    } cases[] = {
        {"; head\nExtension: {\n A: 1\n B: {\n }\n}\nC: 2\n", "Extension", "A:1 B{}"},
        {"Extension: {\n A: 1\n}\n", "extension", "none"},
        {"Other: 1\nExtension: {\n}\n", "Extension", "none"},
        {"Extension: 1\n", "Extension", "none"},  // No block.
        {"", "", "none"},
    };
    for (const auto& c : cases) {
        TextFile file(c.text);
        KZemFieldList list(file, 0, file.Size(), false, false);
        int64_t next = 7;
        const bool entered = list.SetPositionToFirstBlock(c.name, next) && list.Parse();
        EXPECT_EQ(entered ? ToText(list) : "none", c.records) << c.text;
        EXPECT_EQ(next, 7);  // The function changes `next` only in binary lists.
    }
}

TEST(AsciiFieldList, ConvertsValuesToRequestedNumberType)
{
    const struct {
        const char* text;
        int asInt;
        unsigned asUnsigned;
        short asShort;
        int64_t asLong;
        uint64_t asUnsignedLong;
        double asDouble;
    } cases[] = {
        // Integers end before a decimal point or an exponent.
        {"12.5", 12, 12, 12, 12, 12, 12.5},
        {"-1", -1, 4294967295u, -1, -1, UINT64_MAX, -1},
        {"4294967295", -1, 4294967295u, -1, 4294967295, 4294967295, 4294967295.0},
        // The 32-bit types are limited to 4294967295, which is -1 as an `int`.
        {"4294967296", -1, 4294967295u, -1, 4294967296, 4294967296, 4294967296.0},
        {"18446744073709551615", -1, 4294967295u, -1, INT64_MAX, UINT64_MAX, 18446744073709551615.0},
        {"70000", 70000, 70000, 4464, 70000, 70000, 70000},  // 4464 has the same low 16 bits.
        {"1e-300", 1, 1, 1, 1, 1, 1e-300},
        {"1e-320", 1, 1, 1, 1, 1, 0},  // Subnormal numbers become 0.
        {"x", 0, 0, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        TextFile file(std::string("A: ") + c.text + "\n");
        KZemFieldList list(file, 0, file.Size(), false, false);
        ASSERT_TRUE(list.Parse());
        KZemFieldInstance& record = *list.GetField(0)->GetInstance(0);
        SCOPED_TRACE(c.text);
        EXPECT_EQ(record.GetValueI(0, false), c.asInt);
        EXPECT_EQ(record.GetValueUI(0, false), c.asUnsigned);
        EXPECT_EQ(record.GetValueShort(0, false), c.asShort);
        EXPECT_EQ(record.GetValueLL(0, false), c.asLong);
        EXPECT_EQ(record.GetValueULL(0, false), c.asUnsignedLong);
        EXPECT_EQ(record.GetValueD(0, false), c.asDouble);
        EXPECT_EQ(record.GetValueCH(0, false), c.text[0]);  // The first character.
    }
}

TEST(AsciiFieldList, RawValuesAreDecodedFromBase64)
{
    const struct {
        const char* text;
        const char* data;  // Null if the text is empty or invalid.
    } cases[] = {{"\"YWJj\"", "abc"}, {"\"YQ==\"", "a"}, {"\"\"", nullptr}, {"\"YQ\"", nullptr}};
    // "YQ" is invalid, because the padding is missing.
    for (const auto& c : cases) {
        TextFile file(std::string("A: ") + c.text + "\n");
        KZemFieldList list(file, 0, file.Size(), false, false);
        ASSERT_TRUE(list.Parse());
        int size = -1;
        const void* data = list.GetField(0)->GetInstance(0)->GetValueR(0, false, &size);
        EXPECT_EQ(size, c.data ? int(std::strlen(c.data)) : 0) << c.text;
        ASSERT_EQ(data != nullptr, c.data != nullptr) << c.text;
        if (data) {
            EXPECT_EQ(std::memcmp(data, c.data, size_t(size)), 0) << c.text;
        }
    }
}

/// Reads the first value of the first record as an array. `damaged` is whether the array must be reported as
/// damaged.
template <typename T>
void ExpectArray(const std::string& text, const std::vector<T>& numbers, bool damaged = false)
{
    TextFile file(text);
    KZemFieldList list(file, 0, file.Size(), false, false);
    ASSERT_TRUE(list.Parse());
    bool isDamaged = !damaged;
    const auto array = list.GetField(0)->GetInstance(0)->GetValueArray<T>(0, false, &isDamaged);
    EXPECT_EQ(std::vector<T>(array.mData, array.mData + array.mCount), numbers) << text.substr(0, 100);
    EXPECT_EQ(isDamaged, damaged) << text.substr(0, 100);
}

TEST(AsciiFieldList, GetValueArrayReadsArraysAndReportsDamage)
{
    // `ExpectArray` reads the value of "A" as an array of the given type. `*3` is the number of elements.
    ExpectArray<int>("A: *3 {\na: 1,-2,4294967295\n} \n", {1, -2, -1});
    // Numbers very close to 0 become 0, `0x` starts a hexadecimal number, and characters after a number are
    // ignored.
    ExpectArray<double>("A: *5 {\na: 0.1,1e-320,+2\n,0x10, 3.5x} ", {0.1, 0, 2, 16, 3.5});
    ExpectArray<float>("A: *2 {\na: 0.1,1e-38\n}", {0.1f, 0});
    ExpectArray<unsigned char>("A: *2 {\na: 255,-1\n}", {255, 255});
    ExpectArray<signed char>("A: *2 {\na: 255,99999999999\n}", {-1, -1});
    ExpectArray<bool>("A: *3 {\na: 0,7,1\n}", {false, true, true});
    ExpectArray<uint64_t>("A: *2 {\na: 18446744073709551615,1\n}", {UINT64_MAX, 1});
    // An array can also contain comments and quotes, and blanks instead of commas.
    ExpectArray<int>("A: *3 {\n; numbers\n\"a b\": 1,\"2\" 3\n}", {1, 2, 3});

    // Empty arrays, and values that are no arrays.
    ExpectArray<int>("A: *0 {\na: \n} ", {});
    ExpectArray<int>("A: *x", {});
    ExpectArray<int>("A: \"x\"", {});
    // Damaged arrays, which are reported (`true`) and read as empty.
    ExpectArray<int>("A: *4 {\na: 1,2,3\n}", {}, true);
    ExpectArray<int>("A: *2 {\na: 1,2,3\n}", {}, true);
    ExpectArray<int>("A: *2 {\na: 1\nb: 2\n}", {}, true);
    ExpectArray<int>("A: *2 {\na: 1\na: 2\n}", {}, true);
    ExpectArray<int>("A: *2", {}, true);
    ExpectArray<int>("A: *-2 {\na: 1,2\n}", {}, true);
    ExpectArray<int>("A: *1000000000 {\na: 1,2\n}", {}, true);

    // An array that is too large to be kept in memory as text.
    std::vector<int> numbers(1'000'000);
    std::iota(numbers.begin(), numbers.end(), 100000);
    std::string text = "A: *1000000 {\na: ";
    for (const int number : numbers) text += std::to_string(number) + (number % 100 ? "," : ",\n");
    ExpectArray(text + "} \n", numbers);
}
