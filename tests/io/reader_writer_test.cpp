#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "tests/system/disk_limit.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/memory_file.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/renaming_strategy.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/library_events.h"

using namespace zemsdk_vq_infra;
namespace fs = std::filesystem;

namespace {

class ReaderAndWriter : public ManagerFixture {
protected:
    KZemNode* AddNode(KZemObject* parent, const char* name)
    {
        KZemNode* node = KZemNode::Create(manager, name);
        if (parent) parent->ConnectSrcObject(node);
        return node;
    }
};

}  // namespace

TEST_F(ReaderAndWriter, FileOpenCopiesStreamInMemoryToPrivateTemporaryFile)
{
    // Readers open files by their names. So `FileOpen` copies a stream that isn't on disk to a temporary
    // file, to which only the user has access. `opened` is the name of this file.
    for (const size_t size : {0, 1, 32768, 100000}) {
        std::string content(size, 0);
        for (size_t i = 0; i < size; ++i) content[i] = char(i % 251);
        KMemoryFile stream;
        ASSERT_TRUE(stream.Open(content.data(), size, false));
        // The whole stream is copied, although its position is at the end.
        stream.Seek(kSeekEnd, 0);

        std::string copy;
        {
            PlainReader reader(*manager, 0);
            ASSERT_TRUE(reader.FileOpen(&stream)) << size;
            copy = reader.opened;
            std::ifstream file(copy, std::ios::binary);
            EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(file), {}) == content) << size;
            EXPECT_TRUE(IsPrivate(copy));
        }
        // The copy is deleted together with the reader.
        EXPECT_FALSE(fs::exists(copy));
        EXPECT_TRUE(stream.IsOpened());
    }
}

TEST_F(ReaderAndWriter, FileOpenFailsIfDiskIsTooFullToCopyStream)
{
    // The disk has one byte less than the copy needs. The copy of 100 bytes fits into a buffer, so only
    // closing it fails.
    for (const size_t size : {100, 100000}) {
        std::string content(size, 'x');
        KMemoryFile stream;
        stream.Open(content.data(), size, false);
        PlainReader reader(*manager, 0);
        bool isOpen = true;
        {
            const DiskLimit limit(size - 1);
            isOpen = reader.FileOpen(&stream);
        }
        EXPECT_FALSE(isOpen) << size;
        // The reader hasn't opened the incomplete copy.
        EXPECT_EQ(reader.opened, "");
    }
    // `FileOpen` also fails if the stream is null.
    EXPECT_FALSE(PlainReader(*manager, 0).FileOpen(static_cast<KFile*>(nullptr)));
}

TEST_F(ReaderAndWriter, FileOpenUsesOriginalFileIfStreamIsOnDisk)
{
    const TemporaryFolder folder;
    const std::string path = folder.Write("a.obj", "v");
    KFile stream;
    ASSERT_TRUE(stream.Open(path.c_str(), "rb"));
    {
        PlainReader reader(*manager, 0);
        EXPECT_TRUE(reader.FileOpen(&stream));
        EXPECT_EQ(reader.opened, path);
        // `FileOpen` also accepts a file name with flags. By default, it ignores the flags.
        EXPECT_TRUE(reader.FileOpen("b.obj", KZemReader::eParseForStatistics));
        EXPECT_EQ(reader.opened, "b.obj");
    }
    // The reader deletes only its own copies, and not the original file.
    EXPECT_EQ(folder.Read("a.obj"), "v");
}

TEST_F(ReaderAndWriter, SecondCallOfSetDefaultRenderResolutionIsIgnored)
{
    PlainReader reader(*manager, 0);
    KString camera = "mine", mode;
    double w = -1, h = -1;
    // The resolution hasn't been set yet, so the arguments don't change.
    EXPECT_FALSE(reader.GetDefaultRenderResolution(camera, mode, w, h));
    EXPECT_STREQ(camera, "mine");
    reader.SetDefaultRenderResolution("Front", "HD", 1920, 1080);
    reader.SetDefaultRenderResolution("Back", "PAL", 720, 576);
    EXPECT_TRUE(reader.GetDefaultRenderResolution(camera, mode, w, h));
    EXPECT_STREQ(camera + " " + mode, "Front HD");
    EXPECT_EQ(std::make_pair(w, h), std::make_pair(1920.0, 1080.0));
}

