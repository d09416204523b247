#include "zemfilesdk/zemioplugins/wxs/wxsftk/extended_data.h"

#include "tests/zemioplugins/wxs/database_fixture.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory.h"

namespace database_fixture {
namespace {

using WxsExtendedData = DatabaseTest;

Bytes Content(const std::string& appName, const std::string& value)
{
    return Chunk(XDATA_APPNAME, Text(appName)) + Chunk(XDATA_STRING, Text(value));
}

Bytes SceneWith(const std::vector<Bytes>& contents)
{
    Bytes entries;
    for (const Bytes& content : contents) entries += Chunk(XDATA_ENTRY, content);
    return Scene(Object("box", Chunk(N_TRI_OBJECT, entries.empty() ? "" : Chunk(XDATA_SECTION, entries))),
                 "");
}

chunkwxs* Box(databasewxs* database)
{
    chunkwxs* object = nullptr;
    FindNamedObjectwxs(database, "box", &object);
    return object;
}

Bytes Take(xdataentrywxs* entry)
{
    if (entry == nullptr) return "none";
    const Bytes bytes(entry->data, entry->data + entry->size);
    Freewxs(entry->data);
    Freewxs(entry);
    return bytes;
}

chunkwxs* EntryOfChunks(const char* appName, const char* value)
{
    chunkwxs* entry = nullptr;
    InitChunkAswxs(&entry, XDATA_ENTRY);
    for (const ulongwxs tag : {XDATA_APPNAME, XDATA_STRING}) {
        chunkwxs* child = nullptr;
        static_cast<textdatawxs*>(InitChunkAndDatawxs(&child, tag))->text =
            StrDupwxs(tag == XDATA_APPNAME ? appName : value);
        AddChildwxs(entry, child);
    }
    return entry;
}

chunkwxs* EntryOfBytes(const char* appName, const char* value)
{
    const Bytes bytes = Content(appName, value);
    chunkwxs* entry = nullptr;
    auto* block = static_cast<blockdatawxs*>(InitChunkAndDatawxs(&entry, XDATA_ENTRY));
    *block = {ulongwxs(bytes.size()), static_cast<ubytewxs*>(Mallocwxs(bytes.size()))};
    std::memcpy(block->data, bytes.data(), bytes.size());
    return entry;
}

TEST_F(WxsExtendedData, EntriesAreListedAndFoundByIndexOrApplicationName)
{
    // Applications can add entries with their own data to a mesh. `Content` returns an entry that starts with
    // the name of its application. The second and the fourth entry have no such name.
    const std::vector<Bytes> contents = {Content("A", "one"), "foreign bytes", Content("B", "two") + "tail",
                                         ""};
    databasewxs* database = Load(SceneWith(contents));
    EXPECT_EQ(GetObjectXDataCountwxs(database, "box"), 4u);
    EXPECT_EQ(GetObjectXDataCountwxs(database, "other"), 0u);

    namelistwxs* names = nullptr;
    chunklistwxs* entries = nullptr;
    GetXDataAppNameListwxs(Box(database), &names);
    GetXDataAppChunkListwxs(Box(database), &entries);
    // Entries without an XDATA_APPNAME chunk are listed with an empty name.
    EXPECT_EQ(Names(names->list, names->list + names->count), (Names{"A", "", "B", ""}));
    chunkwxs* third = nullptr;
    GetXDataEntryChunkByIndexwxs(Box(database), 2, &third);
    EXPECT_EQ(entries->list[2].chunk, third);
    EXPECT_STREQ(entries->list[2].name, "B");
    ReleaseNameListwxs(&names);
    ReleaseChunkListwxs(&entries);

    // `Take` returns the bytes of an entry, or "none" if no entry was found.
    xdataentrywxs* data = nullptr;
    for (ulongwxs i = 0; i <= contents.size(); ++i) {
        GetObjectXDataByIndexwxs(database, "box", i, &data);
        EXPECT_EQ(Take(data), i < contents.size() ? contents[i] : "none");
    }
    // Names are case-sensitive, and entries without a name can't be found by name.
    for (const std::string name : {"B", "b", ""}) {
        GetObjectXDataByAppNamewxs(database, "box", name.c_str(), &data);
        EXPECT_EQ(Take(data), name == "B" ? contents[2] : "none");
    }
    // Reading the entries hasn't changed them.
    EXPECT_EQ(Save(database), SceneWith(contents));
}

TEST_F(WxsExtendedData, PutXDataEntryReplacesEntryOfTheSameApplication)
{
    // The content of an entry can consist of chunks or of a block of bytes.
    for (const auto make : {EntryOfChunks, EntryOfBytes}) {
        databasewxs* database = Load(SceneWith({}));
        PutXDataEntrywxs(Box(database), "A", make("A", "old"));
        PutXDataEntrywxs(Box(database), "B", make("B", "two"));
        chunkwxs* entry = make("A", "new");
        PutXDataEntrywxs(Box(database), "A", entry);
        PutXDataEntrywxs(Box(database), "A", entry);  // Already there, so nothing changes.
        xdataentrywxs* data = nullptr;
        GetXDataByAppNamewxs(Box(database), "A", &data);
        EXPECT_EQ(Take(data), Content("A", "new"));
        EXPECT_EQ(Save(database), SceneWith({Content("B", "two"), Content("A", "new")}));

        // An entry that was loaded from a file is replaced too.
        database = Load(Save(database));
        PutXDataEntrywxs(Box(database), "B", make("B", "newer"));
        EXPECT_EQ(Save(database), SceneWith({Content("A", "new"), Content("B", "newer")}));
    }
}

TEST_F(WxsExtendedData, FailedPutLeavesEntryToCallerAndFailedGetReturnsNull)
{
    // The object "box" has no mesh to which the entry could be added.
    chunkwxs* entry = EntryOfChunks("A", "one");
    PutXDataEntrywxs(Box(Load(Scene(Object("box", ""), ""))), "A", entry);
    EXPECT_EQ(TakeErrors(), (Codes{ERR_INVALID_ARG, ERR_PUT_FAILED}));
    ReleaseChunkwxs(&entry);  // The caller still owns the entry.

    // A failed get also replaces a pointer that wasn't null before.
    xdataentrywxs stale = {};
    xdataentrywxs* data = &stale;
    GetXDataByIndexwxs(nullptr, 0, &data);
    EXPECT_EQ(TakeErrors(), Codes{ERR_INVALID_ARG});
    EXPECT_EQ(data, nullptr);

    // The file is closed before the entry has been read.
    chunkwxs* box = Box(Load(SceneWith({Content("A", "one")})));
    ReleaseAllFileswxs();
    GetXDataByIndexwxs(box, 0, &data);
    EXPECT_THAT(TakeErrors(), testing::Contains(ERR_READING_FILE));
    EXPECT_EQ(data, nullptr);
}

}  // namespace
}  // namespace database_fixture
