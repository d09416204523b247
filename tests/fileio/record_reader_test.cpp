#include "tests/fileio/records.h"
#include "zemfilesdk/fileio/engine_p.h"

using namespace zemsdk_vq_infra;

namespace {

/// An engine whose open section contains the given records.
class RecordSource {
public:
    explicit RecordSource(const std::string& content, bool binary = true, bool bigEndian = false,
                          int version = 7000)
        : mContent(content), mState(KZemEnginePrivate::Of(mFile))
    {
        mState.ProjectReset();
        mState.mFile->Open(mContent.data(), mContent.size(), false);
        mState.mBinary = binary;
        mState.mSwap = bigEndian;
        mState.mSectionPositions = {0};
        mState.mSectionVersions = {uint32_t(version)};
        mState.mCurrentSection = 0;
        mState.mSectionList =
            std::make_unique<KZemFieldList>(mState.mFile, 0, int64_t(content.size()), binary, bigEndian);
        mState.mReadList = mState.mSectionList.get();
        EXPECT_TRUE(mState.ParseFieldList(*mState.mSectionList));
    }
    KZem* operator->() { return &mFile; }

private:
    std::string mContent;
    KZem mFile;
    KZemEnginePrivate& mState;
};

/// Runs each test twice, with the same records in a binary and in an ASCII file.
class RecordReader : public testing::TestWithParam<bool> {
protected:
    static std::unique_ptr<RecordSource> Open()
    {
        if (!GetParam()) {
            return std::make_unique<RecordSource>("Count: 1,2,3\n"
                                                  "Connect: \"a\" {\n Inner: \"in a\"\n}\n"
                                                  "Connect: \"b\" {\n Inner: \"in b\"\n}\n"
                                                  "Connect: \"c\" {\n Inner: \"in c\"\n}\n"
                                                  "Point: 0.5,1.5,2.5,3.5\n"
                                                  "Empty: \n"
                                                  "Large: 18446744073709551615\n",
                                                  false);
        }
        Records r;
        r.Record("Count", [&] { r.Value('I', 1).Value('I', 2).Value('I', 3); });
        for (const std::string name : {"a", "b", "c"}) {
            r.Record(
                "Connect", [&] { r.Text(name); }, [&] { r.Record("Inner", [&] { r.Text("in " + name); }); });
        }
        r.Record("Point", [&] { r.Value('D', 0.5).Value('D', 1.5).Value('D', 2.5).Value('D', 3.5); });
        r.Record("Empty").Record("Large", [&] { r.Value('L', UINT64_MAX); });
        return std::make_unique<RecordSource>(r.Null().mBytes);
    }
};
INSTANTIATE_TEST_SUITE_P(Form, RecordReader, testing::Bool(),
                         [](const auto& info) { return info.param ? "Binary" : "Ascii"; });

}  // namespace

TEST_P(RecordReader, ReadingSameNameAgainReturnsNextRecord)
{
    // Several records can have the same name. Here, three records are called "Connect", with the values "a",
    // "b" and "c".
    const auto file = Open();
    // Names of records aren't case-sensitive.
    EXPECT_EQ((*file)->FieldGetInstanceCount("connect"), 3);
    // After the last of these records, `FieldReadC` returns the default value, which is its second argument.
    for (const char* expected : {"a", "b", "c", "none", "none"}) {
        EXPECT_STREQ((*file)->FieldReadC("Connect", "none"), expected);
    }
    // After a reset, the first record is read again.
    (*file)->FieldReadResetPosition();
    EXPECT_STREQ((*file)->FieldReadS("Connect", "none"), "a");
    // The record "Large" contains the largest 64-bit number.
    EXPECT_EQ((*file)->FieldReadULL("Large", 0), UINT64_MAX);
    // The record "Empty" exists, but has no values. So the result is 0 instead of the default value 5.
    EXPECT_EQ((*file)->FieldReadI("Empty", 5), 0);
}

TEST_P(RecordReader, FieldReadBeginOpensRecordWhoseValuesAreReadInOrder)
{
    // The record "Count" has the values 1, 2 and 3. Each read function without a name returns the next value.
    const auto file = Open();
    for (int round = 0; round < 2; ++round) {
        // In the second round, the same record is opened again, because `FieldReadEnd` wasn't called. Reading
        // starts again at its first value.
        ASSERT_TRUE((*file)->FieldReadBegin("Count"));
        EXPECT_EQ((*file)->FieldReadGetCount(), 3);
        EXPECT_EQ((*file)->FieldReadI(), 1);
        EXPECT_EQ((*file)->FieldReadGetRemain(), 2);
        // The value 2 is true, like all numbers except 0.
        EXPECT_TRUE((*file)->FieldReadB());
        EXPECT_EQ((*file)->FieldReadULL(), 3u);
        // After the last value, the result is 0.
        EXPECT_EQ((*file)->FieldReadI(), 0);
    }
    // If there is no record with the requested name, the current record stays open.
    ASSERT_TRUE((*file)->FieldReadBegin("Count"));
    EXPECT_FALSE((*file)->FieldReadBegin("Absent"));
    EXPECT_EQ((*file)->FieldReadI("Absent", 100), 100);
    EXPECT_EQ((*file)->FieldReadShort(), 1);
    (*file)->FieldReadEnd();
    // After `FieldReadEnd`, the next record called "Count" would be opened, but there is none.
    EXPECT_FALSE((*file)->FieldReadBegin("Count"));
    EXPECT_EQ((*file)->FieldReadGetCount(), 0);
}

