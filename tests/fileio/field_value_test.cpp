#include <cmath>
#include <limits>
#include <numeric>

#include "tests/fileio/records.h"
#include "zemfilesdk/fileio/field_list.h"

using namespace zemsdk_vq_infra;

namespace {

/// Parses a section with a single record. The operator `->` accesses this record.
class OneRecord {
public:
    explicit OneRecord(const std::function<void(Records&)>& values, bool bigEndian = false)
        : mFile(Make(values, bigEndian)), mList(mFile, 0, mFile.Size(), true, bigEndian)
    {
        EXPECT_TRUE(mList.Parse());
    }
    KZemFieldInstance* operator->() { return mList.GetField(0)->GetInstance(0); }

private:
    static std::string Make(const std::function<void(Records&)>& values, bool bigEndian)
    {
        Records records(bigEndian);
        return records.Record("A", [&] { values(records); }).Null().mBytes;
    }

    TextFile mFile;
    KZemFieldList mList;
};

template <typename T>
std::vector<T> GetItems(const KZemFieldArray<T>& array)
{
    EXPECT_TRUE(array.mData);
    return {array.mData, array.mData + array.mCount};
}

}  // namespace

TEST(FieldValue, GetValuesReturnsSameNumbersAsSingleReads)
{
    // The record has values of several types. 1e-310 is too small for a normal `double`, and 1e-42 for a
    // normal `float`. Such numbers are read as 0.
    for (const bool swap : {false, true}) {
        OneRecord record(
            [](Records& r) {
                r.Value('I', -1).Value('I', 2).Value('L', int64_t(3)).Value('I', 4).Value('D', 0.5);
                r.Value('D', 1e-310).Value('D', 1e-42).Value('F', 2.5f).Value('D', -3.5).Value('D', 4.5);
                r.Bytes("D" + r.Number(5.5).substr(0, 4));  // Truncated.
            },
            swap);
        constexpr int kCount = 13;  // Two more than the record has.
        for (int first = 0; first < kCount; ++first) {
            SCOPED_TRACE(first);
            int ints[kCount];
            float floats[kCount];
            double doubles[kCount];
            const auto count = uint32_t(kCount - first);
            record->GetValues(first, swap, ints, count);
            record->GetValues(first, swap, floats, count);
            record->GetValues(first, swap, doubles, count);
            for (int i = 0; i < kCount - first; ++i) {
                EXPECT_EQ(ints[i], record->GetValueI(first + i, swap)) << i;
                EXPECT_EQ(floats[i], record->GetValueF(first + i, swap)) << i;
                EXPECT_EQ(doubles[i], record->GetValueD(first + i, swap)) << i;
            }
        }
    }
}

TEST(FieldValue, ConvertsStoredIntegersToRequestedType)
{
    // The letters are type codes: `Z`, `Y`, `I` and `L` are integers with 1, 2, 4 and 8 bytes, and `C` is a
    // character.
    for (const bool swap : {false, true}) {
        OneRecord record(
            [](Records& r) {
                r.Value<int8_t>('Z', -5).Value<int16_t>('Y', -300).Value<int32_t>('I', -70000);
                r.Value<int64_t>('L', 0x1122334455667788).Value<char>('C', 'x');
            },
            swap);
        // There are no values with the indices 5 and -1.
        const struct {
            int index;
            int64_t value;
        } cases[] = {{0, -5}, {1, -300}, {2, -70000}, {3, 0x1122334455667788}, {4, 'x'}, {5, 0}, {-1, 0}};
        for (const auto& c : cases) {
            SCOPED_TRACE(c.index);
            EXPECT_EQ(record->GetValueByte(c.index, swap), static_cast<signed char>(c.value));
            EXPECT_EQ(record->GetValueUByte(c.index, swap), static_cast<unsigned char>(c.value));
            EXPECT_EQ(record->GetValueShort(c.index, swap), short(c.value));
            EXPECT_EQ(record->GetValueUShort(c.index, swap), static_cast<unsigned short>(c.value));
            EXPECT_EQ(record->GetValueI(c.index, swap), int(c.value));
            EXPECT_EQ(record->GetValueUI(c.index, swap), unsigned(c.value));
            EXPECT_EQ(record->GetValueLL(c.index, swap), c.value);
            EXPECT_EQ(record->GetValueULL(c.index, swap), uint64_t(c.value));
        }
        // `GetValueCH` doesn't convert integers to characters.
        EXPECT_EQ(record->GetValueCH(4, swap), 'x');
        EXPECT_EQ(record->GetValueCH(0, swap), 0);
    }
}

