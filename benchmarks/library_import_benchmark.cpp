// Assets move into another library, each with a file of its own. "ratio" is the time of twice as many to
// theirs.

#include <filesystem>
#include <fstream>
#include <string>

#include <unistd.h>

#include "benchmarks/compare.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;
namespace fs = std::filesystem;

namespace {

// One manager with a source and a target library, each in its own subfolder of a temporary folder.
// The folder's name holds the process id and the number of assets, which keeps apart the two sizes
// that exist at the same time.
class Libraries {
public:
    explicit Libraries(int count)
        : mFolder(fs::temp_directory_path() /
                  ("import-" + std::to_string(getpid()) + "-" + std::to_string(count))),
          mSource(Create("source")), mTarget(Create("target"))
    {
        for (int i = 0; i < count; ++i) {
            // Every file has the same name but a folder of its own, such as "7/wood.png" for asset
            // 7. The path stored in the video is this relative one, without the library's folder.
            const std::string name = std::to_string(i) + "/wood.png";
            fs::create_directories((mFolder / "source" / name).parent_path());
            std::ofstream(mFolder / "source" / name) << i;
            KZemVideo* video = KZemVideo::Create(KZemSurfacePhong::Create(mSource, "wood"), "wood");
            KZemTypedProperty<zemURI>(video->FindProperty("Path")).Set(zemURI(name.c_str()));
        }
    }
    ~Libraries()
    {
        mManager->Destroy();
        fs::remove_all(mFolder);
    }

    void Import(benchmark::State& state)
    {
        if (!mTarget->ImportAssets(mSource)) state.SkipWithError("Assets stayed behind");
    }

private:
    KZemLibrary* Create(const char* name) const
    {
        fs::create_directories(mFolder / name);
        KZemLibrary* library = KZemLibrary::Create(mManager, name);
        const KZemDocumentInfo& info = *library->GetDocumentInfo();
        for (const KZemProperty& url : {info.mDocumentUrl, info.mSrcDocumentUrl})
            KZemTypedProperty<KString>(url).Set((mFolder / name / "library.zem").c_str());
        return library;
    }

    // The order of these members matters: `Create` uses the manager and the folder while the two
    // libraries are being initialized, so both must be declared before them.
    KZemSdkManager* mManager = KZemSdkManager::Create();
    const fs::path mFolder;
    KZemLibrary* mSource;
    KZemLibrary* mTarget;
};

void ImportAssets(benchmark::State& state)
{
    Libraries many(int(state.range(0)) * 2), few(int(state.range(0)));
    Compare(
        state, [&] { many.Import(state); }, [&] { few.Import(state); });
}

// One iteration only, because an import moves the assets out of the source library, and a second
// one would find none left to move.
BENCHMARK(ImportAssets)->Arg(1000)->Arg(4000)->UseManualTime()->Iterations(1);

}  // namespace

BENCHMARK_MAIN();