TEST_F(ReaderAndWriter, FileHeaderMarksOnlyFilesThatPluginsHaveWritten)
{
    const TemporaryFolder folder;
    const std::string path = folder / "a.zem";
    // The writer with the id 3 belongs to the library. The library has no writer with the id 10, so this one
    // counts as a plug-in.
    for (const int id : {3, 10}) {
        PlainWriter writer(*manager, id);
        KZem file;
        KZemFileHeaderInfo info;
        ASSERT_TRUE(file.ProjectCreate(path.c_str(), &writer, true, false, &info) && file.ProjectClose());
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false, &info));
        EXPECT_EQ(info.mFlagIOPlugin, id == 10);
    }
}

TEST_F(ReaderAndWriter, DuplicateNodeNamesAndNodeNamesWithSpacesAreListed)
{
    KZemNode* root = AddNode(nullptr, "the root");
    PlainReader reader(*manager, 0);
    PlainWriter writer(*manager, 0);
    KZemNode* first = AddNode(root, "B");
    AddNode(first, "A");
    AddNode(first, "a");
    // Names are case-sensitive, so "A" and "a" are different. The branch of "B" has no names with spaces.
    KString message = "Names:";
    EXPECT_TRUE(reader.CheckDuplicateNodeNames(root, message));
    EXPECT_TRUE(writer.CheckSpaceInNodeNameRecursive(first, message));
    EXPECT_STREQ(message, "Names:");

    AddNode(AddNode(first, "A"), "x\ty");
    for (const char* name : {"B", "A", "z\n"}) AddNode(root, name);
    // Both functions append the names to the message, in the order of the tree. `CheckDuplicateNodeNames`
    // appends each duplicate name only once. For the writer, a tab and a line break count as spaces too.
    EXPECT_FALSE(reader.CheckDuplicateNodeNames(root, message));
    EXPECT_STREQ(message, "Names:\n    A\n    B");
    message = "";
    EXPECT_FALSE(writer.CheckSpaceInNodeNameRecursive(root, message));
    EXPECT_STREQ(message, "\n    the root\n    x\ty\n    z\n");
}

TEST_F(ReaderAndWriter, FindRootNodeReturnsFirstSelectedNodeBeforeTreeBranches)
{
    // `FindRootNode` starts at the root node, and descends as long as each node has only one child. It
    // returns the first selected node on this path.
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* root = scene->GetRootNode();
    PlainWriter writer(*manager, 0);
    root->SetSelected(true);
    KZemNode* a = AddNode(root, "A");
    KZemNode* b = AddNode(a, "B");
    // The root node of the scene doesn't count.
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);
    b->SetSelected(true);
    EXPECT_EQ(writer.FindRootNode(*scene), b);
    a->SetSelected(true);
    EXPECT_EQ(writer.FindRootNode(*scene), a);
    // Now the tree branches at the root node.
    AddNode(root, "C");
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);
}

TEST(IOEvents, EventTypesWithSameNameHaveSameId)
{
    // Store the ids of nine event types of the library.
    std::map<std::string, int> ids;
    const auto add = [&](const kzemevents::KZemEventBase& event) {
        ids[event.GetEventName()] = event.GetTypeId();
    };
    add(KZemEventPreImport(nullptr));
    add(KZemEventPostImport(nullptr));
    add(KZemEventPreExport(nullptr));
    add(KZemEventPostExport(nullptr));
    add(KZemEventReferencedDocument());
    add(KZemEventPopulateSystemLibrary(nullptr));
    add(KZemEventUpdateSystemLibrary(nullptr));
    add(KZemEventWriteLocalization(nullptr));
    add(KZemEventMapAssetFileToAssetObject(""));
    EXPECT_EQ(ids.size(), 9u);

    // A plug-in can declare its own type for an event of the library. This type has the same id as the event
    // "KZemEventPostExport". The ids of the other eight are different.
    struct Twin : kzemevents::KZemEvent<Twin> {
        static const char* ZemEventName() { return "KZemEventPostExport"; }
    };
    for (const auto& [name, id] : ids) EXPECT_EQ(id == Twin::GetStaticTypeId(), name == Twin::ZemEventName());
}

TEST(RenamingStrategy, NoPrefixNameReturnsPartAfterFirstDoubleColon)
{
    const std::string longName(1000, 'n');
    const std::pair<std::string, std::string> cases[] = {
        {"Model::Cube", "Cube"}, {"Cube", "Cube"}, {"a::b::c", "b::c"},
        {"a:b", "a:b"},          {"a::", ""},      {"a::" + longName, longName},
    };
    for (const auto& [name, bare] : cases) EXPECT_EQ(KZemRenamingStrategy::NoPrefixName(name.c_str()), bare);
    // The argument can be the result of an earlier call.
    EXPECT_STREQ(KZemRenamingStrategy::NoPrefixName(KZemRenamingStrategy::NoPrefixName("a::b::c")), "c");
}
