/*
 * Supplies a round trip for tests: one function writes a fixed set of records to a `KZem`, and
 * another reads them back and checks every record it reads against the same constants. The two
 * functions share no state except the file, so names, values and nesting must be changed in both.
 * Array contents are computed by a common generator instead, so the reader can rebuild what the
 * writer stored from the count and element type alone. The writer has to finish first, and the
 * file must then be readable from its first record.
 */
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zemfilesdk/fileio/engine.h"

namespace zemsdk_vq_infra {

/// Returns multiples of 0.25 for floating-point types. For other types, most numbers use all bytes. The first
/// number is negative if the type is signed.
template <typename T>
std::vector<T> MakeNumbers(size_t count)
{
    std::vector<T> numbers(count);
    for (size_t i = 0; i < count; ++i) {
        if (std::is_floating_point_v<T>) {
            // Multiples of 0.25 this small are exact in `float` and `double`, so they can be
            // compared with `==`. The sequence is -0.25, 0, 0.25 and so on.
            numbers[i] = T((double(i) - 1) * 0.25);
        } else {
            // The calculation is unsigned, so `0 - 1` wraps around instead of overflowing, and the
            // cast keeps the low bytes. For `short`, the first three numbers are 0xF8F8
            // (negative), 0 and 0x0708.
            numbers[i] = T((uint64_t(i) - 1) * 0x0102030405060708u);
        }
    }
    return numbers;
}

/// Writes values and records of every kind. Most records are named after the function that writes their
/// values. Arrays require version 7.
inline void WriteEverything(KZem& file)
{
    // The comment contains a colon and an opening brace, which also occur in the syntax of ASCII
    // files. It must not be taken for the start of a record.
    file.WriteComments(" Everything: {");
    file.FieldWriteB("B", true);
    file.FieldWriteByte("Byte", -5);
    file.FieldWriteUByte("UByte", 250);
    file.FieldWriteShort("Short", -30000);
    file.FieldWriteUShort("UShort", 60000);
    file.FieldWriteI("I", -2000000000);
    file.FieldWriteUI("UI", 4000000000);
    // INT64_MIN has no positive counterpart in `int64_t`, so its digits can't be converted first
    // and negated afterwards.
    file.FieldWriteLL("LL", INT64_MIN);
    file.FieldWriteULL("ULL", INT64_MAX);
    file.FieldWriteF("F", -0.15625f);
    file.FieldWriteD("D", 1e-300);
    file.FieldWriteCH("CH", '"');
    file.FieldWriteC("C", "Model::Cube");
    // Quotes, braces, a colon, a comma, a line break and a two-byte UTF-8 character must all
    // survive as part of the value.
    file.FieldWriteS("S", "a \"{text}\": 1,\r\n@5; \xC3\xBC");
    // The size is passed separately because the data starts with a zero byte.
    file.FieldWriteR("R", "\0\1\xFF", 3);
    file.FieldWriteT("T", KTime(-46186158000));
    file.FieldWriteTS("TS", KTimeSpan(KTime(1), KTime(2)));
    const double doubles[] = {0.1, 0.2, 0.3, 0.4, 0.5};
    const float floats[] = {0.5f, 0.25f, 0.125f, 4, 5};
    file.FieldWrite3D("3D", doubles);
    file.FieldWrite4D("4D", doubles);
    file.FieldWriteDn("Dn", doubles, 5);
    file.FieldWrite3F("3F", floats);
    file.FieldWrite4F("4F", floats);
    file.FieldWriteFn("Fn", floats, 5);

    // A name with a colon and a space, followed by four values of different types. The empty
    // string counts as a value too.
    file.FieldWriteBegin("Mixed: values");
    file.FieldWriteI(5);
    file.FieldWriteC("text");
    file.FieldWriteC("");
    file.FieldWriteD(0.5);
    file.FieldWriteEnd();

    // This also opens the block of the object, so the records up to `FieldWriteObjectEnd` are
    // nested in it. The reader finds "Mesh" there as the record "Type".
    file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
    // Three records with the same name, each with a value and a nested block. The numbers `i` and
    // `i + 1` show whether they are read in order and whether each block belongs to its record.
    for (int i = 0; i < 3; ++i) {
        file.FieldWriteBegin("Point");
        file.FieldWriteI(i);
        file.FieldWriteBlockBegin();
        file.FieldWriteI("Next", i + 1);
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
    }
    // A block without records is still a block: the reader expects to enter it and find no fields.
    file.FieldWriteBegin("Empty");
    file.FieldWriteBlockBegin();
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    file.FieldWriteObjectEnd();

    // Arrays below and above the minimum size for compression.
    for (const size_t count : {0, 3, 1500}) {
        // `number` only selects the element type; its value is ignored. `writer` is the member
        // function that matches this type.
        const auto write = [&](const char* name, auto number, auto writer) {
            const auto numbers = MakeNumbers<decltype(number)>(count);
            file.FieldWriteBegin(name);
            (file.*writer)(int(count), numbers.data(), 1, 0);
            file.FieldWriteEnd();
        };
        write("ArraySBytes", static_cast<signed char>(0), &KZem::FieldWriteArraySBytes);
        write("ArrayBytes", static_cast<unsigned char>(0), &KZem::FieldWriteArrayBytes);
        write("ArrayShort", short(0), &KZem::FieldWriteArrayShort);
        write("ArrayUShort", static_cast<unsigned short>(0), &KZem::FieldWriteArrayUShort);
        write("ArrayI", 0, &KZem::FieldWriteArrayI);
        write("ArrayUI", 0u, &KZem::FieldWriteArrayUI);
        write("ArrayF", 0.0f, &KZem::FieldWriteArrayF);
        write("ArrayD", 0.0, &KZem::FieldWriteArrayD);
        write("ArrayLL", int64_t(0), &KZem::FieldWriteArrayLL);
        write("ArrayULL", uint64_t(0), &KZem::FieldWriteArrayULL);
        // `std::vector<bool>` packs its elements and has no `data()`, so a plain array of `bool`
        // is needed here.
        const auto flags = std::make_unique<bool[]>(count);
        for (size_t i = 0; i < count; ++i) flags[i] = i % 3 == 0;
        file.FieldWriteBegin("ArrayB");
        file.FieldWriteArrayB(int(count), flags.get());
        file.FieldWriteEnd();
    }
}

// Checks the records of `WriteEverything`. A failed `ASSERT` only leaves this function, or the
// lambda it is in, and the caller continues. The defaults passed to the read functions differ from
// the expected values, so a missing record can't pass unnoticed.
inline void ExpectEverything(KZem& file)
{
    EXPECT_EQ(file.FieldReadB("B", false), true);
    EXPECT_EQ(file.FieldReadByte("Byte", 0), -5);
    EXPECT_EQ(file.FieldReadUByte("UByte", 0), 250);
    EXPECT_EQ(file.FieldReadShort("Short", 0), -30000);
    EXPECT_EQ(file.FieldReadUShort("UShort", 0), 60000);
    EXPECT_EQ(file.FieldReadI("I", 0), -2000000000);
    EXPECT_EQ(file.FieldReadUI("UI", 0), 4000000000);
    EXPECT_EQ(file.FieldReadLL("LL", 0), INT64_MIN);
    EXPECT_EQ(file.FieldReadULL("ULL", 0), uint64_t(INT64_MAX));
    EXPECT_EQ(file.FieldReadF("F", 0), -0.15625f);
    EXPECT_EQ(file.FieldReadD("D", 0), 1e-300);
    EXPECT_EQ(file.FieldReadCH("CH", 0), '"');
    EXPECT_STREQ(file.FieldReadC("C", ""), "Model::Cube");
    EXPECT_STREQ(file.FieldReadS("S", ""), "a \"{text}\": 1,\r\n@5; \xC3\xBC");
    int size = 0;
    const auto* bytes = static_cast<const char*>(file.FieldReadR("R", &size));
    // Both strings are built with an explicit size. Otherwise they would end at the leading zero
    // byte and compare as empty.
    EXPECT_EQ(std::string(bytes, size_t(size)), std::string("\0\1\xFF", 3));
    EXPECT_EQ(file.FieldReadT("T"), KTime(-46186158000));
    EXPECT_EQ(file.FieldReadTS("TS").GetStart(), KTime(1));

    // 0.1 and most of the other values have no exact binary form, so equality requires that
    // reading restores exactly the same `double`.
    const double doubles[] = {0.1, 0.2, 0.3, 0.4, 0.5};
    const float floats[] = {0.5f, 0.25f, 0.125f, 4, 5};
    double readDoubles[5] = {};
    float readFloats[5] = {};
    file.FieldRead3D("3D", readDoubles);
    EXPECT_TRUE(std::equal(doubles, doubles + 3, readDoubles));
    file.FieldRead4D("4D", readDoubles);
    EXPECT_TRUE(std::equal(doubles, doubles + 4, readDoubles));
    file.FieldReadDn("Dn", readDoubles, nullptr, 5);
    EXPECT_TRUE(std::equal(doubles, doubles + 5, readDoubles));
    file.FieldRead3F("3F", readFloats);
    EXPECT_TRUE(std::equal(floats, floats + 3, readFloats));
    file.FieldRead4F("4F", readFloats);
    EXPECT_TRUE(std::equal(floats, floats + 4, readFloats));
    file.FieldReadFn("Fn", readFloats, nullptr, 5);
    EXPECT_TRUE(std::equal(floats, floats + 5, readFloats));

    ASSERT_TRUE(file.FieldReadBegin("Mixed: values"));
    EXPECT_EQ(file.FieldReadGetCount(), 4);
    EXPECT_EQ(file.FieldReadI(), 5);
    EXPECT_STREQ(file.FieldReadC(), "text");
    EXPECT_STREQ(file.FieldReadC(), "");
    EXPECT_EQ(file.FieldReadD(), 0.5);
    file.FieldReadEnd();

    ASSERT_TRUE(file.FieldReadBegin("Model"));
    EXPECT_STREQ(file.FieldReadC(), "Model::Cube");
    // Unlike the writer, the reader has to enter the block of the object explicitly, and leave it
    // before it ends the record.
    ASSERT_TRUE(file.FieldReadBlockBegin());
    EXPECT_STREQ(file.FieldReadC("Type", ""), "Mesh");
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(file.FieldReadBegin("Point"));
        EXPECT_EQ(file.FieldReadI(), i);
        ASSERT_TRUE(file.FieldReadBlockBegin());
        EXPECT_EQ(file.FieldReadI("Next", 0), i + 1);
        file.FieldReadBlockEnd();
        file.FieldReadEnd();
    }
    // Each `FieldReadBegin` moved on to the next "Point", so none is left after three. As it
    // fails, there is no matching `FieldReadEnd`.
    EXPECT_FALSE(file.FieldReadBegin("Point"));
    ASSERT_TRUE(file.FieldReadBegin("Empty"));
    ASSERT_TRUE(file.FieldReadBlockBegin());
    EXPECT_EQ(file.FieldGetCount(), 0);
    file.FieldReadBlockEnd();
    file.FieldReadEnd();
    file.FieldReadBlockEnd();
    file.FieldReadEnd();

