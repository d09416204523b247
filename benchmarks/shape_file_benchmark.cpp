// How the time to read a mesh grows with its shapes: "ratio" is that of twice as many.

#include <cstdio>
#include <filesystem>
#include <string>

#include <unistd.h>

#include "benchmarks/compare.h"
#include "benchmarks/scene_io.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

namespace {

// The strip has 1998 triangles, which makes 5994 corners.
constexpr int kPointCount = 2000;

/// A strip of triangles with normals by corner, in a file.
class ShapeFile {
public:
    // The name holds the process and the number of shapes, so that the two files of ReadShapes,
    // and those of processes running side by side, don't overwrite each other.
    ShapeFile(benchmark::State& state, int64_t shapeCount)
        : mState(state),
          mPath(std::filesystem::temp_directory_path() /
                ("shapes-" + std::to_string(getpid()) + "-" + std::to_string(shapeCount) + ".zem"))
    {
        KZemScene* scene = KZemScene::Create(mManager, "");
        KZemMesh* mesh = KZemMesh::Create(scene, "face");
        // Integer division puts points in pairs along x: 4 lies at (2, 0) and 5 at (2, 1).
        for (int i = 0; i < kPointCount; ++i) mesh->SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
        for (int i = 2; i < kPointCount; ++i) {
            mesh->BeginPolygon();
            for (const int point : {i - 2, i - 1, i}) mesh->AddPolygon(point);
            mesh->EndPolygon();
        }
        mesh->InitNormals(mesh->GetPolygonVertexCount());
        KZemNode::Create(scene->GetRootNode(), "face")->SetNodeAttribute(mesh);
        for (int k = 0; k < shapeCount; ++k) {
            KZemShape* shape = KZemShape::Create(mManager, "");
            // Assigns just the base part, which gives the shape the mesh's control points to start
            // from.
            shape->KZemGeometryBase::operator=(*mesh);
            // Moves every tenth point, beginning at another one for each shape: shape 13 lifts
            // points 3, 13, 23 and so on to a height of 14.
            for (int i = k % 10; i < kPointCount; i += 10) shape->GetControlPoints()[i].z = 1 + k;
            mesh->AddShape(shape, ("shape" + std::to_string(k)).c_str());
        }

        WriteScene(mState, scene, mPath);
    }
    ~ShapeFile()
    {
        mManager->Destroy();
        std::remove(mPath.c_str());
    }

    void Read() { ReadScene(mState, mManager, mPath); }

private:
    benchmark::State& mState;
    std::string mPath;
    // Initialized before the constructor's body, which already uses it.
    KZemSdkManager* mManager = KZemSdkManager::Create();
};

void ReadShapes(benchmark::State& state)
{
    // With 100, files of 200 and 100 shapes are written before anything is timed.
    ShapeFile twice(state, 2 * state.range(0)), once(state, state.range(0));
    Compare(
        state, [&] { twice.Read(); }, [&] { once.Read(); });
}

BENCHMARK(ReadShapes)->Arg(100)->UseManualTime()->Iterations(8);

}  // namespace

BENCHMARK_MAIN();
