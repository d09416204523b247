/*
 * Measures how much longer it takes to parse a file of records than to do the least work for the
 * same data. A `Sample` fills a temporary file once, before the measurement, and then either
 * parses it and hands the field list to a callback, or just reads its bytes. Flat records, nested
 * records and a stored array are compared with reading the bytes, and a compressed array with
 * zlib's `uncompress` on data in memory. Failed reads and parses abort, so that they can't pass as
 * fast ones.
 */
#include <zlib.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "benchmarks/compare.h"
#include "tests/fileio/records.h"
#include "zemfilesdk/fileio/field_list.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kRecords = 5'000'000;
// As doubles, these take 80 MB before compression.
constexpr int kNumbers = 10'000'000;

/// A file of records, removed at the end.
class Sample {
public:
    // `fill` is called once, here, so it may refer to local variables of the caller.
    explicit Sample(const std::function<void(Records&)>& fill)
        : mName(platform::MakeTemporaryFile("", "zembench"))
    {
        Records records;
        fill(records);
        records.Null();
        // Taken after `Null()`, so that the size covers the whole file, as both `ReadBytes` and
        // `Parse` need it.
        mSize = records.mBytes.size();
        platform::ReplaceFile(mName, records.mBytes);
    }
    ~Sample() { platform::DeleteFile(mName); }
    // A copy would delete the same file in its destructor, while the other object may still need
    // it.
    Sample(const Sample&) = delete;
    Sample& operator=(const Sample&) = delete;

    /// Into memory of its own, as whoever keeps them does.
    void ReadBytes() const
    {
        // `new char[]` leaves the memory uninitialized, whereas a vector would spend time on
        // filling it with zeros.
        const std::unique_ptr<char[]> bytes(new char[mSize]);
        FILE* stream = std::fopen(mName.c_str(), "rb");
        if (std::fread(bytes.get(), 1, mSize, stream) != mSize) std::abort();
        std::fclose(stream);
    }

    // The list reads from a local file object, so `use` must not keep the list or its fields
    // beyond the call. The time of `use` counts as parsing time.
    void Parse(const std::function<void(KZemFieldList&)>& use) const
    {
        KChainedFile file;
        file.Open(mName.c_str(), "rb");
        KZemFieldList list(&file, 0, int64_t(mSize), true, false);
        if (!list.Parse()) std::abort();
        use(list);
    }

private:
    std::string mName;
    size_t mSize = 0;
};

void FillSmallRecords(Records& records, int count)
{
    for (int i = 0; i < count; ++i) {
        records.Record("Connect", [&] { records.Text("OO").Value<int64_t>('L', i).Value<int64_t>('L', i); });
    }
}

void FlatRecordsToBytes(benchmark::State& state)
{
    // The callback is empty, so no value is requested from the records.
    const Sample sample([](Records& records) { FillSmallRecords(records, kRecords); });
    Compare(
        state, [&] { sample.Parse([](KZemFieldList&) {}); }, [&] { sample.ReadBytes(); });
}

/// Objects with ten records in each block; every block is entered, and every value read.
void NestedRecordsToBytes(benchmark::State& state)
{
    const Sample sample([](Records& records) {
        // A model and its ten records make 11, so 454,545 models give 4,999,995 records, about as
        // many as in the flat file.
        for (int i = 0; i < kRecords / 11; ++i) {
            records.Record(
                "Model", [&] { records.Value<int64_t>('L', i); }, [&] { FillSmallRecords(records, 10); });
        }
    });
    const auto readAll = [](KZemFieldList& list) {
        // Records of the same name are instances of one field, so field 0 holds all the models,
        // and in each block all the "Connect" records.
        KZemField& models = *list.GetField(0);
        for (int i = 0; i < models.GetInstanceCount(); ++i) {
            KZemFieldList* block = list.CreateChildFieldList(*models.GetInstance(i));
            // The list of a block has to be parsed before its fields are requested.
            if (!block->Parse()) std::abort();
            KZemField& records = *block->GetField(0);
            for (int j = 0; j < records.GetInstanceCount(); ++j) {
                KZemFieldInstance* record = records.GetInstance(j);
                benchmark::DoNotOptimize(record->GetValueC(0, false));
                benchmark::DoNotOptimize(record->GetValueLL(1, false) + record->GetValueLL(2, false));
            }
        }
    };
    Compare(
        state, [&] { sample.Parse(readAll); }, [&] { sample.ReadBytes(); });
}

std::vector<double> MakeNumbers()
{
    std::vector<double> numbers(kNumbers);
    // `i / 100000` is an integer division: 123,456 gives 456 * 0.25 + 1 = 115. The values repeat
    // every 1000 numbers within each 100,000, so they compress well.
    for (int i = 0; i < kNumbers; ++i) numbers[size_t(i)] = i % 1000 * 0.25 + i / 100000;
    return numbers;
}

void ReadArray(KZemFieldList& list)
{
    const KZemFieldArray<double> array = list.GetField(0)->GetInstance(0)->GetValueArray<double>(0, false);
    // Also makes sure that the array was really read in full.
    if (array.mCount != kNumbers) std::abort();
}

void CompressedArrayToUncompress(benchmark::State& state)
{
    const std::vector<double> numbers = MakeNumbers();
    const std::string bytes(reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(double));
    const std::string stream = Records::Compress(bytes);
    const Sample sample([&](Records& records) {
        records.Record("Vertices", [&] { records.Array('d', kNumbers, 1, stream); });
    });
    Compare(
        state, [&] { sample.Parse(ReadArray); },
        [&] {
            std::vector<char> numbers(bytes.size());
            // `uncompress` takes the capacity from `size` and overwrites it with the actual size,
            // so each run sets it anew.
            uLongf size = numbers.size();
            uncompress(reinterpret_cast<Bytef*>(numbers.data()), &size,
                       reinterpret_cast<const Bytef*>(stream.data()), stream.size());
            benchmark::DoNotOptimize(numbers.data());
        });
}

void StoredArrayToFread(benchmark::State& state)
{
    const Sample sample(
        [](Records& records) { records.Record("Vertices", [&] { records.Array('d', MakeNumbers()); }); });
    Compare(
        state, [&] { sample.Parse(ReadArray); }, [&] { sample.ReadBytes(); });
}

BENCHMARK(FlatRecordsToBytes)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(NestedRecordsToBytes)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(CompressedArrayToUncompress)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(StoredArrayToFread)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
