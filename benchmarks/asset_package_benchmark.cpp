/*
 * Times packing and unpacking a library with large pictures against the zip and unzip programs. A
 * fixture writes the library when it is constructed, and both sides of a comparison then work in
 * its temporary folder. Every step adds its success to one flag, which is read after the
 * comparison, so a failure in any round is reported.
 */
#include <cstdlib>
#include <random>
#include <string>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/asset_reader.h"
#include "zemfilesdk/io/asset_writer.h"
#include "zemfilesdk/shading/assets/library.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kPictures = 20;
constexpr size_t kPictureSize = 10'000'000;

/// A library with 200 MB of pictures beside it, which can't be pressed.
class KLargeLibrary {
public:
    KLargeLibrary()
    {
        std::string picture(kPictureSize, ' ');
        std::minstd_rand random;
        // The generator keeps its default seed, so the bytes are the same in every run.
        for (char& byte : picture) byte = char(random() >> 8);
        for (int i = 0; i < kPictures; ++i) mFolder.Write("wood.zmf/" + std::to_string(i) + ".png", picture);
        // The first result is assigned. Later steps use &=, so they can only clear the flag.
        mIsGood = mWriter.WriteReferenceLibrary(KZemLibrary::Create(mManager, ""), mLibrary.c_str());
    }
    ~KLargeLibrary() { mManager->Destroy(); }

    void Pack() { mIsGood &= mWriter.PackageReferenceLibrary(mLibrary.c_str(), mPackage.c_str()); }
    void Unpack() { mIsGood &= mReader.ReadPackagedLibrary(mPackage.c_str(), (mFolder / "to.zem").c_str()); }
    /// In the library's folder.
    void Run(const char* command)
    {
        mIsGood &= std::system(("cd '" + mFolder.Path() + "' && " + command).c_str()) == 0;
    }
    bool IsGood() const { return mIsGood; }

private:
    // Members are initialized in this order: the paths need the folder, and the writer and the
    // reader need the manager.
    TemporaryFolder mFolder;
    std::string mLibrary = mFolder / "wood.zem";
    std::string mPackage = mFolder / "wood.zpk";
    KZemSdkManager* mManager = KZemSdkManager::Create();
    KZemAssetWriter mWriter{*mManager};
    KZemAssetReader mReader{*mManager};
    bool mIsGood = false;
};

/// Both may take 1.5 times as long as the usual programs.
void PackToZip(benchmark::State& state)
{
    KLargeLibrary library;
    // The old archive is removed first, because zip would otherwise update it. With -0 it stores
    // files without compressing them.
    Compare(
        state, [&] { library.Pack(); },
        [&] { library.Run("rm -f a.zip && zip -q0rD a.zip wood.zem wood.zmf"); });
    if (!library.IsGood()) state.SkipWithError("a package wasn't written");
}
BENCHMARK(PackToZip)->UseManualTime()->Unit(benchmark::kMillisecond);

void UnpackToUnzip(benchmark::State& state)
{
    KLargeLibrary library;
    // Both sides read this package, so it has to exist before the comparison.
    library.Pack();
    Compare(
        state, [&] { library.Unpack(); }, [&] { library.Run("unzip -qo wood.zpk -d other"); });
    if (!library.IsGood()) state.SkipWithError("a package wasn't read");
}
BENCHMARK(UnpackToUnzip)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
