/*
 * Measures how much longer it takes to write many small records through the file writer than to
 * write the finished bytes in a single call. The first file is written outside the measurement and
 * supplies these bytes. Both sides then overwrite the same temporary file in turn.
 */
#include "benchmarks/compare.h"
#include "zemfilesdk/fileio/engine_p.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kRecords = 5'000'000;

/// Blocks of a hundred records with a number each.
void WriteRecords(const char* name)
{
    KZem file;
    // Sets up the writer through its private state: the file has to be open before the head is
    // written and the window attached.
    KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
    state.ProjectReset();
    state.mFile->Open(name, "w+b");
    state.mFile->Write("head", 4);
    state.mBinary = true;
    state.mWindow.Attach(state.mFile);
    // The block's own record and its 99 numbers make 100, hence the step.
    for (int i = 0; i < kRecords; i += 100) {
        file.FieldWriteBegin("Block");
        file.FieldWriteBlockBegin();
        for (int j = 1; j < 100; ++j) file.FieldWriteI("Number", j);
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
    }
    state.BinaryWriteBlockEnd();
    state.CloseFile();
}

void RecordsToTheirBytes(benchmark::State& state)
{
    const std::string name = platform::MakeTemporaryFile("", "zembench");
    WriteRecords(name.c_str());
    std::string bytes;
    platform::ReadFile(name, bytes);
    const auto writeBytes = [&] {
        KFile file;
        file.Open(name.c_str(), "wb");
        file.Write(bytes.data(), bytes.size());
        file.Close();
    };
    Compare(
        state, [&] { WriteRecords(name.c_str()); }, writeBytes);
    // Counts the file once per iteration, though both sides write it.
    state.SetBytesProcessed(state.iterations() * int64_t(bytes.size()));
    platform::DeleteFile(name);
}
BENCHMARK(RecordsToTheirBytes)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