TEST(FieldValue, FloatingPointValueReadAsIntegerReturnsItsBytes)
{
    OneRecord record([](Records& r) { r.Value('D', 1.0).Value('F', 0.5f); });
    EXPECT_EQ(record->GetValueLL(0, false), 0x3FF0000000000000);
    EXPECT_EQ(record->GetValueI(1, false), 0x3F000000);
    // A `float` has only four bytes, so the others are 0.
    EXPECT_EQ(record->GetValueLL(1, false), 0x3F000000);
}

TEST(FieldValue, ConvertsBetweenFloatAndDouble)
{
    const double tiny = std::numeric_limits<double>::min();
    const double infinite = std::numeric_limits<double>::infinity();
    const struct {
        std::function<void(Records&)> value;  // `F` is a `float`, `D` a `double`, and `I` an `int`.
        double asDouble;
        float asFloat;
    } cases[] = {
        {[](Records& r) { r.Value('F', 0.5f); }, 0.5, 0.5f},
        {[](Records& r) { r.Value('D', 0.1); }, 0.1, 0.1f},
        {[](Records& r) { r.Value('I', 5); }, 0, 0},  // Integers aren't converted.
        {[&](Records& r) { r.Value('D', -infinite); }, -infinite, -HUGE_VALF},
        // Numbers closer to 0 than twice the smallest normal number become 0.
        {[&](Records& r) { r.Value('D', tiny); }, 0, 0},
        {[&](Records& r) { r.Value('D', 2 * tiny); }, 2 * tiny, 0},
        {[](Records& r) { r.Value('F', std::numeric_limits<float>::min()); },
         double(std::numeric_limits<float>::min()), 0},
    };
    for (const bool swap : {false, true}) {
        for (const auto& c : cases) {
            OneRecord record(c.value, swap);
            EXPECT_EQ(record->GetValueD(0, swap), c.asDouble);
            EXPECT_EQ(record->GetValueF(0, swap), c.asFloat);
        }
    }
    // -0 keeps its sign, and NaN is still NaN.
    OneRecord record([](Records& r) { r.Value('D', -0.0).Value('D', std::nan("")); });
    EXPECT_TRUE(std::signbit(record->GetValueD(0, false)));
    EXPECT_TRUE(std::isnan(record->GetValueD(1, false)));
}

TEST(FieldValue, GetValueCJoinsClassAndNameOfObject)
{
    // Binary files contain the name of an object, the bytes 0 and 1, and then its class. Any other zero byte
    // ends the string.
    const struct {
        std::string stored;
        const char* text;
    } cases[] = {
        {"plain", "plain"},
        {"", ""},
        {{"Cube\0\1Model", 11}, "Model::Cube"},
        {{"B::C\0\1A", 7}, "A::B::C"},
        {{"\0\1A", 3}, "A::"},
        {{"A\0\1", 3}, "::A"},
        {{"A\0\1B\0C", 6}, "B::A"},
        {{"A\0B", 3}, "A"},
        {{"A\0", 2}, "A"},
    };
    for (const auto& c : cases) {
        OneRecord record([&](Records& r) { r.Text(c.stored).Raw(c.stored); });
        EXPECT_STREQ(record->GetValueC(0, false), c.text);
        EXPECT_STREQ(record->GetValueC(1, false), "");  // A raw value isn't a string.
    }
}

