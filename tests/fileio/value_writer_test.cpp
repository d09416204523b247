#include <functional>

#include "tests/fileio/record_sink.h"

using namespace zemsdk_vq_infra;

namespace {

/// Writes a record without a name, and returns its bytes without the header.
std::string WriteValues(ERecordForm form, const std::function<void(KZem&)>& write, int version = 7000)
{
    RecordSink sink(form, version);
    sink.State().mSectionVersions = {uint32_t(version)};
    sink.State().mCurrentSection = 0;
    sink->FieldWriteBegin("");
    write(*sink);
    sink->FieldWriteEnd();
    EXPECT_EQ(sink->GetLastErrorID(), KZem::eNoError);
    const std::string content = sink.Content();
    sink.State().ProjectClearSection();
    return form == eAscii ? content.substr(2, content.size() - 3) : content.substr(13);
}

}  // namespace

TEST(ValueWriter, WritesValuesOfEachTypeToBinaryAndAsciiFiles)
{
    const struct {
        std::function<void(KZem&)> write;
        const char* little;
        const char* big;
        const char* ascii;
    } cases[] = {
        // Each row contains the bytes in little-endian files, the bytes in big-endian files, and the text in
        // ASCII files.
        //
        // The first byte is the type code of the value. Bytes are hexadecimal, except for characters in
        // single quotes, and for lengths after `#` or `>`. These are numbers with 32 bits.
        {[](KZem& f) { f.FieldWriteB(true); }, "49 01000000", "49 00000001", "1"},
        {[](KZem& f) { f.FieldWriteByte(-2); }, "5a fe", "5a fe", "-2"},
        {[](KZem& f) { f.FieldWriteUByte(254); }, "5a fe", "5a fe", "254"},
        {[](KZem& f) { f.FieldWriteShort(-2); }, "59 feff", "59 fffe", "-2"},
        {[](KZem& f) { f.FieldWriteUShort(65534); }, "59 feff", "59 fffe", "65534"},
        {[](KZem& f) { f.FieldWriteI(-2); }, "49 feffffff", "49 fffffffe", "-2"},
        {[](KZem& f) { f.FieldWriteUI(4294967294u); }, "49 feffffff", "49 fffffffe", "4294967294"},
        {[](KZem& f) { f.FieldWriteLL(-2); }, "4c feffffffffffffff", "4c fffffffffffffffe", "-2"},
        {[](KZem& f) { f.FieldWriteULL(uint64_t(-2)); }, "4c feffffffffffffff", "4c fffffffffffffffe",
         "18446744073709551614"},
        {[](KZem& f) { f.FieldWriteF(0.25f); }, "46 0000803e", "46 3e800000", "0.25"},
        {[](KZem& f) { f.FieldWriteF(100); }, "46 0000c842", "46 42c80000", "100"},
        {[](KZem& f) { f.FieldWriteF(1e-7f); }, "46 95bfd633", "46 33d6bf95", "1e-07"},
        {[](KZem& f) { f.FieldWriteF(1.2345678f); }, "46 51069e3f", "46 3f9e0651", "1.2345678"},
        {[](KZem& f) { f.FieldWriteF(0.1f); }, "46 cdcccc3d", "46 3dcccccd", "0.1"},
        {[](KZem& f) { f.FieldWriteD(0.1); }, "44 9a9999999999b93f", "44 3fb999999999999a", "0.1"},
        {[](KZem& f) { f.FieldWriteCH('x'); }, "43 'x'", "43 'x'", "x"},
        {[](KZem& f) { f.FieldWriteCH('"'); }, "43 '\"'", "43 '\"'", "&quot;"},
        {[](KZem& f) { f.FieldWriteC(""); }, "53 #0", "53 >0", "\"\""},
        {[](KZem& f) { f.FieldWriteS(KString("a%d\"\r\n")); }, "53 #6 'a%d\"' 0d0a", "53 >6 'a%d\"' 0d0a",
         "\"a%d&quot;&cr;&lf;\""},
        {[](KZem& f) { f.FieldWriteObjectReference("Model::Cube"); }, "53 #11 'Cube' 0001 'Model'",
         "53 >11 'Cube' 0001 'Model'", "\"Model::Cube\""},
        {[](KZem& f) { f.FieldWriteR("abc", 3); }, "52 #3 'abc'", "52 >3 'abc'", "\"YWJj\""},
        {[](KZem& f) {
             f.FieldWriteTS({KTime(1), KTime(2)});
         },
         "4c 0100000000000000 4c 0200000000000000", "4c 0000000000000001 4c 0000000000000002", "1,2"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(WriteValues(eLittleEndian, c.write), Bytes(c.little)) << c.ascii;
        EXPECT_EQ(WriteValues(eBigEndian, c.write), Bytes(c.big)) << c.ascii;
        EXPECT_EQ(WriteValues(eAscii, c.write), c.ascii);
    }
}

TEST(ValueWriter, SeparatesAsciiValuesWithCommas)
{
    const auto write = [](KZem& file) {
        const double doubles[] = {1, 2.5, 3, 4};
        file.FieldWrite3D(doubles);
        file.FieldWriteCH('"');
        file.FieldWriteC("A");
        file.FieldWriteC("B");
        file.FieldWriteR("abc", 3);
        file.FieldWriteR("", 0);
    };
    // A space follows the comma before a string, and a line break follows the comma before raw data.
    // `FieldWriteR` writes raw data as Base64 text.
    EXPECT_EQ(WriteValues(eAscii, write), "1,2.5,3,&quot;, \"A\", \"B\",\n \"YWJj\",\n \"\"");
}

TEST(ValueWriter, WritesTimesInSecondsUpToVersion2000AndInTicksLater)
{
    const auto write = [](KZem& file) { file.FieldWriteT(KTime(KTime::kSecondTicks / 2)); };
    EXPECT_EQ(WriteValues(eAscii, write, 2000), "0.5");
    // `44` is the type code of a `double`. The number 0.5 follows.
    EXPECT_EQ(WriteValues(eLittleEndian, write, 2000), Bytes("44 000000000000e03f"));
    // A second has 46186158000 ticks, so this is half of them.
    EXPECT_EQ(WriteValues(eAscii, write, 2001), "23093079000");
}

TEST(ValueWriter, InvalidValueOrMissingRecordSetsError)
{
    // In ASCII files of version 6, raw data can have at most 762 bytes. This string has one byte more.
    const std::string raw(763, 'x');
    const struct {
        std::function<void(KZem&)> write;
        const char* error;
    } cases[] = {
        {[](KZem& f) { f.FieldWriteC("Name", nullptr); }, "Write field error : NULL value"},
        {[](KZem& f) { f.FieldWriteR("Name", nullptr, 3); }, "Write field error : NULL value"},
        // In binary files, 763 bytes are allowed. So pass an invalid size there, which causes the same error.
        {[&](KZem& f) { f.FieldWriteR("Name", raw.data(), f.IsBinary() ? -1 : 763); },
         "Raw data size too large for current file mode"},
        // No record is open.
        {[](KZem& f) { f.FieldWriteR("", 0); }, "Write field error : Field not opened"},
    };
    for (const ERecordForm form : {eLittleEndian, eAscii}) {
        for (const auto& c : cases) {
            // The number 6100 stands for version 6.1.
            RecordSink sink(form, 6100);
            c.write(*sink);
            EXPECT_EQ(sink->GetLastErrorID(), KZem::eInvalidData);
            EXPECT_STREQ(sink->GetLastErrorString(), c.error);
        }
    }
}
