#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump.h"

#include <cstdlib>
#include <regex>

#include "tests/system/disk_limit.h"
#include "tests/zemioplugins/wxs/database_fixture.h"

namespace database_fixture {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

/// Removes the six zeros after the decimal point of whole numbers.
std::string Short(const std::string& text)
{
    static const std::regex zeros("\\.000000");
    return std::regex_replace(text, zeros, "");
}

Bytes OneKey(const Bytes& value)
{
    return Word(0x1a) + Dword(0) + Dword(0) + Dword(1) + Dword(7) + Word(0) + value;
}

class WxsDump : public DatabaseTest {
protected:
    ~WxsDump() override { SetDumpLevelwxs(WXS_DUMP_ELEMENTS); }

    chunkwxs* LoadChunk(const Bytes& chunk) { return Load(Chunk(M3DMAGIC, chunk))->topchunk->children; }

    std::string DataLines(chunkwxs* chunk)
    {
        return Short(
            Printed(DumpChunkDatawxs, chunk, 0).substr(Printed(DumpChunkHeaderwxs, chunk, 0).size()));
    }
};

TEST_F(WxsDump, DumpFunctionsIndentTheirLinesByDepth)
{
    EXPECT_STREQ(IndentStringwxs(-1), "");
    // Each level adds three characters, "|  ". After 14 levels, the indentation doesn't grow.
    EXPECT_EQ(std::strlen(IndentStringwxs(15)), 42u);

    // An M3DMAGIC chunk with two children. `first`, `second` and `third` are the printed headers of these
    // three chunks.
    chunkwxs* top = Load(Chunk(M3DMAGIC, Chunk(M3D_VERSION, Dword(3)) + Chunk(MDATA)))->topchunk;
    const std::string first = "\nChunk M3DMAGIC (4d4dH) \nLength is 22 (16H) \n";
    const std::string second = "\n|  Chunk M3D_VERSION (2H) \n|  Length is 10 (aH) \n";
    const std::string third = "\n|  Chunk MDATA (3d3dH) \n|  Length is 6 (6H) \n";
    EXPECT_EQ(Printed(DumpChunkDatawxs, top, 0), first + second + "|  Version 3\n" + third);
    // The version was read from the file for printing, but isn't kept in memory.
    EXPECT_EQ(top->children->data, nullptr);
    // The checksum of a chunk is the sum of its 16-bit words in the file.
    EXPECT_EQ(Printed(DumpChunkChecksumswxs, top, 0), first + "Checksum Of 35509\n" + second +
                                                          "|  Checksum Of 15\n" + third +
                                                          "|  Checksum Of 15683\n");
    // The level WXS_DUMP_HEADERS leaves out the records of chunks, such as the version.
    SetDumpLevelwxs(WXS_DUMP_HEADERS);
    EXPECT_EQ(Printed(DumpChunkDatawxs, top, 0), first + second + third);

    // A key has five values, and its flags select which of them are printed. Here, they don't select the two
    // values 9. The last argument is the depth, 2.
    const keyheaderwxs key = {10, WXS_KEY_TENSION | WXS_KEY_BIAS | WXS_KEY_EASE_FROM, 0.5f, 9, -1, 9, 2};
    EXPECT_EQ(Printed(DumpKeyHeaderwxs, &key, 2), "|  |  Frame 10, Tens 0.50, Bias -1.00, Ease from 2.00\n");
}

TEST_F(WxsDump, DumpChunkDataPrintsRecordsOfChunksAsText)
{
    // What is printed for the track header and the key that `OneKey` adds before a value.
    const std::string track = "1 Keys, 1a Flags.\nFrame 7\n";
    // `record` is the data of a chunk, and `lines` the text that is printed for it. `withoutElements` is the
    // shorter text at the level WXS_DUMP_DATA, which leaves out array items and the names of node flags. It
    // is empty if both texts are the same.
    const struct {
        ulongwxs tag;
        Bytes record;
        std::string lines, withoutElements = "";
    } cases[] = {
        {INT_PERCENTAGE, Word(-5), "Percentage of -5%\n"},
        {COLOR_24, "\xff\x02\x03", "Color R: 255,G: 2,B: 3\n"},
        {MESH_COLOR, "\xc8", "Color index of 200\n"},
        {NAMED_OBJECT, Text("%s%n"), "Name: %s%n\n"},  // Names aren't format strings.
        {LAYER_FOG, Floats({1, 2, 3}) + Dword(0x100002),
         "Fog Z range is 1 to 2.\nFog density is 3.\nFog type of 100002.\n"},
        {VIEW_LEFT, Floats({9, 1, 2, 3}), "Target at 1, 2, 3\nView width of 9\n"},
        {POINT_ARRAY, Word(1) + Floats({1, 2, 3}), "1 Vertices\nVertex 0 at 1, 2, 3\n", "1 Vertices\n"},
        {FACE_ARRAY, Word(1) + Word(4) + Word(5) + Word(6) + Word(15),
         "1 Faces\nFace 0 vertices 4, 5, 6 and flag f\n", "1 Faces\n"},
        {DL_LOCAL_SHADOW2, Floats({1, 2}) + Word(512),
         "Shadow bias of 1\nShadow filter of 2\nShadow map size of 512\n"},
        {N_CAMERA, Floats({1, 2, 3, 4, 5, 6, 7, 8}),
         "Camera at 1, 2, 3\nTarget at 4, 5, 6\nBank angle of 7 and a foc of 8\n"},
        {MAT_MAP_TILING, Word(0), "Map flags of NONE\n"},
        {MAT_MAP_TILING, Word(0x211), "Map flags of TEX_DECAL TEX_NOWRAP TEX_RGB_TINT\n"},
        {NODE_HDR, Text("a") + Word(0x8020) + Word(0x80) + Word(-1),
         "Object name: a\nFlags 1: 8020\nATKEY2\nATKEYFLAGS\nNODE_CALC_PATH\nFlags 2: 80\nNODE_MORPH_OB\nNo "
         "Parent\n",
         "Object name: a\nFlags 1: 8020\nFlags 2: 80\nNo Parent\n"},
        {BOUNDBOX, Floats({1, 2, 3, 4, 5, 6}), "Minimum at 1, 2, 3\nMaximum at 4, 5, 6\n"},
        {SCL_TRACK_TAG, OneKey(Floats({1, 2, 3})), track + "Scale of 1, 2, 3\n"},
        {ROT_TRACK_TAG, OneKey(Floats({1, 2, 3, 4})), track + "Rotation of 1\nAxis of 2, 3, 4\n"},
        {HOT_TRACK_TAG, OneKey(Floats({4})), track + "Hotspot angle of 4\n"},
        {MORPH_TRACK_TAG, OneKey(Text("smile")), track + "Morph to smile\n"},
        {HIDE_TRACK_TAG, OneKey(""), track},
        {0x7777, "unknown", ""},  // Records of unknown chunks aren't printed.
    };
    for (const auto& c : cases) {
        chunkwxs* chunk = LoadChunk(Chunk(c.tag, c.record));
        SetDumpLevelwxs(WXS_DUMP_ELEMENTS);
        EXPECT_EQ(DataLines(chunk), c.lines);
        SetDumpLevelwxs(WXS_DUMP_DATA);
        EXPECT_EQ(DataLines(chunk), c.withoutElements.empty() ? c.lines : c.withoutElements);
    }
}

TEST_F(WxsDump, DumpChunkDataPrintsEveryTagEvenWithoutRecord)
{
    for (ulongwxs tag = 0; tag <= 0xFFFF; ++tag) {
        chunkwxs* chunk = nullptr;
        InitChunkAswxs(&chunk, tag);
        // The chunk has no record yet, so only its header is printed.
        const std::string header = Printed(DumpChunkDatawxs, chunk, 0);
        // Adds a record filled with zeros. The address sanitizer detects if printing reads beyond its end.
        InitChunkDatawxs(chunk);
        const std::string text = Printed(DumpChunkDatawxs, chunk, 0);
        ReleaseChunkwxs(&chunk);
        ASSERT_THAT(text, StartsWith(header));
        ASSERT_THAT(text, Not(HasSubstr("(null)")));
        ASSERT_EQ(text.back(), '\n') << text;
    }
}

TEST_F(WxsDump, DumpAndPrintFunctionsReportErrors)
{
    // The POINT_ARRAY claims 900 points, but contains none. Printing stops after its header, so the MDATA
    // chunk isn't printed.
    chunkwxs* top = Load(Chunk(M3DMAGIC, Chunk(POINT_ARRAY, Word(900)) + Chunk(MDATA)))->topchunk;
    EXPECT_THAT(Printed(DumpChunkDatawxs, top, 0), EndsWith("Length is 8 (8H) \n"));
    EXPECT_THAT(TakeErrors(), testing::Contains(ERR_READING_FILE));

    {
        const FullFile full;
        FILE* file = std::fopen(full.Name().c_str(), "w");
        ASSERT_NE(file, nullptr);
        std::setbuf(file, nullptr);
        DumpChunkDatawxs(file, top, 0);
        std::fclose(file);
    }
    EXPECT_EQ(TakeErrors(), Codes{ERR_WRITING_FILE});

    // Null arguments cause an error and print nothing.
    EXPECT_EQ(Printed(PrintMeshwxs, nullptr) + Printed(PrintMaterialwxs, nullptr) +
                  Printed(DumpChunkDatawxs, nullptr, 0),
              "");
    EXPECT_EQ(TakeErrors(), Codes(3, ERR_INVALID_ARG));
}

TEST_F(WxsDump, PrintMaterialPrintsSettingsAndSkipsMapsWithoutFileName)
{
    materialwxs material = {};
    std::strcpy(material.name, "Brass");
    material.diffuse = {1, 2, 3};
    material.shading = WXS_SHADING_METAL;
    // The text for a material without maps. `Short` removes the zeros after the decimal point: 1.000000
    // becomes 1.
    const std::string plain =
        "Materialswxs structure contents:\n\nName: Brass\nAmbient: r: 0, g: 0, b: 0\nDiffuse: r: 1, g: 2, b: "
        "3\n"
        "Specular: r: 0, g: 0, b: 0\nShininess: 0 Shininess Strength: 0\nNot using blur, but its set to 0\n"
        "Transparency: 0\nNot using transparency falloff, but is set to 0\nShading Style: Metal\n"
        "Subtractive Transparency\n";
    EXPECT_EQ(Short(Printed(PrintMaterialwxs, &material)), plain);

    // Adds an automatic reflection map, and two maps with file names.
    material.useauto = material.flatmirror = 1;
    std::strcpy(material.reflect.name, "SKY");
    std::strcpy(material.bump.name, "DENTS");
    material.bump.percent = 2;
    material.bump.tiling = WXS_DECAL;
    material.bump.source = 77;  // Unknown, so no name is printed for it.
    const std::string map = Short(Printed(PrintTexMapwxs, &material.bump));
    EXPECT_THAT(map,
                StartsWith("   Name: DENTS\n   Strength: 2\n   Tiling: Decal\n   Pyramidal Map Filtering\n"));
    EXPECT_EQ(Short(Printed(PrintMaterialwxs, &material)),
              plain +
                  "Cubic Reflection Mapping Parameters: \n\n   Flags: [Flat Mirror]\n   Map size: 0\n   Nth "
                  "frame: 0\n"
                  "Reflection map contents:\n   Name: SKY\nBump map contents:\n" +
                  map + "   R3 Bump of 2\n");
}

TEST_F(WxsDump, PrintsMeshAsTextAndAsSourceCode)
{
    pointwxs points[] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    ulongwxs smoothing[] = {3, 4, 0x80000000};
    ushortwxs faces[] = {0, 2};
    objmatwxs groups[] = {{"Brass", 2, faces}, {"a\"\\\n", 0, nullptr}};
    meshwxs mesh = {};
    std::strcpy(mesh.name, "box");
    mesh.isvislofter = mesh.isfrozen = 1;
    mesh.nvertices = mesh.nfaces = 3;
    mesh.vertexarray = points;
    mesh.smootharray = smoothing;
    mesh.locmatrix[10] = 5;
    // A smoothing group is listed only if it has a face that belongs to no other group. The groups of a face
    // are bits: 3 means 0 and 1, 4 means 2, and 0x80000000 means 31. So 0 and 1 are missing.
    // `Short` removes the zeros after the decimal point.
    EXPECT_EQ(
        Short(Printed(PrintMeshwxs, &mesh)),
        "Meshwxs structure contents:\n\nName: box\nObject Flags: vislofter isfrozen\nNumber of vertices: 3\n"
        "Number of texture coords: 0\nMesh Matrix:\n[0] 0 [1] 0 [2] 0\n[3] 0 [4] 0 [5] 0\n[6] 0 [7] 0 [8] 0\n"
        "[9] 0 [10] 5 [11] 0\nNumber of faces: 3\nMesh Color: 0\nNo materials assigned to mesh.\n"
        "Smooth groups assigned to mesh: 2 31 \n");

    mesh.nmats = 2;
    mesh.matarray = groups;
    // The source code defines a variable for each array. The names of the variables start with the last
    // argument, "my". Special characters in the names of materials are escaped.
    const std::string source = Short(Printed(PrintMeshAsSourcewxs, &mesh, "my"));
    EXPECT_THAT(source, StartsWith("pointwxs myverts[3] = {\n   {1, 2, 3}, {4, 5, 6},\n   {7, 8, 9}\n};\n\n"
                                   "ulongwxs mysmooth[3] = {\n   0x3, 0x4, 0x80000000\n};\n\n"
                                   "ushortwxs myfal0[2] = {\n   0, 2\n};\n\n"
                                   "objmatwxs mymats[2] = {\n   {\"Brass\", 2, myfal0}\n"
                                   "   {\"a\\\"\\\\\\012\", 0, NULL}\n};\n\n"
                                   "meshwxs my = {\n   {'m', 'y'}, /* name */\n   0, /* ishidden */\n"));
    EXPECT_THAT(source, HasSubstr("   NULL, /* facearray */\n   mysmooth, /* smootharray */\n"));
    EXPECT_THAT(source, EndsWith("   \"\", /* procname */\n};\n"));
}

}  // namespace
}  // namespace database_fixture
