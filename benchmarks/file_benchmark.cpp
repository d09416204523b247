/*
 * Compares the library's file classes with simpler ways to do the same work, each through
 * `Compare`. Lines of a temporary text file are read by `KFile` and `KTextFile` against getline, a
 * checksum is computed against zlib, and a cipher handles one long transfer against many short
 * ones. The last two work on buffers in memory, whose file object both sides share, so a pass has
 * to set the position back before it reads or writes.
 */
#include <zlib.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "benchmarks/compare.h"
#include "zemfilesdk/base/crc_file.h"
#include "zemfilesdk/base/encrypted_file.h"
#include "zemfilesdk/base/text_file.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;

namespace {

/// A text of 20 MB with lines of half to one and a half times the length given, removed at the end.
class TextSample {
public:
    explicit TextSample(size_t lineLength) : mName(platform::MakeTemporaryFile("", "zembench"))
    {
        std::string content;
        for (size_t i = 0; content.size() < 20'000'000; ++i) {
            content.append(lineLength / 2 + i * 7919 % lineLength, 'x');
            content += '\n';
        }
        platform::ReplaceFile(mName, content);
    }
    ~TextSample() { platform::DeleteFile(mName); }
    // A copy would delete the same file a second time, or while the other still needs it.
    TextSample(const TextSample&) = delete;
    TextSample& operator=(const TextSample&) = delete;

    const char* Name() const { return mName.c_str(); }

    void ReadWithGetline() const
    {
        FILE* stream = std::fopen(Name(), "r");
        // getline allocates the buffer and enlarges it as needed, so one buffer serves all lines
        // and is freed once at the end.
        char* line = nullptr;
        size_t size = 0;
        while (getline(&line, &size, stream) > 0) benchmark::DoNotOptimize(*line);
        std::free(line);
        std::fclose(stream);
    }

private:
    std::string mName;
};

void LinesOfFileToGetline(benchmark::State& state)
{
    const TextSample sample(state.range(0));
    const auto read = [&] {
        KFile file;
        file.Open(sample.Name(), kFileRead, true);
        // The longest line, 299 characters for the argument 200, fits with its end.
        char line[4096];
        while (file.ReadString(line, sizeof(line))) benchmark::DoNotOptimize(*line);
    };
    Compare(state, read, [&] { sample.ReadWithGetline(); });
}
BENCHMARK(LinesOfFileToGetline)->Arg(10)->Arg(40)->Arg(200)->UseManualTime()->Unit(benchmark::kMillisecond);

void LinesOfTextFileToGetline(benchmark::State& state)
{
    const TextSample sample(state.range(0));
    const auto read = [&] {
        KTextFile file("", " \t\n", "#", true, false);
        // `Open` already supplies the first line, so the body runs before the first `NextLine`.
        for (bool more = file.Open(sample.Name(), "r"); more; more = file.NextLine()) {
            benchmark::DoNotOptimize(*static_cast<char*>(file));
        }
    };
    Compare(state, read, [&] { sample.ReadWithGetline(); });
}
BENCHMARK(LinesOfTextFileToGetline)
    ->Arg(10)
    ->Arg(40)
    ->Arg(200)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// Both read the same stream.
void ChecksumToZlib(benchmark::State& state)
{
    std::vector<unsigned char> data(32 << 20, 'x');
    KCrcFile file;
    file.Open(data.data(), data.size(), false);
    const auto withZlib = [&] {
        std::vector<unsigned char> run(64 * 1024);
        uLong crc = 0;
        // The previous pass has left the position elsewhere, and reading from there would miss
        // data.
        file.SetPosition(0);
        while (const uint64_t count = file.Read(run.data(), run.size())) crc = crc32(crc, run.data(), count);
        benchmark::DoNotOptimize(crc);
    };
    Compare(
        state, [&] { benchmark::DoNotOptimize(file.CheckCrc()); }, withZlib);
    // Counts one pass for each iteration, as the manual time covers only the first of the two
    // ways.
    state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK(ChecksumToZlib)->UseManualTime()->Unit(benchmark::kMillisecond);

/// One long transfer through the cipher against the same bytes in small ones, as records are read and
/// written.
template <typename Transfer>
void CompareLongToShort(benchmark::State& state, Transfer transfer)
{
    std::vector<char> stored(8 << 20, 'x');
    std::vector<char> plain(stored.size());
    KEncryptedFile file("0123456789abcdef", 0, nullptr, KChainedFile::eClosed, true);
    file.Open(stored.data(), stored.size(), false);
    // The size must divide the 8 MiB of the buffer, as the last piece isn't shortened. The whole
    // buffer and 8 bytes both do.
    const auto inPiecesOf = [&](size_t size) {
        file.SetPosition(0);
        for (size_t done = 0; done < plain.size(); done += size) transfer(file, plain.data() + done, size);
        // Makes the compiler assume that the memory is read, so it can't drop the transfers.
        benchmark::ClobberMemory();
    };
    Compare(
        state, [&] { inPiecesOf(plain.size()); }, [&] { inPiecesOf(8); });
    state.SetBytesProcessed(state.iterations() * plain.size());
}

void DecipherLongToShort(benchmark::State& state)
{
    CompareLongToShort(state, [](KEncryptedFile& file, char* data, size_t size) { file.Read(data, size); });
}
BENCHMARK(DecipherLongToShort)->UseManualTime()->Unit(benchmark::kMillisecond);

void EncipherLongToShort(benchmark::State& state)
{
    // Writes go over the stored bytes in place, so every pass covers the same 8 MiB.
    CompareLongToShort(state, [](KEncryptedFile& file, char* data, size_t size) { file.Write(data, size); });
}
BENCHMARK(EncipherLongToShort)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
