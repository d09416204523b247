#include <zlib.h>

#include <functional>
#include <numeric>

#include "tests/fileio/record_sink.h"
#include "zemfilesdk/base/compiler_p.h"

using namespace zemsdk_vq_infra;

namespace {

/// Writes an array to a record without a name. Returns the bytes after the record's header.
std::string WriteArray(ERecordForm form, const std::function<void(KZem&)>& write)
{
    RecordSink sink(form);
    sink->FieldWriteBegin("");
    write(*sink);
    EXPECT_EQ(sink->GetLastErrorID(), KZem::eNoError);
    return sink.Content().substr(form == eAscii ? 2 : 13);
}

uint32_t ReadNumber(const std::string& content, size_t at, bool swap)
{
    uint32_t value = 0;
    std::memcpy(&value, content.data() + at, sizeof value);
    return swap ? KSwapBytes(value) : value;
}

}  // namespace

TEST(ArrayWriter, WritesArraysOfNumbersInBinaryAndAsciiForm)
{
    const int64_t longs[] = {-1, 2};
    const signed char bytes[] = {-1, 2};
    const bool bools[] = {true, false};
    const short shorts[] = {-1, 2};
    const int ints[] = {-1, 2};
    const float floats[] = {0.25f, 1.0f / 3};
    const double doubles[] = {0.25, 1.0 / 3};
    const struct {
        std::function<void(KZem&)> write;
        // The bytes of a binary array: type code, number of values, encoding (0 if not compressed), size in
        // bytes, and values. `#2` and `>2` are 32-bit integers, little and big endian. Everything
        // else is hexadecimal.
        const char* little;
        const char* big;
        const char* ascii;
    } cases[] = {
        {[&](KZem& f) { f.FieldWriteArraySBytes(2, bytes); }, "63 #2 #0 #2 ff02", "63 >2 #0 >2 ff02", "-1,2"},
        {[&](KZem& f) { f.FieldWriteArrayBytes(2, reinterpret_cast<const unsigned char*>(bytes)); },
         "63 #2 #0 #2 ff02", "63 >2 #0 >2 ff02", "255,2"},
        {[&](KZem& f) { f.FieldWriteArrayB(2, bools); }, "62 #2 #0 #2 0100", "62 >2 #0 >2 0100", "1,0"},
        {[&](KZem& f) { f.FieldWriteArrayShort(2, shorts); }, "68 #2 #0 #4 ffff 0200",
         "68 >2 #0 >4 ffff 0002", "-1,2"},
        {[&](KZem& f) { f.FieldWriteArrayI(2, ints); }, "69 #2 #0 #8 #4294967295 #2",
         "69 >2 #0 >8 >4294967295 >2", "-1,2"},
        {[&](KZem& f) { f.FieldWriteArrayUI(2, reinterpret_cast<const unsigned int*>(ints)); },
         "69 #2 #0 #8 #4294967295 #2", "69 >2 #0 >8 >4294967295 >2", "4294967295,2"},
        {[&](KZem& f) { f.FieldWriteArrayLL(2, longs); }, "6c #2 #0 #16 ffffffffffffffff 0200000000000000",
         "6c >2 #0 >16 ffffffffffffffff 0000000000000002", "-1,2"},
        {[&](KZem& f) { f.FieldWriteArrayF(2, floats); }, "66 #2 #0 #8 0000803e abaaaa3e",
         "66 >2 #0 >8 3e800000 3eaaaaab", "0.25,0.3333333"},
        {[&](KZem& f) { f.FieldWriteArrayD(2, doubles); }, "64 #2 #0 #16 000000000000d03f 555555555555d53f",
         "64 >2 #0 >16 3fd0000000000000 3fd5555555555555", "0.25,0.333333333333333"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(WriteArray(eLittleEndian, c.write), Bytes(c.little)) << c.ascii;
        EXPECT_EQ(WriteArray(eBigEndian, c.write), Bytes(c.big)) << c.ascii;
        // `*2` is the number of values.
        EXPECT_EQ(WriteArray(eAscii, c.write), "*2 {\na: " + std::string(c.ascii) + "\n} ");
    }
}

TEST(ArrayWriter, WritesEmptyArrayFromNullPointer)
{
    const auto write = [](KZem& file) { file.FieldWriteArrayD(0, nullptr); };
    // Only the type code, and zeros for the number of values, the encoding and the size.
    EXPECT_EQ(WriteArray(eLittleEndian, write), Bytes("64 #0 #0 #0"));
    EXPECT_EQ(WriteArray(eAscii, write), "*0 {\na: \n} ");
}

TEST(ArrayWriter, GapsBetweenElementsAreNotWritten)
{
    // The stride is the distance in bytes from one element to the next. With a stride of 16, and three
    // numbers of 4 bytes in each element, every fourth number is a gap. A stride of 0 means that there are no
    // gaps.
    std::vector<int> data(4 * 5000);
    std::iota(data.begin(), data.end(), 0);
    std::vector<int> picked;
    for (const int value : data) {
        if (value % 4 != 3) picked.push_back(value);
    }
    for (const bool swap : {false, true}) {
        for (const bool compress : {false, true}) {
            for (const bool strided : {false, true}) {
                SCOPED_TRACE(testing::Message() << swap << compress << strided);
                const std::vector<int>& expected = strided ? picked : data;
                const std::string value = WriteArray(swap ? eBigEndian : eLittleEndian, [&](KZem& file) {
                    file.CompressArrays(compress);
                    file.FieldWriteArrayI(5000, data.data(), strided ? 3 : 4, strided ? 16 : 0);
                });
                // The header: number of values, encoding (1 if compressed), and size in bytes. The encoding
                // is little endian in all files.
                const uLong size = expected.size() * sizeof(int);
                ASSERT_EQ(ReadNumber(value, 1, swap), expected.size());
                ASSERT_EQ(ReadNumber(value, 5, false), compress ? 1u : 0u);
                ASSERT_EQ(ReadNumber(value, 9, swap), value.size() - 13);

                std::string numbers = value.substr(13);
                if (compress) {
                    EXPECT_LT(numbers.size(), size);
                    const std::string stream = numbers;
                    uLongf length = size;
                    numbers.resize(size);
                    ASSERT_EQ(uncompress(reinterpret_cast<Bytef*>(numbers.data()), &length,
                                         reinterpret_cast<const Bytef*>(stream.data()), stream.size()),
                              Z_OK);
                }
                ASSERT_EQ(numbers.size(), size);
                for (size_t i = 0; i < expected.size(); ++i) {
                    ASSERT_EQ(ReadNumber(numbers, 4 * i, swap), uint32_t(expected[i])) << i;
                }
            }
        }
    }
}

TEST(ArrayWriter, ArraysBelowMinimumSizeAreNotCompressed)
{
    // Callers choose the minimum size, but arrays with less than 1024 bytes are never compressed. Each number
    // has 8 bytes.
    const std::vector<double> data(300);
    const struct {
        int count;
        int minimum;  // In bytes.
        bool compressed;
    } cases[] = {{300, 1024, true}, {128, 1024, true}, {127, 0, false}, {300, 2401, false}};
    for (const auto& c : cases) {
        const std::string value = WriteArray(eLittleEndian, [&](KZem& file) {
            file.CompressArrays(true);
            file.CompressMinimumSize(c.minimum);
            file.CompressLevel(77);  // Invalid, so the default is used.
            file.FieldWriteArrayD(c.count, data.data());
        });
        // This byte is the encoding: 1 if the array is compressed.
        EXPECT_EQ(value[5], c.compressed) << c.count << " " << c.minimum;
    }
}

TEST(ArrayWriter, LongAsciiArrayIsWrappedOnlyBetweenElements)
{
    const std::vector<int> data(3000, 1234);
    const std::string value =
        WriteArray(eAscii, [&](KZem& file) { file.FieldWriteArrayI(1000, data.data(), 3); });
    // A line ends after the element that exceeds 2048 characters. An element has three numbers, which need 15
    // characters with their commas, so a line has 137 elements: 137 * 15 = 2055. The first line has only 136,
    // because the characters before the numbers count too.
    std::string expected = "*3000 {\na: ";
    for (int i = 1; i <= 1000; ++i) {
        expected += i == 1000 ? "1234,1234,1234" : "1234,1234,1234,";
        if (i >= 136 && (i - 136) % 137 == 0) expected += '\n';
    }
    EXPECT_EQ(value, expected + "\n} ");
}

TEST(ArrayWriter, RejectsInvalidArraysWithErrorMessage)
{
    const int one = 1;
    const double number = 1;
    const char* tooMany = "Write Array Error : Attempt to write too many entries in the array.";
    // The functions expect the number of elements, the data, and how many numbers an element has.
    const struct {
        std::function<void(KZem&)> write;
        const char* error;
    } cases[] = {
        {[&](KZem& f) { f.FieldWriteArrayI(-1, &one); }, "Write Array Count : negative count"},
        {[&](KZem& f) { f.FieldWriteArrayI(1, nullptr); }, "Write Field Error : NULL pointer received"},
        {[&](KZem& f) { f.FieldWriteArrayI(1, &one, 0); }, "Write Array Error : Size must be at least one."},
        {[&](KZem& f) { f.FieldWriteArrayI(1 << 30, &one, 4); }, tooMany},
        {[&](KZem& f) { f.FieldWriteArrayD(1 << 28, &number); }, tooMany},
        {[&](KZem& f) {
             f.Zem7Support(false);
             f.FieldWriteArrayI(1, &one);
         },
         "Write field error : Arrays are not supported in ZEM files versions prior to 7.0"},
    };
    for (const auto& c : cases) {
        RecordSink sink;
        sink->FieldWriteBegin("");
        c.write(*sink);
        EXPECT_EQ(sink->GetLastErrorID(), KZem::eInvalidData) << c.error;
        EXPECT_STREQ(sink->GetLastErrorString(), c.error);
        EXPECT_EQ(sink.Content().size(), 13u);  // Only the header of the record.
    }
    // An array can only be written inside a record.
    RecordSink sink;
    sink->FieldWriteArrayI(1, &one);
    EXPECT_STREQ(sink->GetLastErrorString(), "Write field error : Field not opened");
}
