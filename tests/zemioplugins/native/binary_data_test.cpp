#include "tests/system/disk_limit.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/zemioplugins/native/binary_data_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

using namespace zemsdk_vq_infra;

namespace {

class BinaryData : public RecordFixture {
protected:
    std::string StoreFile(bool binary, const std::string& content)
    {
        KZemFile source;
        EXPECT_TRUE(source.Open(folder.Write("source", content).c_str(), "rb"));
        return Store(binary, [&](KZem& file) {
            const native::KWriteRecord record(file, "Content");
            KZemBinaryFileReader chunks(source);
            EXPECT_TRUE(native::WriteBinaryData(file, chunks));
        });
    }

    bool ReadContent(KZem& file, KZemBinaryTarget& target)
    {
        const native::KReadRecord record(file, "Content");
        return native::ReadBinaryData(file, target, readerError);
    }

    TemporaryFolder folder;
};

TEST_F(BinaryData, EmbeddedFilesKeepTheirContentAfterWriteAndRead)
{
    // Files are copied in pieces of up to 0x80000 bytes. So try an empty file, and files that need one or
    // several pieces.
    for (const size_t size : {0, 1, 0x80000, 0x100001}) {
        std::string content(size, 0);
        for (size_t i = 0; i < size; ++i) content[i] = char(i % 251);
        for (const bool binary : {true, false}) {
            KZemBinaryFileTarget target((folder / "new/copy").c_str());
            Load(StoreFile(binary, content), [&](KZem& file) { EXPECT_TRUE(ReadContent(file, target)); });
            EXPECT_TRUE(folder.Has("new/copy") && folder.Read("new/copy") == content)
                << size << " bytes, binary: " << binary;
        }
    }
}

TEST_F(BinaryData, ReadBinaryDataToleratesWrongLengthsButNotDamagedChunks)
{
    // The length in the file can be too large or too small, but not negative. Damaged chunks are an error if
    // the length includes them.
    //
    // `content` is the length, followed by chunks in Base64: "YWJj" is "abc", and "ZGVm" is "def". `bytes`
    // contains the decoded bytes. The error -1 means success.
    const struct {
        const char* content;
        std::string bytes;
        int fileError, readerError;
    } cases[] = {
        {"2000000000 {\nBinaryData: \"YWJj\"\n}", "abc", -1, -1},
        // After 5 bytes, the rest is ignored, including the damaged chunk "".
        {"5 {\nBinaryData: \"YWJj\"\nBinaryData: \"ZGVm\",\"\"\n}", "abcde", -1, -1},
        {"3", "", -1, -1},
        {"-1 {\n}", "", KZem::eOutOfDiskSpace, KZemReader::eFileNotCreated},
        {"6 {\nBinaryData: \"YWJj\",\"\"\n}", "abc", KZem::eFileCorrupted, KZemReader::eFileCorrupted},
    };
    for (const auto& c : cases) {
        readerError.ClearLastError();
        KZemBinaryBlobTarget target;
        const int error = LoadText(std::string("Content: ") + c.content + "\nNext: 7", [&](KZem& file) {
            EXPECT_EQ(ReadContent(file, target), c.fileError < 0) << c.content;
            // The next record can be read even after an error.
            EXPECT_EQ(file.FieldReadI("Next", 0), 7) << c.content;
        });
        EXPECT_EQ(error, c.fileError) << c.content;
        EXPECT_EQ(readerError.GetLastErrorID(), c.readerError) << c.content;
        EXPECT_TRUE(target.GetBlob() == zemBlob(c.bytes.data(), int(c.bytes.size()))) << c.content;
    }
}

TEST_F(BinaryData, ReadBinaryDataFailsIfDiskIsFull)
{
    const std::string bytes = StoreFile(true, std::string(100, 'x'));
    KZemBinaryFileTarget target((folder / "copy").c_str());
    bool read = true;
    {
        // Simulates a full disk: files can't become larger than 10 bytes.
        const DiskLimit limit(10);
        Load(bytes, [&](KZem& file) { read = ReadContent(file, target); });
    }
    EXPECT_FALSE(read);
    EXPECT_EQ(readerError.GetLastErrorID(), KZemReader::eFileNotCreated);
}

TEST_F(BinaryData, WriteBinaryDataFailsIfSourceFileShrinks)
{
    KZemFile source;
    ASSERT_TRUE(source.Open(folder.Write("source", std::string(100000, 'x')).c_str(), "rb"));
    KZemBinaryFileReader chunks(source);
    // `chunks` has already determined the length of the file.
    folder.Write("source", "x");
    Store(true, [&](KZem& file) {
        const native::KWriteRecord record(file, "Content");
        EXPECT_FALSE(native::WriteBinaryData(file, chunks));
    });
}

using NumberRecords = RecordFixture;

TEST_F(NumberRecords, ReadFixedArrayAcceptsArraysAndSeparateValues)
{
    const double points[] = {1, 2, 9, 3.5, 4, 9};
    for (const bool binary : {true, false}) {
        const std::string bytes = Store(binary, [&](KZem& file) {
            // Writes an array with the first two numbers of each point, without the 9.
            native::WriteNumberRecord(file, writer, "Points", points, 2, 2, 3 * sizeof(double));
            // Writes nothing, because the array is empty.
            native::WriteNumberRecord(file, writer, "Points", points, 0);
            // Writes a second record with the same numbers as separate values.
            const double singles[] = {1, 2, 3.5, 4};
            file.FieldWriteDn("Points", singles, 4);
        });
        Load(bytes, [&](KZem& file) {
            EXPECT_EQ(file.FieldGetInstanceCount("Points"), 2);
            while (const native::KReadRecord record{file, "Points"}) {
                std::vector<double> read(5, -1);
                native::ReadFixedArray(file, 5, read.data());
                // The file contains only four numbers. The fifth becomes 0.
                EXPECT_THAT(read, testing::ElementsAre(1, 2, 3.5, 4, 0)) << binary;
            }
        });
    }
}

}  // namespace
