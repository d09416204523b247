#include "zemfilesdk/fileio/field_list.h"

#include "tests/fileio/record_text.h"
#include "tests/fileio/records.h"

using namespace zemsdk_vq_infra;

namespace {

/// Parses the records and returns them as text, followed by " damaged" if `Parse` fails.
std::string Parse(const Records& records, bool swap = false)
{
    TextFile file(records.mBytes);
    KZemFieldList list(file, 0, file.Size(), true, swap);
    const bool parsed = list.Parse();
    return ToText(list, swap) + (parsed ? "" : " damaged");
}

}  // namespace

TEST(FieldList, RecordsAreGroupedAndSortedByNameIgnoringCase)
{
    // The value of each record is larger than that of the previous one.
    Records records;
    for (const char* name : {"Version", "Model", "a", "model", "MODEL", "_"}) {
        records.Record(name, [&] { records.Value('I', int(records.mBytes.size())); });
    }
    records.Null();
    TextFile file(records.mBytes);
    KZemFieldList list(file, 0, file.Size(), true, false);
    ASSERT_TRUE(list.Parse());
    EXPECT_EQ(list.GetEndPosition(), file.Size());

    std::vector<std::string> names;
    for (int i = 0; i < list.GetFieldCount(); ++i) names.push_back(list.GetFieldName(i));
    EXPECT_THAT(names, testing::ElementsAre("_", "a", "Model", "Version"));

    int index = 0;
    KZemField* models = list.FindField("mODEL", &index);
    ASSERT_TRUE(models);
    EXPECT_EQ(index, 2);
    // The records with the same name keep their order.
    ASSERT_EQ(models->GetInstanceCount(), 3);
    EXPECT_LT(models->GetInstance(0)->GetValueI(0, false), models->GetInstance(1)->GetValueI(0, false));
    EXPECT_LT(models->GetInstance(1)->GetValueI(0, false), models->GetInstance(2)->GetValueI(0, false));

    EXPECT_FALSE(list.FindField("Models", &index));
    EXPECT_EQ(index, -1);
    // Invalid indices.
    for (const int outside : {-1, 4}) {
        EXPECT_FALSE(list.GetField(outside));
        EXPECT_STREQ(list.GetFieldName(outside), "");
        EXPECT_FALSE(models->GetInstance(outside));
    }
}

TEST(FieldList, FindFieldDistinguishesNamesWithSameStart)
{
    // Several names have the same first eight characters, which are compared before the others. The names are
    // in the order of the list, which doesn't depend on their order in the file.
    const std::vector<std::string> names = {"",          "Layer",        "LayerEl",        "LayerEle",
                                            "LayerEle_", "LayerEleA",    "layerEleMENTuv", "LayerElementUVs",
                                            "LayerElf",  "Lay\xC3\x89r", "\xC3\x89"};
    for (const bool isBackwards : {false, true}) {
        Records records;
        for (size_t i = 0; i < names.size(); ++i)
            records.Record(names[isBackwards ? names.size() - 1 - i : i]);
        TextFile file(records.Null().mBytes);
        KZemFieldList list(file, 0, file.Size(), true, false);
        ASSERT_TRUE(list.Parse());
        ASSERT_EQ(list.GetFieldCount(), int(names.size()));
        for (size_t i = 0; i < names.size(); ++i) {
            int index = -1;
            EXPECT_TRUE(list.FindField(KString(names[i].c_str()).Upper(), &index)) << names[i];
            EXPECT_EQ(index, int(i)) << names[i];
        }
        for (const char* missing : {"LayerElementU", "LayerElementUW", "LayerElement", "LayerE", "LayerElg"})
            EXPECT_FALSE(list.FindField(missing)) << missing;
    }
}

TEST(FieldList, ReadsNestedBlocksInBothByteOrders)
{
    // `Record` expects a name, a function that adds the values, and a function that adds the nested records.
    for (const bool bigEndian : {false, true}) {
        Records r(bigEndian);
        r.Record(
            "Object",
            [&] {
                r.Text("Cube").Array('i', std::vector<int>{1, 2}).Value('I', 7);
            },
            [&] {
                r.Record("Empty", {}, [] {});
                r.Record("Deep", {}, [&] { r.Record("Deeper", [&] { r.Value<short>('Y', -3); }); });
            });
        r.Record("After").Null();
        // The record "Object" has the values "Cube", an array with the type code "i", and 7. Its nested
        // records are in braces.
        EXPECT_EQ(Parse(r, bigEndian), "After Object:Cube,i,7{Deep{Deeper:-3} Empty{}}");
    }
}

