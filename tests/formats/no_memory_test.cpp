// Lets single memory allocations fail, at any point of an import, an export or another operation.

#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>
#include <libxml/parser.h>
#include <libxml/xmlmemory.h>

#include "tests/formats/failing_allocation.h"
#include "tests/system/environment.h"
#include "tests/system/memory.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/platform/replacement.h"
#include "zemfilesdk/property/property_page.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/persistent_media_p.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

class NoMemory : public testing::Test {
protected:
    NoMemory()
    {
        const auto allocate = [](size_t size) {
            return FailingAllocation::IsNext() ? nullptr : std::malloc(size);
        };
        const auto reallocate = [](void* block, size_t size) {
            return FailingAllocation::IsNext() ? nullptr : std::realloc(block, size);
        };
        ShareOperatorNewWithLibrary();
        SetMallocHandler(allocate);
        SetReallocHandler(reallocate);
        xmlMemGet(&xmlRelease, &xmlAllocate, &xmlReallocate, &xmlDuplicate);
        xmlMemSetup(xmlRelease, allocate, reallocate, xmlDuplicate);
        manager = KZemSdkManager::Create();
    }
    ~NoMemory() override
    {
        manager->Destroy();
        const KZemDefaultMemoryAllocator runtime;
        SetMallocHandler(runtime.mMallocHandler);
        SetReallocHandler(runtime.mReallocHandler);
        xmlMemSetup(xmlRelease, xmlAllocate, xmlReallocate, xmlDuplicate);
    }

    /// Calls `action` repeatedly, and lets a single memory allocation fail each time. The first call fails at
    /// the first allocation, and each further call `step` allocations later, until `action` needs fewer.
    template <class Action>
    static void FailEachAllocation(int64_t step, Action action)
    {
        const ToleratedLeaks leaks;
        for (int64_t index = 1;; index += step) {
            FailingAllocation::count = 0;
            FailingAllocation::index = index;
            action();
            FailingAllocation::index = 0;
            if (FailingAllocation::count < index || testing::Test::HasFailure()) return;
        }
    }

    KZemSdkManager* manager;
    xmlFreeFunc xmlRelease;
    xmlMallocFunc xmlAllocate;
    xmlReallocFunc xmlReallocate;
    xmlStrdupFunc xmlDuplicate;
};

/// Lists what a failed export could have changed: the names of the members, the number of their connections,
/// and the names of their properties.
std::vector<std::string> Describe(const KZemDocument& document)
{
    std::vector<std::string> members;
    for (int i = 0; const KZemObject* member = document.GetSrcObject(i); ++i) {
        std::string& text = members.emplace_back(member->GetName());
        for (const int count : {member->GetSrcObjectCount(), member->GetDstObjectCount()})
            text += ' ' + std::to_string(count);
        for (KZemProperty property = member->GetFirstProperty(); property.IsValid();
             property = member->GetNextProperty(property))
            text += std::string(" ") + property.GetName().Buffer();
    }
    return members;
}

}  // namespace

TEST_F(NoMemory, CreatingNodeWithoutMemoryLeavesNoIncompleteNode)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    const int before = manager->GetSrcObjectCount(static_cast<const KZemNode*>(nullptr));
    // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each time.
    // If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
    FailEachAllocation(1, [&] {
        KZemNode* node = nullptr;
        try {
            node = KZemNode::Create(manager, "node");
        } catch (const std::bad_alloc&) {
        }
        FailingAllocation::index = 0;
        if (node) node->Destroy();
        EXPECT_EQ(manager->GetSrcObjectCount(static_cast<const KZemNode*>(nullptr)), before);
    });
    // The failures don't affect a node that is created later. It has its properties.
    KZemNode* node = KZemNode::Create(scene, "node");
    ASSERT_TRUE(node);
    EXPECT_TRUE(node->mLclTranslation.IsValid());
}

TEST_F(NoMemory, PropertyPageAddsPropertyWithAllItsChildrenOrNotAtAll)
{
    constexpr int kRoot = 0, kNone = -1;
    // The page "type" defines a data type with the child properties "a" and "b".
    KZemPropertyPage* type = KZemPropertyPage::Create("type", eZemNone);
    for (const char* part : {"a", "b"}) type->Add(kRoot, part, eZemDouble);
    KZemPropertyPage* page = KZemPropertyPage::Create("page", eZemNone);
    // Returns the number of properties that the page stores.
    const auto count = [page] {
        int held = 0;
        for (int id = page->GetNextHeld(kNone); id != kNone; id = page->GetNextHeld(id)) ++held;
        return held;
    };
    // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each time.
    // If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
    FailEachAllocation(1, [&] {
        // Only `Add` should run out of memory. So set `FailingAllocation::index` to 0 until then, and keep
        // its value in `failing`.
        const int64_t failing = std::exchange(FailingAllocation::index, 0);
        const int before = count();
        FailingAllocation::index = failing;
        int id = kNone;
        try {
            id = page->Add(kRoot, "whole", type);
        } catch (const std::bad_alloc&) {
        }
        FailingAllocation::index = 0;
        // Either there is no new property, or there are three: "whole" and its children "a" and "b".
        EXPECT_EQ(count() - before, id == kNone ? 0 : 3) << "failing allocation: " << failing;
    });
    page->Destroy();
    type->Destroy();
}

