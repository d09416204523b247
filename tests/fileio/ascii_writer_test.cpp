#include <cfloat>
#include <cmath>

#include "tests/fileio/record_sink.h"

using namespace zemsdk_vq_infra;

TEST(AsciiWriter, WritesIndentedRecordsWithBlocksInBraces)
{
    RecordSink sink(eAscii);
    sink->WriteComments("");        // An empty line.
    sink->WriteComments(" 100%d");  // `%d` has no special meaning.
    sink->FieldWriteBegin("Objects");
    sink->FieldWriteBlockBegin();
    sink->WriteComments("inside");
    sink->FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
    sink->FieldWriteI("Version", 2);
    sink->FieldWriteObjectEnd();
    sink->FieldWriteBlockEnd();
    sink->FieldWriteEnd();
    sink->FieldWriteI("Last", 1);
    EXPECT_EQ(sink.Finish(), "\n"
                             "; 100%d\n"
                             "Objects:  {\n"
                             "    ;inside\n"
                             "    Model: \"Model::Cube\" {\n"
                             "        Type: \"Mesh\"\n"
                             "        Version: 2\n"
                             "    }\n"
                             "}\n"
                             "Last: 1\n");
}

TEST(AsciiWriter, QuotesNamesWithSpecialCharacters)
{
    // Names with blanks, braces or a colon are written in quotes. If a name already starts or ends with a
    // quote, only missing quotes are added.
    const struct {
        const char* name;
        const char* written;
    } cases[] = {
        {"Model", "Model"},       {"Take 001", "\"Take 001\""}, {"\"Model\"", "\"Model\""},
        {"\"Model", "\"Model\""}, {"Model\"", "\"Model\""},     {"a{b", "\"a{b\""},
        {"a}", "\"a}\""},         {"a%d:", "\"a%d:\""},         {"", ""},
        {"\"", "\"\""},
    };
    for (const auto& c : cases) {
        RecordSink sink(eAscii);
        sink->FieldWriteI(c.name, 1);
        EXPECT_EQ(sink.Content(), std::string(c.written) + ": 1\n");
    }
}

TEST(AsciiWriter, NamesAreEitherRejectedOrReadBackUnchanged)
{
    // Tries names with all pairs of these characters, most of which have a special meaning in ASCII files.
    const std::string letters = "a\"\n\r\f ;:{}";
    for (const char first : letters) {
        for (const char second : letters) {
            for (const std::string end : {"", "z"}) {
                const std::string name = end + first + second + "z";
                // A quote at the start of a name isn't part of the name.
                if (name.front() == '"') continue;
                RecordSink sink(eAscii);
                sink->FieldWriteC(name.c_str(), "{");
                sink->FieldWriteI("Last", 2);
                if (sink->GetLastErrorID() != KZem::eNoError) {
                    // Only names with a quote, a line end or a form feed can be rejected.
                    EXPECT_EQ(sink->GetLastErrorID(), KZem::eInvalidData);
                    EXPECT_NE(name.find_first_of("\"\n\r\f"), name.npos) << name;
                    continue;
                }
                // The brace in the value must not be mistaken for the start of a block.
                std::string text = "; ZEM 6.1.0 project file\n" + sink.Content();
                KZem file;
                EXPECT_TRUE(file.ProjectOpen(text.data(), text.size(), nullptr)) << text;
                EXPECT_STREQ(file.FieldReadC(name.c_str(), ""), "{") << text;
                EXPECT_EQ(file.FieldReadI("Last", 0), 2) << text;
            }
        }
    }
}

TEST(AsciiWriter, LargestDoubleCanBeReadBack)
{
    // The file contains DBL_MAX as 1.79769313486232e+308, which is rounded up and too large for a `double`.
    const double numbers[] = {DBL_MAX, -DBL_MAX, HUGE_VAL};
    RecordSink sink(eAscii);
    for (const double number : numbers) sink->FieldWriteD("Number", number);
    sink->FieldWriteBegin("Array");
    sink->FieldWriteArrayD(3, numbers);
    sink->FieldWriteEnd();
    std::string text = "; ZEM 7.0.0 project file\n" + sink.Content() + "Larger: 1.79769313486233e+308\n";

    KZem file;
    file.Zem7Support(true);
    ASSERT_TRUE(file.ProjectOpen(text.data(), text.size(), nullptr));
    for (const double number : numbers) EXPECT_EQ(file.FieldReadD("Number", 0.0), number);
    ASSERT_TRUE(file.FieldReadBegin("Array"));
    int count = 0;
    const double* array = file.FieldReadArrayD(count);
    EXPECT_EQ(std::vector<double>(array, array + count), std::vector<double>(numbers, numbers + 3));
    file.FieldReadEnd();
    // The next larger number is infinite.
    EXPECT_EQ(file.FieldReadD("Larger", 0.0), HUGE_VAL);
}

TEST(AsciiWriter, WrapsLineAfterValueThatExceedsMaximumWidth)
{
    // The maximum is 120 characters, or 256 in version 7. The indent of 8 counts, but not the name. With the
    // commas between them, 29 values need 8 + 29 * 4 - 1 = 123 characters, and 63 values need 259.
    const struct {
        int version;
        int valuesOnALine;
    } cases[] = {{6100, 29}, {7000, 63}};
    for (const auto& c : cases) {
        RecordSink sink(eAscii, c.version);
        sink->FieldWriteBegin("Outer");
        sink->FieldWriteBlockBegin();
        sink->FieldWriteBegin("Inner");
        sink->FieldWriteBlockBegin();
        sink->FieldWriteBegin("Values");
        for (int i = 0; i <= c.valuesOnALine; ++i) sink->FieldWriteI(100);
        sink->FieldWriteEnd();
        // The last value is on a new line.
        std::string line = "        Values: 100";
        for (int i = 1; i < c.valuesOnALine; ++i) line += ",100";
        EXPECT_EQ(sink.Content(), "Outer:  {\n    Inner:  {\n" + line + "\n        ,100\n") << c.version;
    }
}

TEST(AsciiWriter, WriteCommentsWritesNothingToBinaryFiles)
{
    RecordSink sink;  // Writes a binary file.
    sink->WriteComments("nothing");
    EXPECT_EQ(sink.Content(), "");
    // If no file is open, the function reports an error.
    KZem closed;
    closed.WriteComments("nothing");
    EXPECT_EQ(closed.GetLastErrorID(), KZem::eFileNotOpened);
}
