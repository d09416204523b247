/*
 * Compares copying, loading and resizing of a raw image with a reference that handles equally many
 * pixels: `memcpy`, libtiff, or resizing along the other axis. Images provides a filled source and
 * a destination of the same size for each benchmark, and releases them through their manager. The
 * benchmarks create it before they call `Compare`, so this setup isn't measured.
 */
#include <cstring>
#include <vector>

#include <tiffio.h>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/shading/images/raw_image.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kSide = 1024;
// Four bytes for each pixel, which makes 4,194,304 bytes.
constexpr size_t kBytes = size_t(kSide) * kSide * 4;

struct Images {
    Images()
    {
        source->Init({}, kSide, kSide);
        destination->Init({}, kSide, kSide);
        auto* bytes = static_cast<unsigned char*>(source->LockWrite());
        // Gives the picture varied bytes: byte 1000 is 1,000,000 >> 13 = 122. The squares exceed
        // 32 bits, which is why `i` is a `size_t`; the cast keeps the lowest 8 bits.
        for (size_t i = 0; i < kBytes; ++i) bytes[i] = static_cast<unsigned char>(i * i >> 13);
    }
    ~Images() { manager->Destroy(); }

    // Must stay the first member. Members are initialized in the order of their declaration, and
    // both images are created from the manager.
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemRawImage* source = KZemRawImage::Create(manager, "");
    KZemRawImage* destination = KZemRawImage::Create(manager, "");
};

/// The argument is the width: a whole picture is one run of bytes, a narrower tile is not.
void CopyAgainstMemcpy(benchmark::State& state)
{
    const Images images;
    const int width = int(state.range(0));
    Compare(
        state, [&] { images.source->ReadTile(images.destination, 0, 0, 0, 0, width, kSide); },
        [&] {
            // Copies as many bytes as the tile has, but in one run. For a width of 1023 the tile
            // has a gap of one pixel after each row, so the ratio includes the cost of copying by
            // rows.
            std::memcpy(images.destination->LockWrite(), images.source->LockRead(),
                        size_t(width) * kSide * 4);
        });
}
BENCHMARK(CopyAgainstMemcpy)->Arg(kSide)->Arg(kSide - 1)->UseManualTime()->Iterations(500);

void LoadAgainstLibtiff(benchmark::State& state)
{
    const Images images;
    const TemporaryFolder folder;
    const std::string name = folder / "picture.tif";
    if (!images.source->Save(name.c_str())) return state.SkipWithError("the file can't be written");
    // libtiff packs the four channels of a pixel into one 32-bit number.
    std::vector<uint32_t> raster(kSide * kSide);
    Compare(
        state, [&] { images.destination->Load(name.c_str()); },
        [&] {
            // Opening and closing are inside the function, because `Load` starts from a file name
            // too.
            TIFF* file = TIFFOpen(name.c_str(), "r");
            TIFFReadRGBAImageOriented(file, kSide, kSide, raster.data(), ORIENTATION_TOPLEFT, 1);
            TIFFClose(file);
        });
}
BENCHMARK(LoadAgainstLibtiff)->UseManualTime()->Iterations(30);

/// The arguments are the new size and the filter.
void HeightAgainstWidth(benchmark::State& state)
{
    const Images images;
    const int size = int(state.range(0));
    const auto mode = EScalingFilterMode(state.range(1));
    Compare(
        state, [&] { images.source->ResizeImageHeight(images.destination, size, mode); },
        [&] { images.source->ResizeImageWidth(images.destination, size, mode); });
}
// Makes four combinations: shrinking from 1024 to 64 and enlarging to 1500, each with both
// filters.
BENCHMARK(HeightAgainstWidth)
    ->ArgsProduct({{64, 1500}, {eBoxFilter, eGaussianFilter}})
    ->UseManualTime()
    ->Iterations(20);

}  // namespace

BENCHMARK_MAIN();
