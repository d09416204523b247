#include <functional>

#include "tests/fileio/record_sink.h"
#include "tests/system/disk_limit.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/encrypted_file.h"

using namespace zemsdk_vq_infra;

namespace {

void WriteTree(KZem& file)
{
    file.FieldWriteBegin("Empty");
    file.FieldWriteEnd();
    file.FieldWriteBegin("\"Quoted\"");
    file.FieldWriteByte(7);
    file.FieldWriteByte(-1);
    file.FieldWriteBlockBegin();
    file.FieldWriteByte("", 1);
    file.FieldWriteBegin("B");
    file.FieldWriteBlockBegin();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    file.FieldWriteByte("Last", 2);
}

/// Writes nested blocks, with a long record before each block and another one at its end. With many levels,
/// all records together are larger than the buffer of the writer.
void WriteDeepTree(KZem& file, int levels)
{
    for (int i = 0; i < levels; ++i) {
        file.FieldWriteC("Before", std::string(3000, 'b').c_str());
        file.FieldWriteBegin("Block");
        file.FieldWriteI(i);
        file.FieldWriteBlockBegin();
    }
    for (int i = 0; i < levels; ++i) {
        file.FieldWriteC("Behind", std::string(3000, 'e').c_str());
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
    }
}

/// Checks the record headers in the list of records that starts at `position`, including nested lists, and
/// counts the records. Returns the position after the list, or -1 if a header is wrong.
int64_t CheckRecords(const std::string& content, int64_t position, int& records)
{
    const auto read = [&](int64_t at) {
        uint32_t value;
        std::memcpy(&value, content.data() + at, sizeof value);
        return int64_t(value);
    };
    while (position >= 0 && position + 13 <= int64_t(content.size())) {
        const int64_t end = read(position);
        if (end == 0) return position + 13;
        ++records;
        const int64_t block = position + 13 + content[position + 12] + read(position + 8);
        if (block > end || (block < end && CheckRecords(content, block, records) != end)) return -1;
        position = end;
    }
    return -1;
}

}  // namespace

TEST(RecordWriter, WritesRecordHeadersInLittleEndianAndBigEndianFiles)
{
    RecordSink little;
    // Writes the records "Empty", "Quoted" and "Last". "Quoted" has the values 7 and -1. Its block contains a
    // record without a name, and a record "B" with an empty block.
    WriteTree(*little);
    // Each record starts with a header: the position of its end in the file, the number of values, their size
    // in bytes, and the length of the name. A header of zeros ends a list of records.
    //
    // `Bytes` converts this notation to bytes. `#34` is a little-endian number with 32 bits, and `>35` is a
    // big-endian one. Numbers without such a sign are hexadecimal bytes. `5a` is the type code of a byte, so
    // `5a07` is the value 7.
    EXPECT_EQ(little.Finish(), Bytes("#34 #0 #0 05 'Empty'"
                                     "#112 #2 #4 06 'Quoted' 5a07 5aff"
                                     "#72 #1 #2 00 5a01"
                                     "#99 #0 #0 01 'B' 00000000 00000000 00000000 00"
                                     "00000000 00000000 00000000 00"
                                     "#131 #1 #2 04 'Last' 5a02"
                                     "00000000 00000000 00000000 00"));

    RecordSink big(eBigEndian);
    big->FieldWriteByte("Last", 2);
    EXPECT_EQ(big.Finish(), Bytes(">35 >1 >2 04 'Last' 5a02 00000000 00000000 00000000 00"));
}

TEST(RecordWriter, FieldWriteObjectBeginWritesNameClassAndSubtypeOfObject)
{
    RecordSink sink;
    // The second argument is the class of the object, `::` and its name. The class ends at the first `::`, so
    // it is "A", and the name is "B::C".
    sink->FieldWriteObjectBegin("Model", "A::B::C", "Mesh");
    sink->FieldWriteObjectEnd();
    // Binary files contain the name first, then the bytes 00 and 01, and then the class. The subtype "Mesh"
    // is the value of a nested record "Type".
    //
    // `53` is the type code of a string. Its length follows, as a number with 32 bits, which `#` marks.
    EXPECT_EQ(sink.Finish(), Bytes("#85 #1 #12 05 'Model' 53 #7 'B::C' 00 01 'A'"
                                   "#72 #1 #9 04 'Type' 53 #4 'Mesh' 00000000 00000000 00000000 00"
                                   "00000000 00000000 00000000 00"));
}

TEST(RecordWriter, UpdatesRecordHeadersThatWereAlreadyWrittenToTheFile)
{
    // The header of a record contains the position of its end. This position is known only when the record is
    // complete. By then, the header of a long record is no longer in the buffer, but in the file.
    constexpr int kLevels = kZemMaxRecordLevels - 1;
    RecordSink sink;
    // Writes three records per level, and more bytes than the buffer can contain.
    WriteDeepTree(*sink, kLevels);
    // The file starts with a header of 16 bytes, which `Finish` omits. Positions include it, so add 16
    // spaces.
    const std::string content = std::string(16, ' ') + sink.Finish();
    ASSERT_GT(content.size(), 1000000u);
    // `CheckRecords` also counts the records, and returns the position after the list.
    int records = 0;
    EXPECT_EQ(CheckRecords(content, 16, records), int64_t(content.size()));
    EXPECT_EQ(records, 3 * kLevels);

    // Write the same records to an encrypted file, where an update changes only a part of an encrypted block.
    // After decryption, the content has to be the same.
    const TemporaryFolder folder;
    KChainedFile base;
    ASSERT_TRUE(base.Open((folder / "file").c_str(), "w+b"));
    base.Write(content.data(), 16);
    KEncryptedFile cipher("0123456789abcdef", 16, &base, KChainedFile::eWrite, false);
    KZem file;
    KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
    state.mBinary = true;
    state.mWindow.Attach(&cipher);
    WriteDeepTree(file, kLevels);
    state.BinaryWriteBlockEnd();
    EXPECT_TRUE(state.mWindow.Detach());
    EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError);
    std::string deciphered(content.size() - 16, ' ');
    cipher.SetPosition(16);
    EXPECT_EQ(cipher.Read(deciphered.data(), deciphered.size()), deciphered.size());
    EXPECT_TRUE(deciphered == content.substr(16));
}