TEST_F(NoMemory, SdkManagerIsCreatedCompletelyOrNotAtAll)
{
    const int classes = manager->GetZemClassCount();
    // First create a second SDK manager. Then destroy the existing one, and create the only SDK manager of
    // the process.
    for (const bool isFirst : {false, true}) {
        if (isFirst) manager->Destroy();
        // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each
        // time. If the code sets `FailingAllocation::index` to 0, all later allocations succeed. To save
        // time, only every 7th allocation is tested.
        FailEachAllocation(7, [&] {
            KZemSdkManager* another = KZemSdkManager::Create();
            // `count` is the number of allocations so far. If it has reached `index`, one of them has
            // failed.
            const bool isFailed = FailingAllocation::count >= FailingAllocation::index;
            FailingAllocation::index = 0;
            EXPECT_EQ(another == nullptr, isFailed) << "number of allocations: " << FailingAllocation::count;
            if (another) another->Destroy();
            // The default manager and the shared settings haven't changed.
            EXPECT_EQ(KZemSdkManager::GetDefaultKZemManager(), isFirst ? nullptr : manager);
            EXPECT_EQ(KZemIOSettings::IsIOSettingsAllocated(), !isFirst);
        });
    }
    manager = KZemSdkManager::Create();
    EXPECT_EQ(manager->GetZemClassCount(), classes);
}

TEST_F(NoMemory, SharedMaterialOutlivesItsSceneEvenWithoutMemory)
{
    // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each time.
    // If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
    FailEachAllocation(1, [&] {
        // Only `Destroy` should run out of memory. So set `FailingAllocation::index` to 0 until then, and
        // keep its value in `failing`.
        const int64_t failing = std::exchange(FailingAllocation::index, 0);
        KZemScene *from = KZemScene::Create(manager, ""), *to = KZemScene::Create(manager, "");
        KZemSurfacePhong* material = KZemSurfacePhong::Create(from, "");
        KZemTexture* texture = KZemTexture::Create(from, "");
        material->GetDiffuseColor().ConnectSrcObject(texture);
        // Two nodes use the material. One of them moves to the other scene.
        KZemNode* moved = KZemNode::Create(from->GetRootNode(), "");
        for (KZemNode* node : {moved, KZemNode::Create(from->GetRootNode(), "")}) node->AddMaterial(material);
        to->GetRootNode()->AddChild(moved);
        FailingAllocation::index = failing;
        from->Destroy();
        FailingAllocation::index = 0;
        // The moved node still uses the material and its texture, so they belong to its scene now.
        for (const KZemObject* object : std::vector<KZemObject*>{material, texture})
            EXPECT_EQ(object->GetDocument(), to) << "failing allocation: " << failing;
        to->Destroy();
    });
}

