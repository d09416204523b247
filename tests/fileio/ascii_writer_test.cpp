#include "tests/fileio/record_sink.h"

using namespace zemsdk_vq_infra;

TEST(AsciiWriter, RecordsAreIndentedLinesWithBracesAroundBlocks)
{
    RecordSink sink(eAscii);
    sink->WriteComments("");
    sink->WriteComments(" 100%d");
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

TEST(AsciiWriter, NamesAreQuotedWhereTheyNeedIt)
{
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

TEST(AsciiWriter, LinesBreakBehindTheValueThatCrossesTheWidth)
{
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
        // The column starts at 8, and the first value has no comma.
        std::string line = "        Values: 100";
        for (int i = 1; i < c.valuesOnALine; ++i) line += ",100";
        EXPECT_EQ(sink.Content(), "Outer:  {\n    Inner:  {\n" + line + "\n        ,100\n") << c.version;
    }
}

TEST(AsciiWriter, CommentsNeedAFileAndLeaveBinaryOnesAlone)
{
    RecordSink sink;
    sink->WriteComments("nothing");
    EXPECT_EQ(sink.Content(), "");
    KZem closed;
    closed.WriteComments("nothing");
    EXPECT_EQ(closed.GetLastErrorID(), KZem::eFileNotOpened);
}
