#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "tests/attributes/manager_fixture.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/collection.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/shader_dependency.h"
#include "zemfilesdk/shading/binding/binding_table.h"

using namespace zemsdk_vq_infra;

namespace {

using Strings = std::vector<std::string>;

class ShaderDependency : public ManagerFixture {
protected:
    ShaderDependency() { processor->mRootProcessPath.Set((folder / "out/").c_str()); }

    KZemBindingTable* AddTable(const std::string& files)
    {
        KZemBindingTable* table = KZemBindingTable::Create(tables, "table");
        table->mDescAbsoluteURL.Set(zemURI(files.c_str()));
        return table;
    }

    /// Returns the file names of the copies. The copies of the table's own files come first, and `named` is
    /// their number. The names after them are sorted.
    Strings GetCopies(const KZemBindingTable* table, size_t named = 1) const
    {
        Strings names;
        const zemURI urls = table->mDescAbsoluteURL.Get();
        for (size_t i = 0; i < urls.GetNumberOfURIs(); ++i) {
            const std::string uri = urls.GetURI(i).Buffer();
            names.push_back(uri.substr(uri.rfind('/') + 1));
        }
        std::sort(names.begin() + std::ptrdiff_t(std::min(named, names.size())), names.end());
        return names;
    }

    TemporaryFolder folder;
    KZemCollection* tables = KZemCollection::Create(manager, "tables");
    KZemProcessorShaderDependency* processor = KZemProcessorShaderDependency::Create(manager, "");
};

TEST_F(ShaderDependency, IncludeDirectivesInCopiesReferToOtherCopies)
{
    // Shader files and the files that they include are copied to one folder. If two files have the same name,
    // the second copy gets a number. So "common.h" is the copy of "in/x/common.h", and "common1.h" is the
    // copy of "in/common.h".
    const std::string main =
        folder.Write("in/main.fx",
                     "#include <x/common.h>\n  #include\t\"common.h\"\n#include \"common.h\"\nmain #include");
    folder.Write("in/x/common.h", "x #include \"deep/part.h\"\n");
    folder.Write("in/common.h", "plain");
    // This file includes "in/common.h", because the folder of "main.fx" is searched first.
    folder.Write("in/x/deep/part.h", "part #include \"common.h\"");
    const std::string second = folder.Write("other/main.fx", "second");
    KZemBindingTable* table = AddTable(main + "|" + second);
    KZemObject::Create(tables, "no table");
    EXPECT_TRUE(processor->ProcessCollection(tables));
    EXPECT_EQ(GetCopies(table, 2), (Strings{"main.fx", "main1.fx", "common.h", "common1.h", "part.h"}));
    EXPECT_EQ(folder.Read("out/main.fx"),
              "#include \"common.h\"\n  #include \"common1.h\"\n#include \"common1.h\"\nmain #include");
    EXPECT_EQ(folder.Read("out/common.h"), "x #include \"part.h\"\n");
    EXPECT_EQ(folder.Read("out/common1.h"), "plain");
    EXPECT_EQ(folder.Read("out/part.h"), "part #include \"common1.h\"");
    EXPECT_EQ(folder.Read("out/main1.fx"), "second");
}

TEST_F(ShaderDependency, ProcessObjectFailsAndKeepsUrlIfFileCannotBeCopied)
{
    const std::string good = folder.Write("good.fx", "good");
    folder.Write("empty.h");
    folder.Write("unknown.fx", "#include \"good.fx\"\n#include \"nowhere.h\"");
    folder.Write("includes-empty.fx", "#include \"empty.h\"");
    folder.Write("large.fx", "#include \"good.fx\"" + std::string(0x500000, ' '));
    const EndlessFile endless;
    // `isGood` is true if the files can be copied. The binding table then refers to the copies.
    const struct {
        std::string files;
        bool isGood;
    } cases[] = {
        {"", false},
        {folder / "missing.fx", false},
        {good + "|" + folder / "missing.fx", false},
        {endless.Name(), false},
        // This file includes an empty file, which can't be copied.
        {folder / "includes-empty.fx", false},
        // Copied without changes, because an included file is missing.
        {folder / "unknown.fx", true},
        // Copied without changes, because the file is larger than 5 MB.
        {folder / "large.fx", true},
        {good, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.files);
        KZemBindingTable* table = AddTable(c.files);
        EXPECT_EQ(processor->ProcessObject(table), c.isGood);
        const bool isKept = std::string(table->mDescAbsoluteURL.Get().ConvertToFileName()) == c.files;
        EXPECT_EQ(isKept, !c.isGood);
    }
    EXPECT_EQ(folder.Read("out/unknown.fx"), folder.Read("unknown.fx"));
    EXPECT_EQ(folder.Read("out/large.fx"), folder.Read("large.fx"));
    // The collection contains all these tables, and some of them fail.
    EXPECT_FALSE(processor->ProcessCollection(tables));
}

TEST_F(ShaderDependency, CyclicChainOf200IncludesIsCopied)
{
    // Each file includes the next one, and the last file includes the first.
    constexpr int kDepth = 200;
    for (int i = 0; i < kDepth; ++i) {
        folder.Write("in/" + std::to_string(i) + ".h",
                     "#include <" + std::to_string((i + 1) % kDepth) + ".h>");
    }
    KZemBindingTable* table = AddTable(folder / "in/0.h");
    EXPECT_TRUE(processor->ProcessObject(table));
    EXPECT_EQ(GetCopies(table).size(), size_t(kDepth));
    EXPECT_EQ(folder.Read("out/" + std::to_string(kDepth - 1) + ".h"), "#include \"0.h\"");
}

TEST_F(ShaderDependency, CleanupOnDestroyDeletesOnlyCreatedFilesAndFolders)
{
    const std::string file = folder.Write("main.fx", "main");
    folder.Write("present/main.fx", "present");
    // `folder` is the folder for the copies. Only "present" exists before the file is copied. `cleansUp` is
    // the value of the option. The last two values say whether the folder and the copy still exist after the
    // processor was destroyed.
    const struct {
        const char* folder;
        bool cleansUp, folderStays, copyStays;
    } cases[] = {
        {"present/", true, true, false},
        {"made/", true, false, false},
        {"above/made", true, false, false},
        {"kept/", false, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.folder);
        // The folder "present" already contains a "main.fx", so the copy gets a number.
        const std::string copy =
            std::string(c.folder) + (c.folder == cases[0].folder ? "main1.fx" : "/main.fx");
        auto* maker = KZemProcessorShaderDependency::Create(manager, "");
        maker->mRootProcessPath.Set((folder / c.folder).c_str());
        maker->mCleanupOnDestroy.Set(c.cleansUp);
        EXPECT_TRUE(maker->ProcessObject(AddTable(file)));
        EXPECT_EQ(folder.Read(copy), "main");
        // Destroying a clone doesn't delete the copy.
        for (const auto type : {KZemObject::eDeepClone, KZemObject::eReferenceClone}) {
            maker->TypedClone(nullptr, type)->Destroy();
            EXPECT_TRUE(folder.Has(copy));
        }
        maker->Destroy();
        EXPECT_EQ(folder.Has(c.folder), c.folderStays);
        EXPECT_EQ(folder.Has(copy), c.copyStays);
    }
    EXPECT_EQ(folder.Read("present/main.fx"), "present");
}

TEST_F(ShaderDependency, TemporaryFolderIsPrivateAndDeletedWithProcessor)
{
    // Without a path, the processor creates a temporary folder.
    processor->mRootProcessPath.Set("");
    EXPECT_TRUE(processor->ProcessObject(AddTable(folder.Write("main.fx", "main"))));
    const std::string path = processor->mRootProcessPath.Get().Buffer();
    EXPECT_TRUE(IsPrivate(path));
    // The clone has to create its own folder, because the original deletes this one.
    EXPECT_TRUE(processor->TypedClone(nullptr, KZemObject::eDeepClone)->mRootProcessPath.Get().IsEmpty());
    processor->Destroy();
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(ShaderDependency, ProcessorFromSceneFileDoesNotDeleteExistingFolder)
{
    // When a processor is destroyed, it deletes the folder that it has created for its copies. A malicious
    // scene file could contain a processor that refers to a folder of the user instead.
    folder.Write("out/thesis.txt", "years");
    KZemScene* scene = KZemScene::Create(manager, "scene");
    processor->SetName("evil");
    scene->ConnectSrcObject(processor);
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    const std::string path = folder / "scene.zem";
    ASSERT_TRUE(exporter->Initialize(path.c_str()));
    exporter->SetFileFormat(
        manager->GetIOPluginRegistry()->FindWriterIDByDescription("ZEM 7.0 ascii (*.zem)"));
    ASSERT_TRUE(exporter->Export(scene));
    scene->Clear();
    // The writer doesn't store the class of the processor, but a malicious file can contain it.
    std::string file = folder.Read("scene.zem");
    const std::string kind = "\"evil\", \"\"";
    ASSERT_NE(file.find(kind), file.npos);
    folder.Write("scene.zem",
                 file.replace(file.find(kind), kind.size(), "\"evil\", \"KZemProcessorShaderDependency\""));

    KZemImporter* importer = KZemImporter::Create(manager, "");
    ASSERT_TRUE(importer->Initialize(path.c_str()) && importer->Import(scene));
    const auto* read = KZemCheckedCast<KZemProcessorShaderDependency>(
        scene->GetSrcObject(KZemProcessorShaderDependency::ClassId));
    ASSERT_NE(read, nullptr);
    EXPECT_EQ(std::string(read->mRootProcessPath.Get().Buffer()), folder / "out/");
    manager->Destroy();
    manager = nullptr;
    EXPECT_EQ(folder.Read("out/thesis.txt"), "years");
}

}  // namespace