TEST(FieldValue, RawValueIsEmptyIfItsLengthExceedsTheRecord)
{
    // The record contains this length, followed by only three bytes.
    for (const uint32_t length : {0u, 3u, 4u, 0xFFFFFFFFu}) {
        OneRecord record([&](Records& r) { r.Bytes("R" + r.Number(length) + "abc"); });
        int size = -1;
        const auto* data = static_cast<const char*>(record->GetValueR(0, false, &size));
        EXPECT_EQ(size, length == 3 ? 3 : 0);
        EXPECT_EQ(data ? std::string(data, size_t(size)) : "", length == 3 ? "abc" : "");
    }
    // A string can be read as a raw value, but a number can't.
    OneRecord record([](Records& r) { r.Text("text").Value('I', 1); });
    int size = 0;
    EXPECT_TRUE(record->GetValueR(0, false, &size));
    EXPECT_EQ(size, 4);
    EXPECT_FALSE(record->GetValueR(1, false, &size));
    EXPECT_EQ(size, 0);
}

TEST(FieldValue, StringsOfSeveralRecordsAreValidAtTheSameTime)
{
    // A string is valid until another string, raw value or array of the same record is read. Reading other
    // records doesn't change it.
    Records records;
    const std::string large(100'000, 'x');
    for (int i = 0; i < 3; ++i) {
        records.Record("A", [&] { records.Text("text" + std::to_string(i)).Text(large + char('0' + i)); });
    }
    TextFile file(records.Null().mBytes);
    KZemFieldList list(file, 0, file.Size(), true, false);
    ASSERT_TRUE(list.Parse());
    for (const int value : {0, 1, 0}) {
        // Get the strings of all records before comparing the first one.
        std::vector<const char*> texts;
        for (int i = 0; i < 3; ++i) {
            texts.push_back(list.GetField(0)->GetInstance(i)->GetValueC(value, false));
        }
        for (int i = 0; i < 3; ++i) EXPECT_EQ(texts[size_t(i)], (value ? large : "text") + char('0' + i));
    }
}

template <typename T>
class ArrayValue : public testing::Test {
};

template <typename T, char CODE>
struct Array {
    using Type = T;
    static constexpr char kCode = CODE;
};
using ArrayTypes =
    testing::Types<Array<signed char, 'c'>, Array<unsigned char, 'c'>, Array<short, 'h'>,
                   Array<unsigned short, 'h'>, Array<int, 'i'>, Array<unsigned int, 'i'>, Array<float, 'f'>,
                   Array<double, 'd'>, Array<int64_t, 'l'>, Array<uint64_t, 'l'>>;
TYPED_TEST_SUITE(ArrayValue, ArrayTypes);

TYPED_TEST(ArrayValue, ReadsCompressedUnalignedAndByteSwappedArrays)
{
    // The test runs for each type of number. `TypeParam` contains the type and its code in files.
    using T = typename TypeParam::Type;
    std::vector<T> numbers(1000);
    std::iota(numbers.begin(), numbers.end(), T(1));
    for (const bool swap : {false, true}) {
        for (const bool compressed : {false, true}) {
            // The string before the array shifts the numbers, so they are often unaligned.
            for (size_t shift = 1; shift <= 8; ++shift) {
                OneRecord record(
                    [&](Records& r) {
                        r.Text(std::string(shift, ' ')).Array(TypeParam::kCode, numbers, compressed);
                    },
                    swap);
                bool damaged = true;
                EXPECT_EQ(GetItems(record->GetValueArray<T>(1, swap, &damaged)), numbers);
                EXPECT_FALSE(damaged);
            }
        }
    }
}

TEST(ArrayValues, NonzeroBytesInBoolArrayBecomeOne)
{
    // Files can contain any bytes, but a C++ `bool` must be 0 or 1.
    for (const bool compressed : {false, true}) {
        const std::string stored("\0\1\7\xFF", 4);
        OneRecord record([&](Records& r) {
            r.Array('b', 4, compressed, compressed ? Records::Compress(stored) : stored);
        });
        const KZemFieldArray<bool> array = record->GetValueArray<bool>(0, false);
        ASSERT_EQ(array.mCount, 4);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(array.mData), 4), std::string("\0\1\1\1", 4));
    }
}

