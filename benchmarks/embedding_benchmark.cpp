// A file of 200 MB into a scene file and out again: "ratio" is that to copying it, "MB" what the process's
// peak of memory has gained.

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include <sys/resource.h>
#include <unistd.h>

#include "benchmarks/compare.h"
#include "benchmarks/scene_io.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;
namespace fs = std::filesystem;

namespace {

constexpr size_t kChunkSize = 512 * 1024;
// 400 chunks of 512 KiB make the 200 MiB of the film.
constexpr int kChunkCount = 400;

// Linux gives `ru_maxrss` in kilobytes. It is a peak that never falls, so only the difference
// between two calls tells what the work between them needed.
double GetPeakMegabytes()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

class Film {
public:
    explicit Film(benchmark::State& state) : mState(state)
    {
        KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", true);
        fs::create_directory(mFolder);
        std::ofstream film(mFolder / "film");
        for (int i = 0; i < kChunkCount; ++i) film.write(mChunk.data(), kChunkSize);
        // The scene knows the film only by the path in this property; the option set above asks
        // the export to embed it.
        KZemTypedProperty<zemURI>(
            KZemProperty::Create(KZemNode::Create(mScene, "screen")->GetRootProperty(), "Film", DTXRefUri))
            .Set(zemURI((mFolder / "film").c_str()));
    }
    ~Film()
    {
        mManager->Destroy();
        fs::remove_all(mFolder);
    }

    void Embed()
    {
        fs::remove(mFolder / "scene.zem");
        WriteScene(mState, mScene, mFolder / "scene.zem");
    }
    // Needs the scene file that `Embed` writes. The folder of the previous run goes first, so that
    // the film found afterwards is from this run.
    void Extract()
    {
        fs::remove_all(mFolder / "scene.zmf");
        ReadScene(mState, mManager, mFolder / "scene.zem");
        std::error_code error;
        // With an error code, `file_size` doesn't throw for a missing file but returns the largest
        // value, which differs from the expected size too.
        if (fs::file_size(mFolder / "scene.zmf/film", error) != kChunkCount * kChunkSize)
            mState.SkipWithError("The film isn't whole");
    }
    /// An export waits for the disk, so its copy does too.
    void Copy(bool waitsForDisk)
    {
        fs::remove(mFolder / "copy");
        std::ifstream from(mFolder / "film");
        // The output stream belongs to the loop, so it is flushed and closed before the file is
        // synchronised below.
        for (std::ofstream to(mFolder / "copy"); from.read(mChunk.data(), kChunkSize);)
            to.write(mChunk.data(), kChunkSize);
        if (waitsForDisk) platform::SyncFile(mFolder / "copy");
    }

private:
    benchmark::State& mState;
    // The process id keeps benchmarks that run at the same time out of each other's folder.
    const fs::path mFolder = fs::temp_directory_path() / ("embedding-" + std::to_string(getpid()));
    std::vector<char> mChunk = std::vector<char>(kChunkSize, 'x');
    KZemSdkManager* mManager = KZemSdkManager::Create();
    KZemScene* mScene = KZemScene::Create(mManager, "");
};

void Carry(benchmark::State& state, void (Film::*work)())
{
    Film film(state);
    const double peak = GetPeakMegabytes();
    // `Extract` needs a scene file, so this runs for both benchmarks. It comes after the first
    // reading of the peak and thus counts in "MB".
    film.Embed();
    Compare(
        state, [&] { (film.*work)(); }, [&] { film.Copy(work == &Film::Embed); });
    state.counters["MB"] = GetPeakMegabytes() - peak;
}

BENCHMARK_CAPTURE(Carry, Embed, &Film::Embed)->UseManualTime()->Iterations(3);
BENCHMARK_CAPTURE(Carry, Extract, &Film::Extract)->UseManualTime()->Iterations(3);

}  // namespace

BENCHMARK_MAIN();
