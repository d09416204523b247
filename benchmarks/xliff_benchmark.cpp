#include <memory>
#include <string>

#include <malloc.h>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/xliff.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kCount = 100000;

std::unique_ptr<KZemLocalization> MakeTexts(int count)
{
    std::unique_ptr<KZemLocalization> texts(KZemLocalization::Create("fra"));
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(i);
        texts->AddLocalizedMessage(("widget" + number + ":tooltip").c_str(),
                                   ("The amount of light, " + number).c_str(),
                                   ("La quantité de lumière, " + number).c_str());
    }
    return texts;
}

/// A file may take five times as long as libxml2 needs to parse it.
void Load(benchmark::State& state)
{
    const TemporaryFolder folder;
    const std::string file = folder / "a.xlf";
    bool isGood = SaveXLIFF(MakeTexts(kCount).get(), file.c_str());
    Compare(
        state,
        [&] {
            const std::unique_ptr<KZemLocalization> texts(LoadXLIFF("fra", file.c_str()));
            isGood &= texts && texts->GetLocalizedCount() == kCount;
        },
        [&] { XmlHelper::freeXmlDoc(XmlHelper::getFileRootNode(file.c_str(), 0, nullptr)); });
    if (!isGood) state.SkipWithError("the file isn't read");
}

/// Twice the texts may take 2.3 times as long. Each save finds the same heap: what the one before left would
/// speed up the smaller one alone.
void SaveTwiceTheTexts(benchmark::State& state)
{
    const TemporaryFolder folder;
    const std::string file = folder / "a.xlf";
    const auto large = MakeTexts(2 * kCount);
    const auto small = MakeTexts(kCount);
    bool isGood = true;
    const auto save = [&](const KZemLocalization* texts) {
        malloc_trim(0);
        isGood &= SaveXLIFF(texts, file.c_str());
    };
    Compare(
        state, [&] { save(large.get()); }, [&] { save(small.get()); });
    if (!isGood) state.SkipWithError("the file isn't written");
}

}  // namespace

BENCHMARK(Load)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(SaveTwiceTheTexts)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_MAIN();