TEST(RecordWriter, InvalidCallSetsErrorAndLaterCallsWriteNothing)
{
    // Each case has the expected error message, and the calls that cause it.
    const std::string longName(256, 'n');
    const struct {
        const char* error;
        std::function<void(KZem&)> write;
    } cases[] = {
        {"Begin Field error last field not closed",
         [](KZem& file) {
             file.FieldWriteBegin("A");
             file.FieldWriteBegin("B");
         }},
        {"Write field error : Field not opened", [](KZem& file) { file.FieldWriteI(1); }},
        {"Write field error : Field not opened", [](KZem& file) { file.FieldWriteBlockBegin(); }},
        {"Write field error : Block not opened", [](KZem& file) { file.FieldWriteBlockEnd(); }},
        {"Write field error : Too many nested blocks",
         [](KZem& file) {
             for (int i = 0; i < kZemMaxRecordLevels; ++i) {
                 EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError) << i;
                 file.FieldWriteBegin("A");
                 file.FieldWriteBlockBegin();
             }
         }},
        {"Begin Field error : Field name too long",
         [&](KZem& file) {
             // The longest possible name has 255 characters. The quotes aren't part of the name.
             file.FieldWriteI(("\"" + longName.substr(1) + "\"").c_str(), 1);
             EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError);
             if (file.IsBinary()) file.FieldWriteI(longName.c_str(), 1);
         }},
    };
    for (const ERecordForm form : {eLittleEndian, eAscii}) {
        for (const auto& c : cases) {
            RecordSink sink(form);
            c.write(*sink);
            // Only binary files limit the length of names.
            if (form == eAscii && std::strstr(c.error, "too long")) continue;
            EXPECT_EQ(sink->GetLastErrorID(), KZem::eInvalidData) << c.error;
            EXPECT_STREQ(sink->GetLastErrorString(), c.error);
            // Later calls write nothing.
            const std::string content = sink.Content();
            WriteTree(*sink);
            EXPECT_EQ(sink.Finish(), content) << c.error;
        }
    }
}

TEST(RecordWriter, WritingIsIgnoredWithoutFileAndFailsIfFileIsOpenForReading)
{
    char block[64] = "unchanged";
    KZem file;
    KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
    state.ProjectReset();
    // While no file is open, calls have no effect, and there is no error.
    file.FieldWriteI("Closed", 1);
    EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError);
    // Opens the block of memory as a file for reading. Writing then sets an error and doesn't change the
    // block.
    state.mFile->Open(block, sizeof block, false);
    file.FieldWriteI("Read", 1);
    EXPECT_EQ(file.GetLastErrorID(), KZem::eInvalidData);
    EXPECT_STREQ(block, "unchanged");
}

TEST(RecordWriter, WritingAndClosingFailIfFileExceeds2GiB)
{
    const TemporaryFolder folder;
    KChainedFile base;
    ASSERT_TRUE(base.Open((folder / "file").c_str(), "w+b"));
    // Start 20 bytes before the largest possible position.
    base.SetPosition(INT32_MAX - 20);
    KZem file;
    KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
    state.mBinary = true;
    state.mWindow.Attach(&base);
    // This record has exactly 20 bytes, so it still fits. The next one doesn't.
    file.FieldWriteI("ab", 1);
    EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError) << "This record ends exactly at the limit.";
    file.FieldWriteI("c", 1);
    EXPECT_EQ(file.GetLastErrorID(), KZem::eOutOfDiskSpace);
    EXPECT_STREQ(file.GetLastErrorString(), "File is too large");
    // The second record is missing in the file. So closing the file fails too, even if the error was cleared.
    file.GetError().ClearLastError();
    EXPECT_FALSE(file.ProjectClose()) << "The second record is still missing.";
}

TEST(RecordWriter, FullDiskIsReportedByWritingOrByClosingTheFile)
{
    const TemporaryFolder folder;
    // Writes a file with about `size` bytes to a disk that is full after 100000 bytes. Returns whether a
    // write function has reported this, and whether closing the file has succeeded.
    const auto write = [&](int size) {
        const DiskLimit limit(100000);
        KChainedFile base;
        base.Open((folder / "file").c_str(), "w+b");
        KZem file;
        KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
        state.mBinary = true;
        state.mWindow.Attach(&base);
        base.Write("header", 6);
        file.FieldWriteBegin("Block");
        file.FieldWriteBlockBegin();
        for (int written = 0; written < size; written += 1000) {
            file.FieldWriteR("Raw", std::string(1000, 'x').data(), 1000);
        }
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
        file.FieldWriteI("Next", 1);
        const bool reported = file.GetLastErrorID() == KZem::eOutOfDiskSpace;
        const bool isClosed = state.mWindow.Detach() && base.Close();
        return std::pair(reported, isClosed);
    };
    EXPECT_EQ(write(50000), std::pair(false, true));
    // These records fit into the buffer, so they are written only when the file is closed.
    EXPECT_EQ(write(99900), std::pair(false, false));
    EXPECT_EQ(write(2000000), std::pair(true, false));
}