TEST_P(RecordReader, FieldReadBeginOpensRecordWithGivenNameAndIndex)
{
    const auto file = Open();
    // There are three records called "Connect". `instance` is the index of one of them, and `text` is its
    // value. `text` is null if the index is invalid.
    const struct {
        int instance;
        const char* text;
    } cases[] = {{2, "c"}, {0, "a"}, {3, nullptr}, {-1, nullptr}};
    for (const auto& c : cases) {
        ASSERT_EQ((*file)->FieldReadBegin("Connect", c.instance), c.text != nullptr);
        if (!c.text) continue;
        EXPECT_STREQ((*file)->FieldReadC(), c.text);
        // The first argument can also be the index of the name in alphabetical order. "Connect" has index 0.
        ASSERT_TRUE((*file)->FieldReadBegin(0, c.instance));
        EXPECT_STREQ((*file)->FieldReadC(), c.text);
    }
    // No record has this name, and no name has this index.
    EXPECT_FALSE((*file)->FieldReadBegin("Absent", 0));
    EXPECT_FALSE((*file)->FieldReadBegin((*file)->FieldGetCount(), 0));
}

TEST_P(RecordReader, FieldReadBlockBeginOpensNestedRecords)
{
    // There are three records called "Connect", with the values "a", "b" and "c". The block of each one
    // contains a nested record "Inner", with the value "in a", "in b" or "in c".
    const auto file = Open();
    for (const std::string name : {"a", "b", "c"}) {
        ASSERT_TRUE((*file)->FieldReadBegin("Connect"));
        EXPECT_TRUE((*file)->FieldReadIsBlock());
        ASSERT_TRUE((*file)->FieldReadBlockBegin());
        EXPECT_EQ((*file)->FieldGetCount(), 1);
        EXPECT_EQ((*file)->FieldReadC("Inner", ""), "in " + name);
        // After the end of the block, the value of the parent can be read.
        (*file)->FieldReadBlockEnd();
        EXPECT_EQ((*file)->FieldReadC(), name);
        (*file)->FieldReadEnd();
    }
    // The record "Count" has no block.
    ASSERT_TRUE((*file)->FieldReadBegin("Count"));
    EXPECT_FALSE((*file)->FieldReadBlockBegin());
    // Ending a block that isn't open has no effect. `FieldGetCount` still returns the number of different
    // names at the top level.
    (*file)->FieldReadBlockEnd();
    EXPECT_EQ((*file)->FieldGetCount(), 5);
    EXPECT_EQ((*file)->GetLastErrorID(), KZem::eNoError);
}

TEST_P(RecordReader, ReadsSeveralNumbersAtOnceAndUsesDefaultsIfRecordIsMissing)
{
    const auto file = Open();
    double values[4] = {9, 9, 9, 9};
    // Without default values, a missing record leaves the array unchanged.
    (*file)->FieldRead3D("Absent", values);
    EXPECT_THAT(values, testing::ElementsAre(9, 9, 9, 9));
    const double defaults[] = {1, 2, 3};
    (*file)->FieldRead3D("Absent", values, defaults);
    EXPECT_THAT(values, testing::ElementsAre(1, 2, 3, 9));
    // The record "Point" has the values 0.5, 1.5, 2.5 and 3.5. The last one can be read separately.
    ASSERT_TRUE((*file)->FieldReadBegin("Point"));
    (*file)->FieldRead3D(values);
    EXPECT_THAT(values, testing::ElementsAre(0.5, 1.5, 2.5, 9));
    EXPECT_EQ((*file)->FieldReadF(), 3.5f);
    // `FieldReadFn` reads the given number of values. The record has only four, so the fifth result is 0.
    float floats[5] = {};
    (*file)->FieldReadFn("Point", floats, nullptr, 5);
    EXPECT_THAT(floats, testing::ElementsAre(0.5f, 1.5f, 2.5f, 3.5f, 0));
}

