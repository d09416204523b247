// How the time to write and to read a scene grows whose nodes all have one name: "ratio" is that of twice as
// many under one parent, each with an attribute and a material, and moving in two takes.

#include <cstdio>
#include <filesystem>
#include <string>

#include <unistd.h>

#include "benchmarks/compare.h"
#include "benchmarks/scene_io.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;

namespace {

/// A scene in a manager of its own, and its file.
class SceneFile {
public:
    SceneFile(benchmark::State& state, int64_t nodeCount)
        : mState(state),
          mPath(std::filesystem::temp_directory_path() /
                ("scene-" + std::to_string(getpid()) + "-" + std::to_string(nodeCount) + ".zem"))
    {
        for (int64_t i = 0; i < nodeCount; ++i) {
            KZemNode* node = KZemNode::Create(mScene, "node");
            mScene->GetRootNode()->AddChild(node);
            node->SetNodeAttribute(KZemNull::Create(mScene, "node"));
            node->AddMaterial(KZemSurfacePhong::Create(mScene, "node"));
            Animate(*node);
        }
        Write();
    }
    ~SceneFile()
    {
        mManager->Destroy();
        std::remove(mPath.c_str());
    }

    void Write() { WriteScene(mState, mScene, mPath); }
    void Read() { ReadScene(mState, mManager, mPath); }

private:
    static void Animate(KZemNode& node)
    {
        for (const char* take : {"walk", "run"}) {
            for (KZemProperty* property : {static_cast<KZemProperty*>(&node.mLclTranslation),
                                           static_cast<KZemProperty*>(&node.mLclRotation)}) {
                property->GetKFCurveNode(true, take);
                for (const char* channel : {"X", "Y", "Z"}) {
                    KFCurve* curve = property->GetKFCurve(channel, take);
                    for (int key = 0; key < 4; ++key) curve->KeyAdd(KTime(key * KTime::kSecondTicks));
                }
            }
        }
    }

    benchmark::State& mState;
    std::string mPath;
    KZemSdkManager* mManager = KZemSdkManager::Create();
    KZemScene* mScene = KZemScene::Create(mManager, "");
};

void Growth(benchmark::State& state, void (SceneFile::*work)())
{
    SceneFile twice(state, 2 * state.range(0)), once(state, state.range(0));
    Compare(
        state, [&] { (twice.*work)(); }, [&] { (once.*work)(); });
}

BENCHMARK_CAPTURE(Growth, Write, &SceneFile::Write)->Arg(5000)->UseManualTime()->Iterations(3);
BENCHMARK_CAPTURE(Growth, Read, &SceneFile::Read)->Arg(5000)->UseManualTime()->Iterations(3);

}  // namespace

BENCHMARK_MAIN();