TEST(ArrayValues, GetValueArrayReportsDamagedArrays)
{
    // The arguments of `Array` are the type code, the number of elements, the encoding and the data. The
    // encoding is 0 for plain numbers, and 1 for a compressed stream.
    const std::string twoNumbers(8, '\1');
    const std::string stream = Records::Compress(twoNumbers);
    const std::string zeros = Records::Compress(std::string(10'000'000, '\0'));
    const struct {
        const char* what;
        std::function<void(Records&)> value;
        bool damaged;
    } cases[] = {
        // Empty arrays aren't damaged, nor are values that aren't arrays of 32-bit integers.
        {"empty array", [](Records& r) { r.Array('i', 0, 0, ""); }, false},
        {"array of another type", [&](Records& r) { r.Array('d', 1, 0, twoNumbers); }, false},
        {"single number", [](Records& r) { r.Value('I', 1); }, false},
        {"no value", [](Records&) {}, false},
        // Damaged arrays.
        {"too few bytes", [&](Records& r) { r.Array('i', 3, 0, twoNumbers); }, true},
        {"too many bytes", [&](Records& r) { r.Array('i', 1, 0, twoNumbers); }, true},
        {"unknown encoding", [&](Records& r) { r.Array('i', 2, 2, twoNumbers); }, true},
        {"numbers instead of a stream", [&](Records& r) { r.Array('i', 2, 1, twoNumbers); }, true},
        {"empty stream", [](Records& r) { r.Array('i', 2, 1, ""); }, true},
        {"stream with too few numbers", [&](Records& r) { r.Array('i', 3, 1, stream); }, true},
        {"stream with too many numbers", [&](Records& r) { r.Array('i', 1, 1, stream); }, true},
        {"another byte after the stream", [&](Records& r) { r.Array('i', 2, 1, stream + "x"); }, true},
        {"truncated stream", [&](Records& r) { r.Array('i', 2, 1, stream.substr(0, stream.size() - 1)); },
         true},
        {"more than the stream can contain", [&](Records& r) { r.Array('i', 1u << 30, 1, stream); }, true},
        {"more than the maximum", [&](Records& r) { r.Array('i', (1u << 30) + 2, 0, twoNumbers); }, true},
        {"record ends inside the header of the array", [](Records& r) { r.Bytes("i\2"); }, true},
        {"record ends inside the numbers",
         [&](Records& r) {
             r.Array('i', 2, 0, twoNumbers);
             r.mBytes.resize(r.mBytes.size() - 1);
         },
         true},
    };
    for (const auto& c : cases) {
        OneRecord record(c.value);
        bool damaged = !c.damaged;
        EXPECT_THAT(GetItems(record->GetValueArray<int>(0, false, &damaged)), testing::IsEmpty()) << c.what;
        EXPECT_EQ(damaged, c.damaged) << c.what;
    }
    // A valid array with nearly the highest compression ratio that is possible.
    OneRecord record([&](Records& r) { r.Array('i', 2'500'000, 1, zeros); });
    EXPECT_EQ(record->GetValueArray<int>(0, false).mCount, 2'500'000);
}

TEST(FieldValue, TotalSizeOfDecompressedArraysIsLimited)
{
    // Otherwise, a small file could fill the memory.
    constexpr int kClaim = 64 << 20;
    const std::string few = Records::Compress(std::string(100, '\0'));
    // The first array claims to have 64 MB. Its data are invalid, so nothing is really decompressed, but its
    // size counts each time. The limit is about 1 GB.
    OneRecord record([&](Records& r) {
        r.Array('c', kClaim, 1, std::string(kClaim / 1000, 'x')).Array('c', 100, 1, few);
    });
    const auto countFew = [&] { return record->GetValueArray<unsigned char>(1, false).mCount; };
    for (int i = 0; i < 10; ++i) record->GetValueArray<unsigned char>(0, false);
    EXPECT_EQ(countFew(), 100);
    // The total now exceeds the limit, so even the small second array can't be read.
    for (int i = 0; i < 10; ++i) record->GetValueArray<unsigned char>(0, false);
    EXPECT_EQ(countFew(), 0);
}