TEST(FieldList, NullRecordAtEndIsOptionalInBlocksButNotInSections)
{
    // A null record consists of 13 zeros, and marks the end of the records in a block or a section.
    Records block;
    block.Record("A", {}, [&] { block.Record("B"); }).Null();
    // Remove the null record of the block, and update the end position of the record "A".
    block.mBytes.erase(block.mBytes.size() - 26, 13);
    block.Put(0, uint32_t(block.mBytes.size() - 13));
    EXPECT_EQ(Parse(block), "A{B}");

    // The block ends inside the header of its last record, "C". Each record has 14 bytes: a header of 13
    // bytes and its name.
    Records cut;
    cut.Record("A", {}, [&] { cut.Record("B").Record("C"); }).mBytes.resize(14 + 14 + 8);
    EXPECT_EQ(Parse(cut.Put(0, 14 + 14 + 8).Null()), "A{damaged}");

    // Without its null record, a section is damaged.
    Records section;
    section.Record("A");
    EXPECT_EQ(Parse(section), "A damaged");
    EXPECT_EQ(Parse(Records()), " damaged");
    EXPECT_EQ(Parse(Records().Null()), "");
}

TEST(FieldList, ParseKeepsRecordsBeforeDamagedRecord)
{
    // The record "B" starts at position 22, with the position of its end and the number of its values. The
    // values start at position 36, and have 23 bytes.
    const auto make = [](const std::function<void(Records&)>& damage) {
        Records records;
        records.Record("Good", [&] { records.Value('I', 1); });
        records.Record("B", [&] { records.Text("text").Value('I', 2).Value('D', 0.5); }).Null();
        damage(records);
        return Parse(records);
    };
    // Each case replaces the number at `position` with `value`.
    const struct {
        const char* what;
        size_t position;
        uint32_t value;
    } cases[] = {
        {"ends inside its header", 22, 30},
        {"ends before it starts", 22, 5},
        {"ends after the section", 22, 1000},
        {"ends far after the section", 22, 0xFFFFFFFF},
        {"too many values, because each needs at least two bytes", 26, 13},
        {"highest possible number of values", 26, 0xFFFFFFFF},
        {"one value more than the record contains", 26, 4},
        {"first value is a string that exceeds the record", 37, 0x7FFFFFFF},
        {"unknown type code", 45, 'X'},
    };
    EXPECT_EQ(make([](Records&) {}), "B:text,2,D Good:1");
    for (const auto& c : cases) {
        const std::string text = make([&](Records& records) { records.Put(c.position, c.value); });
        EXPECT_THAT(text, testing::EndsWith(" damaged")) << c.what;
        EXPECT_THAT(text, testing::HasSubstr("Good:1")) << c.what;
    }
}

TEST(FieldList, ValuesAreTruncatedAtEndOfRecord)
{
    Records records;
    records.Record("Text", [&] { records.Value('I', 1).Text("abcdef"); });
    records.Put(8, 1000);  // The stored size of the values, which now exceeds the record.
    records.Record("Next").Null();
    EXPECT_EQ(Parse(records), "Next Text:1,abcdef");

    // If the last value is truncated, a string becomes shorter, and a number becomes 0. These values are a
    // string with 3 of 10 characters, a number with 3 of 4 bytes, and a string with an incomplete length.
    const std::string whole = records.mBytes;
    const struct {
        std::string value;
        const char* text;
    } cases[] = {{"S" + records.Number(10) + "abc", "A:1,abc"}, {"I\1\2\3", "A:1,0"}, {"S\1", "A:1,"}};
    for (const auto& c : cases) {
        Records cut;
        cut.Record("A", [&] { cut.Value('Z', char(1)).Bytes(c.value); }).Null();
        EXPECT_EQ(Parse(cut), c.text);
    }
}

TEST(FieldList, RecordsCanBeNestedAtMost200LevelsDeep)
{
    // Returns the parsed records as text, with "{too deep}" for a block that can't be read.
    const auto nest = [](int levels) {
        Records records;
        std::function<void(int)> add = [&](int level) {
            records.Record("A", {}, level > 1 ? Records::Step([&, level] { add(level - 1); }) : nullptr);
        };
        add(levels);
        return Parse(records.Null());
    };
    EXPECT_THAT(nest(200), testing::Not(testing::HasSubstr("too deep")));
    EXPECT_THAT(nest(201), testing::HasSubstr("{too deep}"));
}