TEST_F(NoMemory, FailedExportDoesntChangeSceneAndFailedImportIsReported)
{
    // To save time, only every 37th memory allocation is tested.
    constexpr int64_t kStep = 37;
    const TemporaryFolder folder;
    KZemScene *scene = KZemScene::Create(manager, ""), *other = KZemScene::Create(manager, "");
    for (const char* name : {"a", "b"}) {
        KZemNode* node = KZemNode::Create(scene->GetRootNode(), name);
        KZemMesh* mesh = KZemMesh::Create(scene, name);
        mesh->InitControlPoints(3);
        mesh->BeginPolygon();
        for (int i = 0; i < 3; ++i) mesh->AddPolygon(i);
        mesh->EndPolygon();
        node->SetNodeAttribute(mesh);
        KZemSurfacePhong* material = KZemSurfacePhong::Create(scene, name);
        // The texture belongs to another scene, but native files contain it too.
        KZemTexture* texture = KZemTexture::Create(other, name);
        texture->SetFileName((folder / name).c_str());
        material->GetDiffuseColor().ConnectSrcObject(texture);
        node->AddMaterial(material);
        KZemSkin* skin = KZemSkin::Create(scene, name);
        mesh->AddDeformer(skin);
        KZemCluster* cluster = KZemCluster::Create(scene, name);
        cluster->SetLink(scene->GetRootNode());
        skin->AddCluster(cluster);
    }

    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        SCOPED_TRACE(formats.GetWriterFormatDescription(format));
        const std::string file = folder / std::string("scene.") + formats.GetWriterFormatExtension(format);
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(format);
        const auto write = [&] { return exporter->Initialize(file.c_str()) && exporter->Export(scene); };
        ASSERT_TRUE(write());
        // `Describe` lists the names of the objects, the number of their connections and the names of their
        // properties.
        const std::vector<std::string> before = Describe(*scene), ofOther = Describe(*other);
        // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each
        // time. If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
        FailEachAllocation(kStep, [&] {
            EXPECT_NO_THROW(write());
            FailingAllocation::index = 0;
            EXPECT_EQ(Describe(*scene), before) << "number of allocations: " << FailingAllocation::count;
            EXPECT_EQ(Describe(*other), ofOther) << "number of allocations: " << FailingAllocation::count;
        });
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
        // If an allocation fails, either the import reports a failure, or it has read all meshes.
        FailEachAllocation(kStep, [&] {
            // Only the import should run out of memory. So set `FailingAllocation::index` to 0 while the
            // scene is cleared.
            const int64_t failing = std::exchange(FailingAllocation::index, 0);
            copy->Clear();
            FailingAllocation::index = failing;
            bool isRead = false;
            EXPECT_NO_THROW(isRead = read());
            FailingAllocation::index = 0;
            EXPECT_TRUE(!isRead || countMeshes() == whole);
        });
        // With enough memory, the file can still be imported.
        copy->Clear();
        EXPECT_TRUE(read());
        EXPECT_EQ(countMeshes(), whole);
        importer->Destroy();
        copy->Destroy();
    }
}

TEST_F(NoMemory, TemporaryFileNamesAreRestoredWithoutNotifyingListeners)
{
    struct Listener : kzemevents::KZemListener {
        void OnChange(const KZemObjectPropertyChanged&) { ++calls; }
        int calls = 0;
    };
    const TemporaryFolder folder;
    const TemporaryFilesIn temporaryFiles(folder / "temporary");
    KZemScene* scene = KZemScene::Create(manager, "");
    const std::vector<KZemVideo*> videos = {KZemVideo::Create(scene, "a"), KZemVideo::Create(scene, "b")};
    for (KZemVideo* video : videos)
        video->SetFileName(folder.Write(std::string("temporary/") + video->GetName()).c_str());
    Listener listener;
    for (KZemVideo* video : videos) listener.BindHandler(*video, &Listener::OnChange);
    // `FailEachAllocation` runs this code repeatedly. Each time, a different memory allocation fails. Its
    // index is `FailingAllocation::index`. If the code sets this index to 0, all later allocations succeed.
    FailEachAllocation(1, [&] {
        try {
            // While this object exists, the videos refer to copies in the media folder.
            const KZemPersistentMedia media(*scene, (folder / "a.zem").c_str());
        } catch (const std::bad_alloc&) {
        }
        FailingAllocation::index = 0;
        for (const KZemVideo* video : videos)
            EXPECT_EQ(video->GetFileName().Buffer(), folder / "temporary/" + video->GetName())
                << "number of allocations: " << FailingAllocation::count;
    });
    EXPECT_EQ(listener.calls, 0);
}

TEST_F(NoMemory, FailedColladaExportKeepsPreviousFile)
{
    const TemporaryFolder folder;
    const std::string file = folder / "a.dae";
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode::Create(scene->GetRootNode(), "node");
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByExtension("dae"));
    const auto write = [&] { return exporter->Initialize(file.c_str()) && exporter->Export(scene); };
    ASSERT_TRUE(write());
    const auto whole = std::filesystem::file_size(std::filesystem::u8path(file));
    // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each time.
    // If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
    FailEachAllocation(1, [&] {
        EXPECT_NO_THROW(write());
        FailingAllocation::index = 0;
        // If the export fails, the previous file is kept. If it succeeds, the new file has the same size. So
        // the size must never change.
        EXPECT_EQ(std::filesystem::file_size(std::filesystem::u8path(file)), whole)
            << "number of allocations: " << FailingAllocation::count;
    });
}

