#include "zemfilesdk/base/text_file.h"

#include <cmath>

#include "tests/base/temporary_file.h"
#include "tests/system/disk_limit.h"

using namespace zemsdk_vq_infra;

namespace {

class TextFile : public ::testing::Test {
protected:
    bool Open(const std::string& content)
    {
        mFile.SetContent(content);
        return mText.Open(mFile.Name(), "r");
    }

    TemporaryFile mFile;
    KTextFile mText{"scene", " \t\n", "#", false, true};
};

std::string sMessage;

void KeepMessage(const char* message)
{
    sMessage = message;
}

}  // namespace

TEST_F(TextFile, SkipsBlankLinesAndComments)
{
    // `Open` writes this text to a file and opens the file. `mText` then contains the first line that isn't
    // blank or a comment. Each `Get...` function removes a value from the start of this line.
    ASSERT_TRUE(Open("  # note\n\t\n\n  42 3.5\r\n"));
    EXPECT_STREQ(mText, "42 3.5");
    EXPECT_TRUE(mText.EmptyLineSkipped());
    int integer = 0;
    double number = 0;
    EXPECT_TRUE(mText.GetInteger(&integer));
    EXPECT_TRUE(mText.GetDouble(&number, 2));  // Multiplies the number by 2.
    EXPECT_EQ(integer, 42);
    EXPECT_EQ(number, 7.0);
    EXPECT_STREQ(mText, "");
    EXPECT_FALSE(mText.GetInteger(&integer));

    // Messages contain the line number in the file, including the skipped lines.
    mText.SetErrorCallback(KeepMessage);
    EXPECT_TRUE(mText.Error("bad %s", "thing"));
    EXPECT_EQ(sMessage, "scene read error (line 4): bad thing");
}

TEST_F(TextFile, SkipsLinesThatStartWithNul)
{
    // `Open` writes this text to a file and opens the file. `mText` then contains the first line.
    ASSERT_TRUE(Open(std::string("a\n\0b\nc", 6)));
    EXPECT_TRUE(mText.NextLine());
    EXPECT_STREQ(mText, "c");
    EXPECT_TRUE(mText.EmptyLineSkipped());
    EXPECT_FALSE(mText.NextLine());
    EXPECT_TRUE(mText.Eof());
    EXPECT_TRUE(mText.FirstLine());  // Goes back to the start of the file.
    EXPECT_STREQ(mText, "a");
}

TEST_F(TextFile, ReadsLinesOfAnyLength)
{
    // Most of these lines fill the buffer exactly or almost exactly. The last line has no line feed.
    for (const size_t length : {10237, 10238, 10239, 10240, 20477, 20478, 20479, 25000}) {
        const std::string line(length, 'x');
        ASSERT_TRUE(Open(line + "\r\n" + line));
        EXPECT_STREQ(mText, line.c_str()) << length;
        EXPECT_TRUE(mText.NextLine()) << length;
        EXPECT_STREQ(mText, line.c_str()) << length;
        EXPECT_FALSE(mText.NextLine());
    }
}

TEST_F(TextFile, GetPairAndGetVectorReadAndScaleNumbers)
{
    // The second argument is a factor for the numbers.
    double values[3];
    ASSERT_TRUE(Open("INF 2 -inf\n1 2 x\n1e2 -.5 3 4"));
    EXPECT_TRUE(mText.GetPair(values, 10));
    EXPECT_EQ(values[0], INFINITY);
    EXPECT_EQ(values[1], 20);
    EXPECT_TRUE(mText.GetDouble(values, 10));
    EXPECT_EQ(values[0], -INFINITY);

    mText.NextLine();
    // "x" isn't a number, so `GetVector` fails. The next call can read the line again.
    EXPECT_FALSE(mText.GetVector(values));
    EXPECT_STREQ(mText, "1 2 x") << "the cursor has moved";

    mText.NextLine();
    EXPECT_TRUE(mText.GetVector(values, 2));
    EXPECT_THAT(values, ::testing::ElementsAre(200, -1, 6));
    EXPECT_STREQ(mText, "4");
}

TEST_F(TextFile, GetStringStopsAtStringDelimiters)
{
    ASSERT_TRUE(Open("one two, three"));
    // `SetStringDel` sets the string delimiters, and returns the previous ones.
    EXPECT_STREQ(mText.SetStringDel(","), " \t\n");
    KString text;
    EXPECT_TRUE(mText.GetString(text));
    EXPECT_STREQ(text, "one two");
    char ch = 0;
    EXPECT_TRUE(mText.GetChar(&ch));
    EXPECT_EQ(ch, ',');
    // The cursor is now at the space before "three", so the first string is empty. `GetString` then skips the
    // space.
    mText.SetStringDel(" ");
    char buffer[4];
    EXPECT_TRUE(mText.GetString(buffer, 3));
    EXPECT_STREQ(buffer, "");
    EXPECT_TRUE(mText.GetString(buffer, 3));  // At most 3 characters.
    EXPECT_STREQ(buffer, "thr");
    EXPECT_STREQ(mText, "ee");
}

TEST_F(TextFile, CheckFindsKeywordsAndHandleAlsoCountsThem)
{
    // Each keyword has a counter, which starts with a wrong value here.
    KToken tokens[] = {{"begin", 5}, {"end", 5}, {"", 0}};
    EXPECT_FALSE(mText.InitTokens(tokens));  // Sets the counts to 0, and always returns false.
    ASSERT_TRUE(Open("END;"));
    // `Check` returns the index of the keyword at the start of the line. `Handle` also counts the keyword,
    // and moves past it.
    EXPECT_EQ(mText.Check(tokens), 1);
    EXPECT_EQ(mText.Handle(tokens), 1);
    EXPECT_STREQ(mText, ";");
    EXPECT_EQ(mText.Handle(tokens), -1);
    EXPECT_EQ(tokens[0].mCount, 0);
    EXPECT_EQ(tokens[1].mCount, 1);
}

TEST_F(TextFile, PrintIndentsTextAndCloseReportsWriteErrors)
{
    // The first argument of `Print` is the level of indentation. Each level adds two spaces.
    EXPECT_EQ(mText.Print(0, "x"), -1);  // No file is open.
    ASSERT_TRUE(mText.Open(mFile.Name(), "w"));
    EXPECT_EQ(mText.Print(2, "%d %.1f\n", 7, 2.5), 6);  // The indentation isn't counted.
    EXPECT_TRUE(mText.Close());
    EXPECT_FALSE(mText.Close());  // The file is already closed.
    EXPECT_EQ(mFile.Content(), "    7 2.5\n");
    const FullFile full;
    if (mText.Open(full.Name().c_str(), "w")) {
        mText.Print(0, "lost");
        EXPECT_FALSE(mText.Close());
    }
}

TEST_F(TextFile, ReadingAndPrintingContinueAtSamePosition)
{
    mFile.SetContent("a\nb\nc\nd\n");
    ASSERT_TRUE(mText.Open(mFile.Name(), "r+"));  // Reads the first line.
    EXPECT_EQ(mText.Print(0, "B\n"), 2);
    EXPECT_TRUE(mText.NextLine());
    EXPECT_STREQ(mText, "c");
    EXPECT_EQ(mText.Print(0, "D\n"), 2);
    EXPECT_TRUE(mText.Close());
    EXPECT_EQ(mFile.Content(), "a\nB\nc\nD\n");
}
