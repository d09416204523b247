#include <algorithm>
#include <cstdlib>

#include "tests/zemioplugins/wxs/chunk_fixture.h"
#include "tests/zemioplugins/wxs/short_heap.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/memory.h"

namespace chunk_test {
namespace {

using WxsChunkData = ChunkFixture;

/// Returns bytes with the values 1, 2, 3 and so on.
std::string Filler(size_t size)
{
    std::string bytes;
    while (bytes.size() < size) bytes += static_cast<char>(bytes.size() + 1);
    return bytes;
}

std::string Track(const std::string& value)
{
    return Bytes(ushortwxs{3}, 4, 5, 2) + Bytes(0, ushortwxs{0}) + value +
           Bytes(9, ushortwxs{0x12}, 1.f, 2.f) + value;
}

std::vector<std::pair<ulongwxs, std::string>> EveryKindOfRecord()
{
    const std::string two = Bytes(ushortwxs{2});
    return {
        {MESH_COLOR, Filler(1)},
        {NODE_ID, Filler(2)},
        {COLOR_24, Filler(3)},
        {KFCURTIME, Filler(4)},
        {PIVOT, Filler(12)},
        {LIN_COLOR_F, Filler(12)},
        {DISTANCE_CUE, Filler(16)},
        {LAYER_FOG, Filler(16)},
        {VIEW_BACK, Filler(16)},
        {VIEW_USER, Filler(28)},
        {VIEWPORT_LAYOUT, Filler(14)},
        {VIEWPORT_SIZE, Filler(8)},
        {VIEWPORT_DATA_3, Filler(38) + "cam" + std::string(8, '\0')},
        {KFSEG, Filler(8)},
        {KFHDR, two + std::string(512, 'f') + '\0' + Filler(4)},
        {MESH_MATRIX, Filler(48)},
        {MESH_TEXTURE_INFO, Filler(86)},
        {DL_SPOTLIGHT, Filler(20)},
        {DL_LOCAL_SHADOW2, Filler(10)},
        {N_CAMERA, Filler(32)},
        {CAM_RANGES, Filler(8)},
        {MAT_ACUBIC, Filler(12)},
        {BOUNDBOX, Filler(24)},
        {DL_EXCLUDE, Filler(10) + '\0'},
        {MAT_MAPNAME, Filler(12) + '\0'},
        {MAT_NAME, Filler(16) + '\0'},
        {XDATA_STRING, Filler(200) + '\0'},
        {NODE_HDR, "n\0"s + Filler(6)},
        {MSH_BOXMAP, "a\0b\0c\0\0e\0f\0"s},
        {POINT_ARRAY, two + Filler(24)},
        {POINT_FLAG_ARRAY, two + Filler(4)},
        {FACE_ARRAY, two + Filler(16)},
        {TEX_VERTS, two + Filler(16)},
        {TEX_VERTS, Bytes(ushortwxs{0})},
        {SMOOTH_GROUP, Filler(12)},
        {MSH_MAT_GROUP, "m\0"s + two + Filler(4)},
        {PROC_DATA, Filler(5)},
        {MAT_SXP_BUMP_DATA, ""},
        {C_MSCALE, Filler(4)},
        {USE_FOG, ""},
        {POS_TRACK_TAG, Track(Filler(12))},
        {ROT_TRACK_TAG, Track(Filler(16))},
        {COL_TRACK_TAG, Track(Filler(12))},
        {FOV_TRACK_TAG, Track(Filler(4))},
        {MORPH_TRACK_TAG, Track(Filler(10) + '\0')},
        {HIDE_TRACK_TAG, Track("")},
    };
}

TEST_F(WxsChunkData, CopiedChunkDataDoesNotNeedSourceChunkOrItsFile)
{
    // `EveryKindOfRecord` returns tags of chunks, each with an example of the content.
    for (const auto& [tag, content] : EveryKindOfRecord()) {
        const Tree copy(Make(tag));
        CopyChunkDatawxs(Load(Chunk(tag, content)).get(), copy.get());
        // The source chunk no longer exists. Close its file too.
        ReleaseAllFileswxs();
        EXPECT_EQ(Save(copy), Chunk(tag, content)) << ChunkTagToStringwxs(tag);
        EXPECT_EQ(TakeErrors(), Codes{}) << ChunkTagToStringwxs(tag);
    }
}

TEST_F(WxsChunkData, ReadChunkDataReturnsRecordWithFieldsOfChunk)
{
    // The data of a chunk is called its record. `read` loads a chunk with the given tag and content, and
    // returns its record.
    Tree tree;
    const auto read = [&](ulongwxs tag, const std::string& content) {
        tree = Load(Chunk(tag, content));
        return ReadChunkDatawxs(tree.get());
    };
    // In files, the width comes before the target. VIEW_USER chunks contain three angles between them.
    const auto* view =
        static_cast<userviewdatawxs*>(read(VIEW_USER, Bytes(100.f, 4.f, 5.f, 6.f, 1.f, 2.f, 3.f)));
    EXPECT_EQ(Bytes(view->target, view->width, view->bankangle), Bytes(1.f, 2.f, 3.f, 100.f, 6.f));
    const auto* top = static_cast<viewdatawxs*>(read(VIEW_TOP, Bytes(100.f, 1.f, 2.f, 3.f)));
    EXPECT_EQ(Bytes(top->target, top->width), Bytes(1.f, 2.f, 3.f, 100.f));
    const auto* map =
        static_cast<meshmapwxs*>(read(MESH_TEXTURE_INFO, Bytes(ushortwxs{2}, 7.f) + Filler(76) + Bytes(8.f)));
    EXPECT_EQ(Bytes(map->maptype, map->tilex, map->ch), Bytes(ushortwxs{2}, 7.f, 8.f));
    // The chunk contains three numbers. The last byte, "x", isn't a complete number.
    const auto* masks = static_cast<arraydatawxs<ulongwxs>*>(read(SMOOTH_GROUP, Bytes(1, 2, 4) + "x"));
    ASSERT_EQ(masks->count, 3);
    EXPECT_EQ(masks->items[2], 4u);
    // `Track` returns a track with two keys. Here, the value of each key is the name "box". The second key
    // also has the value 2 for `easefrom`.
    const auto* morph = static_cast<trackdatawxs*>(read(MORPH_TRACK_TAG, Track("box\0"s)));
    EXPECT_EQ(morph->keys[1].easefrom, 2.f);
    EXPECT_STREQ(static_cast<kfmorphkeywxs*>(morph->values)[1], "box");
}

TEST_F(WxsChunkData, CountOfNullArrayIsWrittenAsZero)
{
    // The record contains a name and an array of faces. The array is null, although its count is 3. The file
    // contains an empty name and the count 0.
    const Tree group(Make(MSH_MAT_GROUP));
    static_cast<matgroupdatawxs*>(InitChunkDatawxs(group.get()))->faces.count = 3;
    EXPECT_EQ(Save(group), Chunk(MSH_MAT_GROUP, "\0\0\0"s));
}

TEST_F(WxsChunkData, ReadChunkDataRejectsTooLongRecordsWithoutLargeAllocations)
{
    // In a damaged file, a record can be longer than its chunk, its chunk can be longer than the file, and a
    // name can be longer than its limit. The claimed size can be huge, so it must not be allocated.
    //
    // `Header` returns a chunk header with the given length, and `Filler` returns the given number of bytes.
    const std::string manyKeys = Bytes(ushortwxs{0}, 0, 0, 0x7FFFFFF);
    const std::string cases[] = {
        // Two points need 24 bytes, but the chunk has only 23. The last 9 bytes are after the chunk.
        Chunk(POINT_ARRAY, Bytes(ushortwxs{2}) + Filler(23)) + Filler(9),
        // Chunks that are longer than the file.
        Header(TEX_VERTS, 1 << 30) + Bytes(ushortwxs{0xFFFF}),
        Header(SMOOTH_GROUP, 100000),
        Header(C_MSCALE, 1 << 30),
        Header(PROC_DATA, 1 << 30),
        Header(XDATA_STRING, 1 << 30) + "abc",
        // More keys than the file can contain.
        Chunk(HIDE_TRACK_TAG, manyKeys),
        Header(POS_TRACK_TAG, 0xFFFFFFFF) + manyKeys,
        // The flags of the key require another value, which is missing.
        Chunk(HIDE_TRACK_TAG, Bytes(ushortwxs{0}, 0, 0, 1, 0, ushortwxs{1})) + Filler(9),
        // Names with more than 10 characters.
        Chunk(MORPH_TRACK_TAG, Track(Filler(11) + '\0')),
        Chunk(DL_EXCLUDE, Filler(11) + '\0'),
    };
    for (const std::string& bytes : cases) {
        const Tree tree = Load(bytes);
        // Allows 100 allocations, and records the size of the largest.
        const ShortHeap heap(100);
        // A second attempt fails too.
        for (int attempt = 0; attempt < 2; ++attempt) {
            EXPECT_EQ(ReadChunkDatawxs(tree.get()), nullptr);
            EXPECT_EQ(TakeErrors(), Codes{ERR_READING_FILE}) << ChunkTagToStringwxs(tree->tag);
        }
        EXPECT_LT(ShortHeap::sLargest, 100u) << ChunkTagToStringwxs(tree->tag);
    }
}

TEST_F(WxsChunkData, CopyChunkDataReportsLackOfMemoryAndKeepsSourceIntact)
{
    // `EveryKindOfRecord` returns tags of chunks, each with an example of the content.
    for (const auto& [tag, content] : EveryKindOfRecord()) {
        Codes errors = {ERR_NO_MEM};
        // Allow one more allocation in each round, until the copy succeeds.
        for (size_t blocks = 0; !errors.empty(); ++blocks) {
            const Tree tree = Load(Chunk(tag, content));
            const Tree copy(Make(tag));
            {
                const ShortHeap heap(blocks);
                CopyChunkDatawxs(tree.get(), copy.get());
            }
            errors = TakeErrors();
            EXPECT_EQ(errors, Codes(errors.size(), ERR_NO_MEM));
            // After a failure, the source can still be saved. After a success, the copy is complete.
            ASSERT_EQ(Save(errors.empty() ? copy : tree), Chunk(tag, content)) << ChunkTagToStringwxs(tag);
            ReleaseAllFileswxs();
        }
    }
}

TEST_F(WxsChunkData, ReadChunkDataSetsErrorOfReaderIfThereIsNoMemoryForArray)
{
    // A program that reads files can set `readererrorwxs` to be informed about errors.
    const Tree tree = Load(Chunk(POINT_ARRAY, Bytes(ushortwxs{1}) + Filler(12)));
    KError error;
    readererrorwxs = &error;
    {
        // Enough memory for the record, but not for its array.
        const ShortHeap heap(1);
        ReadChunkDatawxs(tree.get());
    }
    readererrorwxs = nullptr;
    // The id 10 means that the data of a chunk can't be read.
    EXPECT_EQ(error.GetLastErrorID(), 10);
    EXPECT_EQ(static_cast<arraydatawxs<pointwxs>*>(tree->data)->count, 0);
    EXPECT_EQ(TakeErrors(), Codes{ERR_NO_MEM});
}

}  // namespace
}  // namespace chunk_test