TEST(FieldList, SetPositionToFirstBlockRequiresExactNameOfFirstRecord)
{
    // The function enters the block of the first record. `Parse` then reads the records in this block.
    Records records;
    records.Record(
        "Header", [&] { records.Value('I', 1); }, [&] { records.Record("Version"); });
    const auto end = int64_t(records.mBytes.size());
    // Returns the names of the records in the block, or "none" if the function fails.
    const auto listRecords = [](const Records& records, const char* name, int64_t& next) -> std::string {
        TextFile file(records.mBytes);
        KZemFieldList list(file, 0, file.Size(), true, false);
        next = -1;
        if (!list.SetPositionToFirstBlock(name, next)) return "none";
        return list.Parse() ? ToText(list) : "damaged";
    };

    // `next` receives the position after the block.
    int64_t next = 0;
    Records more = records;
    more.Record("Header2").Null();
    EXPECT_EQ(listRecords(more, "Header", next), "Version");
    EXPECT_EQ(next, end);
    EXPECT_EQ(listRecords(more, "header", next), "none");
    EXPECT_EQ(listRecords(more, "Version", next), "none");

    // A null record after the block is skipped too.
    Records ended = records;
    EXPECT_EQ(listRecords(ended.Null(), "Header", next), "Version");
    EXPECT_EQ(next, end + 13);

    // The first record has no block, or doesn't exist.
    Records flat;
    EXPECT_EQ(listRecords(flat.Record("Header").Null(), "Header", next), "none");
    EXPECT_EQ(listRecords(Records().Null(), "", next), "none");
    EXPECT_EQ(next, -1);
}

