// Memory that runs out for a moment, at any place of a read or a write.

#include <cstdlib>
#include <new>
#include <utility>

#include <gtest/gtest.h>

#include "tests/formats/refused_block.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

namespace {

class NoMemory : public testing::Test {
protected:
    NoMemory()
    {
        SetMallocHandler([](size_t size) { return RefusedBlock::IsNext() ? nullptr : std::malloc(size); });
        SetReallocHandler([](void* block, size_t size) {
            return RefusedBlock::IsNext() ? nullptr : std::realloc(block, size);
        });
        manager = KZemSdkManager::Create();
    }
    ~NoMemory() override
    {
        manager->Destroy();
        const KZemDefaultMemoryAllocator runtime;
        SetMallocHandler(runtime.mMallocHandler);
        SetReallocHandler(runtime.mReallocHandler);
    }

    /// Repeats the action without one block, each time a later one, until it needs no more.
    template <class Action>
    static void RefuseEach(int64_t step, Action action)
    {
        const ToleratedRemains remains;
        for (int64_t block = 1;; block += step) {
            RefusedBlock::asked = 0;
            RefusedBlock::number = block;
            action();
            RefusedBlock::number = 0;
            if (RefusedBlock::asked < block || testing::Test::HasFailure()) return;
        }
    }

    KZemSdkManager* manager;
};

}  // namespace

TEST_F(NoMemory, ObjectsAreMadeWholeOrNotAtAll)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    const int before = manager->GetSrcObjectCount(static_cast<const KZemNode*>(nullptr));
    RefuseEach(1, [&] {
        KZemNode* node = nullptr;
        try {
            node = KZemNode::Create(manager, "node");
        } catch (const std::bad_alloc&) {
        }
        RefusedBlock::number = 0;
        if (node) node->Destroy();
        EXPECT_EQ(manager->GetSrcObjectCount(static_cast<const KZemNode*>(nullptr)), before);
    });
    KZemNode* node = KZemNode::Create(scene, "node");
    ASSERT_TRUE(node);
    EXPECT_TRUE(node->mLclTranslation.IsValid());
}

TEST_F(NoMemory, FailsAReadOrAWriteAndLeavesNothingBehind)
{
    constexpr int64_t kStep = 37;
    const TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    for (const char* name : {"a", "b"}) {
        KZemNode* node = KZemNode::Create(scene->GetRootNode(), name);
        KZemMesh* mesh = KZemMesh::Create(scene, name);
        mesh->InitControlPoints(3);
        mesh->BeginPolygon();
        for (int i = 0; i < 3; ++i) mesh->AddPolygon(i);
        mesh->EndPolygon();
        node->SetNodeAttribute(mesh);
    }

    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        SCOPED_TRACE(formats.GetWriterFormatDescription(format));
        const std::string file = folder / std::string("scene.") + formats.GetWriterFormatExtension(format);
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(format);
        const auto write = [&] { return exporter->Initialize(file.c_str()) && exporter->Export(scene); };
        ASSERT_TRUE(write());
        RefuseEach(kStep, [&] { EXPECT_NO_THROW(write()); });
        exporter->Destroy();

        KZemScene* copy = KZemScene::Create(manager, "");
        KZemImporter* importer = KZemImporter::Create(manager, "");
        int id = -1;
        formats.DetectFileFormat(file.c_str(), id);
        importer->SetFileFormat(id);
        const auto read = [&] { return importer->Initialize(file.c_str()) && importer->Import(copy); };
        const auto countMeshes = [&] { return copy->GetSrcObjectCount(KZemMesh::ClassId); };
        ASSERT_TRUE(read());
        const int whole = countMeshes();
        EXPECT_GT(whole, 0);
        RefuseEach(kStep, [&] {
            const int64_t block = std::exchange(RefusedBlock::number, 0);
            copy->Clear();
            RefusedBlock::number = block;
            bool isRead = false;
            EXPECT_NO_THROW(isRead = read());
            RefusedBlock::number = 0;
            EXPECT_TRUE(!isRead || countMeshes() == whole);
        });
        copy->Clear();
        EXPECT_TRUE(read());
        EXPECT_EQ(countMeshes(), whole);
        importer->Destroy();
        copy->Destroy();
    }
}

}  // namespace zemsdk_vq_infra