    // The array names repeat for each count, so the counts must be in the same order as in
    // `WriteEverything`.
    for (const size_t count : {0, 3, 1500}) {
        const auto read = [&](const char* name, auto number) {
            using Number = decltype(number);
            ASSERT_TRUE(file.FieldReadBegin(name));
            int found = -1;
            // The null pointer carries no data; its type selects the overload of `FieldReadArray`.
            const Number* numbers = file.FieldReadArray(found, static_cast<const Number*>(nullptr));
            EXPECT_EQ(std::vector<Number>(numbers, numbers + found), MakeNumbers<Number>(count)) << name;
            file.FieldReadEnd();
        };
        read("ArraySBytes", static_cast<signed char>(0));
        read("ArrayBytes", static_cast<unsigned char>(0));
        read("ArrayShort", short(0));
        read("ArrayUShort", static_cast<unsigned short>(0));
        read("ArrayI", 0);
        read("ArrayUI", 0u);
        read("ArrayF", 0.0f);
        read("ArrayD", 0.0);
        read("ArrayLL", int64_t(0));
        read("ArrayULL", uint64_t(0));
        ASSERT_TRUE(file.FieldReadBegin("ArrayB"));
        int found = -1;
        const bool* flags = file.FieldReadArrayB(found);
        // This stops before the loop if the count is wrong, so that the loop only visits flags
        // that were written.
        ASSERT_EQ(found, int(count));
        for (int i = 0; i < found; ++i) EXPECT_EQ(flags[i], i % 3 == 0);
        file.FieldReadEnd();
    }
    // The unsuccessful search for a fourth "Point" and the empty arrays must not leave an error
    // behind either.
    EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError) << file.GetLastErrorString();
}

}  // namespace zemsdk_vq_infra