TEST(FieldList, LargeSectionsAreReadLikeSmallSections)
{
    // Reads the same records twice: in a small section, and in a section that is too large to be kept in
    // memory. In the large section, long values are read from the file only when they are needed.
    for (const bool bigEndian : {false, true}) {
        Records r(bigEndian);
        const std::vector<double> numbers(5000, 0.1);
        const std::string text(40000, 't');
        r.Record("Values", [&] {
            r.Text(text)
                .Value('I', 5)
                .Array('d', numbers)
                .Array('d', numbers, true)
                .Raw(text)
                .Text({"x\0\1Y", 4});
            r.Array('i', std::vector<int>(5000, 3));
        });
        // A string that is shorter than its stored length.
        r.Record("Cut", [&] { r.Value('I', 1).Bytes("S" + r.Number(50000) + text); });
        for (int i = 0; i < 3000; ++i) {
            r.Record(
                "Object", [&] { r.Value('I', i); }, [&] { r.Record("Child", [&] { r.Value('I', -i); }); });
        }
        const size_t end = r.mBytes.size();
        const std::string small = Parse(Records(r).Null(), bigEndian);
        r.Record("Zero", {}, [&] { r.Record("Bytes", [&] { r.Raw(std::string(5'000'000, 'z')); }); });
        // The large record "Zero" is the only difference.
        EXPECT_EQ(Parse(Records(r).Null(), bigEndian), small + " Zero{Bytes:R}");
        ASSERT_GT(end, 100'000u);

        // The values of the large section can also be read one by one.
        TextFile file(Records(r).Null().mBytes);
        KZemFieldList list(file, 0, file.Size(), true, bigEndian);
        ASSERT_TRUE(list.Parse());
        KZemFieldInstance& values = *list.FindField("Values")->GetInstance(0);
        EXPECT_EQ(values.GetValueC(0, bigEndian), text);
        EXPECT_EQ(values.GetValueI(1, bigEndian), 5);
        for (const int array : {2, 3}) {
            const auto read = values.GetValueArray<double>(array, bigEndian);
            EXPECT_EQ(std::vector<double>(read.mData, read.mData + read.mCount), numbers);
        }
        int size = 0;
        const void* raw = values.GetValueR(4, bigEndian, &size);
        EXPECT_EQ(std::string(static_cast<const char*>(raw), size_t(size)), text);
        EXPECT_STREQ(values.GetValueC(5, bigEndian), "Y::x");  // The object "x" of the class "Y".
        EXPECT_EQ(values.GetValueArray<int>(6, bigEndian).mData[4999], 3);
        EXPECT_EQ(list.FindField("Cut")->GetInstance(0)->GetValueC(1, bigEndian), text);
    }
}

TEST(FieldList, ReadsManyValuesFromStreamWithShortReads)
{
    constexpr int kCount = 500'000;
    Records r;
    r.Record("Points", [&] {
        r.Value('I', 5);
        for (int i = 0; i < kCount; ++i) r.Value('D', 0.5 * i);
        r.Raw(std::string(40000, 'r')).Value('L', int64_t(6));
    });
    CountingStream file(r.Null().mBytes, 1000);  // Returns at most 1000 bytes for each read.
    KZemFieldList list(file, 0, int64_t(r.mBytes.size()), true, false);
    ASSERT_TRUE(list.Parse());
    KZemFieldInstance& points = *list.GetField(0)->GetInstance(0);
    std::vector<double> values(kCount);
    points.GetValues(1, false, values.data(), kCount);
    for (int i = 0; i < kCount; ++i) ASSERT_EQ(values[size_t(i)], 0.5 * i);
    int size = 0;
    points.GetValueR(kCount + 1, false, &size);
    EXPECT_EQ(size, 40000);
    EXPECT_EQ(points.GetValueLL(kCount + 2, false), 6);

    // An unknown type code in the middle of the values. Before it, there are a header of 13 bytes, the name,
    // an `int` with 5 bytes, and many `double`s with 9 bytes each.
    std::string damaged = r.mBytes;
    damaged[13 + 6 + 5 + 9 * 400'000] = 'x';
    TextFile other(damaged);
    EXPECT_FALSE(KZemFieldList(other, 0, other.Size(), true, false).Parse());
}

TEST(FieldList, ParseFailsIfStreamCantBeRead)
{
    struct BrokenStream : CountingStream {
        using CountingStream::CountingStream;
        uint64_t Read(void*, uint64_t) override { return uint64_t(-1); }
    };
    for (const bool isBinary : {false, true}) {
        BrokenStream file(Records().Record("Points").Null().mBytes);
        KZemFieldList list(file, 0, INT64_MAX, isBinary, false);
        EXPECT_FALSE(list.Parse());
        EXPECT_EQ(list.GetFieldCount(), 0);
    }
}

TEST(FieldList, ListIsEmptyIfFileIsNotOpen)
{
    KChainedFile file;
    KZemFieldList list(&file, 0, 100, true, false);
    int64_t next = 5;
    EXPECT_FALSE(list.SetPositionToFirstBlock("A", next));
    EXPECT_TRUE(list.Parse());
    EXPECT_EQ(list.GetFieldCount(), 0);
    EXPECT_FALSE(list.GetCurrentField());
}

TEST(FieldList, ParsesManyDifferentNames)
{
    // Comparing each name with all others would take minutes.
    Records records;
    for (int i = 0; i < 300'000; ++i) records.Record("Name" + std::to_string(i));
    TextFile file(records.Null().mBytes);
    KZemFieldList list(file, 0, file.Size(), true, false);
    ASSERT_TRUE(list.Parse());
    EXPECT_EQ(list.GetFieldCount(), 300'000);
    EXPECT_TRUE(list.FindField("NAME299999"));
}

TEST(FieldList, ParsesManyNamesThatDifferOnlyInBrackets)
{
    // `[` and `{` differ in the same bit as `A` and `a`. If the hash ignored this bit in all characters, and
    // not only in letters, these names would have the same hash, and parsing would take hours.
    Records records;
    for (int i = 0; i < 1 << 20; ++i) {
        std::string name;
        for (int bit = 0; bit < 20; ++bit) name += i >> bit & 1 ? '[' : '{';
        records.Record(name);
    }
    TextFile file(records.Null().mBytes);
    KZemFieldList list(file, 0, file.Size(), true, false);
    ASSERT_TRUE(list.Parse());
    EXPECT_EQ(list.GetFieldCount(), 1 << 20);
}

TEST(FieldList, ReadsSectionsAndBlocksFromTheirStartPosition)
{
    // These overloads of the constructor and of `CreateChildFieldList` need only the position in the file
    // where a section or a block starts.
    Records r;
    for (const int number : {1, 2}) {
        r.Record("Mesh", {}, [&] { r.Record("Index", [&] { r.Array('i', std::vector<int>{number, -7}); }); });
    }
    const std::string text = "Mesh: {\nIndex: *2 {\na: 1,-7\n}\n}\nMesh: {\nIndex: *2 {\na: 2,-7\n}\n}\n";
    for (const bool binary : {true, false}) {
        TextFile file(binary ? r.Null().mBytes : text);
        KZemFieldList list(file, 0, binary, false, nullptr);
        ASSERT_TRUE(list.Parse());
        for (const int number : {2, 1}) {
            // `GetCurrent` returns the last record after parsing, and the first one after a reset.
            const int64_t start = list.FindField("Mesh")->GetCurrent()->GetExtensionPosition();
            EXPECT_FALSE(list.CreateChildFieldList(start + 1));
            KZemFieldList* block = list.CreateChildFieldList(start);
            ASSERT_TRUE(block && block->Parse());
            KZemFieldInstance& index = *block->FindField("Index")->GetCurrent();
            EXPECT_EQ(index.GetValueArrayI(0, false, *block).mData[0], number);
            EXPECT_EQ(index.GetValueArray(0, false, *block, static_cast<int*>(nullptr)).mData[1], -7);
            list.ResetPosition();
        }
    }
}