TEST_F(NoMemory, XmlFileIsReadWithItsExternalDtdOrNotAtAll)
{
    // Don't let allocations of libxml2 fail: it can ignore the DTD then, and still return a document.
    xmlMemSetup(xmlRelease, xmlAllocate, xmlReallocate, xmlDuplicate);
    const TemporaryFolder folder;
    folder.Write("a.dtd", "<!ENTITY e 'known'>");
    const std::string file = folder.Write("a.xml", "<!DOCTYPE a SYSTEM 'a.dtd'><a v='&e;'/>");
    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(xmlNewParserCtxt(),
                                                                          xmlFreeParserCtxt);
    const resolveEntitySAXFunc resolveEntity = parser->sax->resolveEntity;
    // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each time.
    // If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
    FailEachAllocation(1, [&] {
        const int64_t failing = FailingAllocation::index;
        xmlNode* root = nullptr;
        try {
            root =
                XmlHelper::getFileRootNode(file.c_str(), XML_PARSE_DTDLOAD | XML_PARSE_NOERROR, parser.get());
        } catch (const std::bad_alloc&) {
        }
        FailingAllocation::index = 0;
        if (root) {
            EXPECT_STREQ(XmlHelper::getStringProp(root, "v", ""), "known")
                << "failing allocation: " << failing;
        }
        XmlHelper::freeXmlDoc(root);
        // Afterwards, the parser has its own functions again.
        EXPECT_EQ(parser->sax->resolveEntity, resolveEntity) << "failing allocation: " << failing;
    });
}

TEST_F(NoMemory, FileReplacementRestoresFileAndDeletesTemporaryOneEvenWithoutMemory)
{
    const TemporaryFolder folder;
    for (const bool isInPlace : {false, true}) {
        // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each
        // time. If the code sets `FailingAllocation::index` to 0, all later allocations succeed.
        FailEachAllocation(1, [&] {
            // Only the destructor should run out of memory. So set `FailingAllocation::index` to 0 until
            // then, and keep its value in `failing`.
            const int64_t failing = std::exchange(FailingAllocation::index, 0);
            const std::string name = folder.Write("a", "old");
            {
                platform::FileReplacement file(name);
                ASSERT_TRUE(isInPlace ? file.BeginInPlace() : file.Begin());
                ASSERT_TRUE(file.Write("new content"));
                FailingAllocation::index = failing;
            }
            FailingAllocation::index = 0;
            EXPECT_EQ(folder.Read("a"), "old") << "failing allocation: " << failing;
            const std::filesystem::directory_iterator files(std::filesystem::u8path(folder.Path()));
            EXPECT_EQ(std::distance(begin(files), end(files)), 1) << "failing allocation: " << failing;
        });
    }
}

TEST_F(NoMemory, ColladaImportWithUnboundMaterialReportsFailureOrReadsMesh)
{
    const TemporaryFolder folder;
    // The triangles have the material symbol "s", but `bind_material` doesn't bind it to a material.
    const std::string file = folder.Write(
        "a.dae",
        "<COLLADA version='1.4.1'><asset/><library_geometries><geometry id='g'><mesh><source id='p'>"
        "<float_array count='9'>0 0 0 1 0 0 0 1 0</float_array></source><vertices id='v'>"
        "<input semantic='POSITION' source='#p'/></vertices><triangles material='s'>"
        "<input semantic='VERTEX' source='#v' offset='0'/><p>0 1 2</p></triangles></mesh></geometry>"
        "</library_geometries><library_visual_scenes><visual_scene id='a'><node>"
        "<instance_geometry url='#g'><bind_material><technique_common/></bind_material></instance_geometry>"
        "</node></visual_scene></library_visual_scenes><scene><instance_visual_scene url='#a'/></scene>"
        "</COLLADA>");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int id = -1;
    ASSERT_TRUE(manager->GetIOPluginRegistry()->DetectFileFormat(file.c_str(), id));
    importer->SetFileFormat(id);
    // `FailEachAllocation` runs this code repeatedly, and lets a different memory allocation fail each time.
    // If the code sets `FailingAllocation::index` to 0, all later allocations succeed. To save time, only
    // every 7th allocation is tested.
    FailEachAllocation(7, [&] {
        // Only the import should run out of memory. So set `FailingAllocation::index` to 0 until then, and
        // keep its value in `failing`.
        const int64_t failing = std::exchange(FailingAllocation::index, 0);
        KZemScene* scene = KZemScene::Create(manager, "");
        FailingAllocation::index = failing;
        bool isRead = false;
        EXPECT_NO_THROW(isRead = importer->Initialize(file.c_str()) && importer->Import(scene));
        FailingAllocation::index = 0;
        // Either the import reports that it has failed, or it has read the mesh.
        EXPECT_TRUE(!isRead || scene->GetSrcObjectCount(KZemMesh::ClassId) == 1);
        scene->Destroy();
    });
}

}  // namespace zemsdk_vq_infra