TEST(RecordReading, FieldReadTSReadsTimesStoredInTicksOrSeconds)
{
    // A time span is stored as two times, its start and its stop. Each time is a number of seconds or of
    // ticks, the unit of `KTime`.
    //
    // In binary files, the type code of the value shows the unit: `D` is a `double` with seconds, and `L` is
    // an integer with ticks. ASCII files have no type codes, so the unit depends on their version: ticks
    // since version 2001, and seconds before.
    //
    // The variable `second` is a time of 1.5 seconds.
    KTime second;
    second.SetSecondDouble(1.5);
    Records r;
    r.Record("Span", [&] { r.Value('D', 1.5).Value('L', int64_t(12345)); }).Null();
    const struct {
        const char* what;
        std::string content;
        bool binary;
        int version;
        KTime start;
        KTime stop;
    } cases[] = {
        {"binary", r.mBytes, true, 2000, second, KTime(12345)},
        {"ticks", "Span: 77,12345\n", false, 2001, KTime(77), KTime(12345)},
        {"seconds", "Span: 1.5,1.5\n", false, 2000, second, second},
    };
    for (const auto& c : cases) {
        RecordSource file(c.content, c.binary, false, c.version);
        KTimeSpan span = file->FieldReadTS("Span");
        EXPECT_EQ(span.GetStart(), c.start) << c.what;
        EXPECT_EQ(span.GetStop(), c.stop) << c.what;
        // If there is no record with the name, the time is 0.
        EXPECT_EQ(file->FieldReadT("Absent"), KTime(0));
    }
}

TEST(RecordReading, FieldReadArrayReturnsNoItemsIfTypeDiffersOrArrayIsDamaged)
{
    // If there is no array to read, the functions set `count` to 0. Even then, the returned pointer isn't
    // null.
    //
    // `swap` is whether the file is big-endian.
    for (const bool swap : {false, true}) {
        Records r(swap);
        // Each record contains an array of floats, followed by the integer 5.
        r.Record("Numbers", [&] { r.Array('f', std::vector<float>{1, 2}).Value('I', 5); });
        // This array is damaged. It should contain 3 floats, but has only the 4 bytes "1234".
        r.Record("Damaged", [&] { r.Array('f', 3, 0, "1234").Value('I', 5); });
        RecordSource file(r.Null().mBytes, true, swap);
        int count = -1;
        // Before `FieldReadBegin`, the values come from the first record in alphabetical order, "Damaged". It
        // has no doubles.
        EXPECT_TRUE(file->FieldReadArrayD(count));
        EXPECT_EQ(count, 0);

        // Reading the floats as doubles returns no items. Afterwards, they can still be read as floats.
        ASSERT_TRUE(file->FieldReadBegin("Numbers"));
        EXPECT_TRUE(file->FieldReadArrayD(count));
        EXPECT_EQ(count, 0);
        EXPECT_EQ(file->FieldReadArrayF(count)[1], 2);
        EXPECT_EQ(count, 2);
        EXPECT_EQ(file->FieldReadI(), 5);
        EXPECT_EQ(file->GetLastErrorID(), KZem::eNoError);

        ASSERT_TRUE(file->FieldReadBegin("Damaged"));
        // The null pointer only selects the type of the items.
        EXPECT_TRUE(file->FieldReadArray(count, static_cast<const float*>(nullptr)));
        EXPECT_EQ(count, 0);
        EXPECT_EQ(file->GetLastErrorID(), KZem::eFileCorrupted);
        EXPECT_THAT(file->GetLastErrorString(), testing::HasSubstr("Damaged"));
        // The value after the damaged array can still be read.
        EXPECT_EQ(file->FieldReadI(), 5);
    }
}

TEST(RecordReading, DamagedBlockIsReportedAndOtherRecordsCanStillBeRead)
{
    // The block of the record "Bad" is damaged: the value of "Inner" has only one byte, which is too short.
    Records r;
    r.Record("Good", [&] { r.Value('I', 1); });
    r.Record(
         "Bad", [&] { r.Value('I', 2); }, [&] { r.Record("Inner", [&] { r.Bytes("?"); }); })
        .Null();
    RecordSource file(r.mBytes);
    ASSERT_TRUE(file->FieldReadBegin("Bad"));
    EXPECT_FALSE(file->FieldReadBlockBegin());
    EXPECT_EQ(file->GetLastErrorID(), KZem::eFileCorrupted);
    EXPECT_EQ(file->FieldReadI("Good", 0), 1);
}

TEST(RecordReading, ReadFunctionsReturnEmptyValuesIfNoFileIsOpen)
{
    KZem file;
    int count = 5;
    EXPECT_EQ(file.FieldGetCount(), 0);
    EXPECT_STREQ(file.FieldGetName(0), "");
    EXPECT_FALSE(file.FieldReadBegin("A"));
    EXPECT_FALSE(file.FieldReadBlockBegin());
    file.FieldReadEnd();
    file.FieldReadBlockEnd();
    file.FieldReadResetPosition();
    EXPECT_STREQ(file.FieldReadC(), "");
    EXPECT_EQ(file.FieldReadT(), KTime(0));
    EXPECT_FALSE(file.FieldReadR(&count));
    EXPECT_EQ(count, 0);
}
