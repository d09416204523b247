#include "tests/fileio/everything.h"
#include "tests/fileio/scene_bytes.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/fileio/file_header_info.h"

using namespace zemsdk_vq_infra;

TEST(SceneFile, AllWrittenContentIsReadBackFromBinaryEncryptedAndAsciiFiles)
{
    // `WriteEverything` writes values and records of every kind, and `ExpectEverything` reads and checks
    // them.
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    const std::string media = folder.Write("maps/skin.png", std::string(600000, 'x'));
    for (const ESceneForm form : {eBinaryScene, eEncryptedScene, eAsciiScene}) {
        for (const bool compress : {false, true}) {
            KZemFileHeaderInfo info;
            info.mFileVersion = 7000;
            KZem file;
            file.Zem7Support(true);
            file.CompressArrays(compress);
            const bool binary = form != eAsciiScene;
            ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, binary, form == eEncryptedScene, &info));
            // `WritePassword`, `FieldWriteEmbeddedFile` and extension sections need a binary file.
            EXPECT_EQ(file.WritePassword("sesame"), binary);
            WriteEverything(file);
            file.FieldWriteBegin("Content");
            EXPECT_EQ(file.FieldWriteEmbeddedFile(media.c_str(), ""), binary);
            file.FieldWriteEnd();
            if (binary) {
                EXPECT_TRUE(file.ProjectCloseSection());
                EXPECT_TRUE(file.ProjectCreateExtensionSection());
                WriteEverything(file);
            }
            ASSERT_TRUE(file.ProjectClose()) << file.GetLastErrorString();
            // `WalkRecords` parses the file with a Python program that doesn't use the library. The record
            // "NodeId" contains the encrypted password.
            const std::string walked = WalkRecords(folder.Read("scene.zem"), form == eEncryptedScene);
            EXPECT_EQ(walked.find("\nNodeId: S ") != walked.npos, binary);
            EXPECT_EQ(walked.find("\nContent: R b'" + folder.Read("maps/skin.png") + "'\n") != walked.npos,
                      binary);

            ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr)) << file.GetLastErrorString();
            // A file without a password accepts any password.
            EXPECT_EQ(file.CheckPassword("open"), !binary);
            EXPECT_TRUE(file.CheckPassword("sesame"));
            ExpectEverything(file);
            if (binary) {
                // The embedded file is extracted to the folder "scene.zmf".
                KString name = "skin.png", relativeName;
                ASSERT_TRUE(file.FieldReadBegin("Content"));
                EXPECT_TRUE(file.FieldReadEmbeddedFile(name, relativeName));
                EXPECT_EQ(folder.Read("scene.zmf/skin.png"), folder.Read("maps/skin.png"));
                // The extension section also contains the records of `WriteEverything`.
                EXPECT_TRUE(file.ProjectCloseSection());
                ASSERT_TRUE(file.ProjectOpenExtensionSection(0));
                ExpectEverything(file);
            }
            EXPECT_TRUE(file.ProjectClose());
        }
    }
}

TEST(SceneFile, ReadsRecordsWithSeveralArraysAndWithAll256Characters)
{
    KZemFileHeaderInfo info;
    info.mFileVersion = 7000;
    // The record "Arrays" contains an array, a single number and another array. The record "Characters"
    // contains each possible value of a `char`.
    for (const ESceneForm form : {eBinaryScene, eAsciiScene}) {
        std::string scene = WriteScene(
            [](KZem& file) {
                const int numbers[] = {1, 2, 3, 4};
                file.FieldWriteBegin("Arrays");
                file.FieldWriteArrayI(2, numbers);
                file.FieldWriteI(5);
                file.FieldWriteArrayI(2, numbers + 2);
                file.FieldWriteEnd();
                file.FieldWriteBegin("Characters");
                for (int c = -128; c < 128; ++c) file.FieldWriteCH(char(c));
                file.FieldWriteEnd();
            },
            form, &info);
        KZem file;
        file.Zem7Support(true);
        ASSERT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr));
        ASSERT_TRUE(file.FieldReadBegin("Arrays"));
        int count = 0;
        EXPECT_EQ(file.FieldReadArrayI(count)[1], 2);
        EXPECT_EQ(file.FieldReadI(), 5);
        EXPECT_EQ(file.FieldReadArrayI(count)[1], 4);
        ASSERT_TRUE(file.FieldReadBegin("Characters"));
        for (int c = -128; c < 128; ++c) EXPECT_EQ(file.FieldReadCH(), char(c)) << "form " << form;
    }
}

TEST(SceneFile, IndependentParserFindsAllRecordsInBinaryFiles)
{
    // `WalkRecords` parses the file with a Python program that doesn't use the library. So this test also
    // finds faults that the library's reader wouldn't notice.
    //
    // These are the records that `WriteEverything` writes, as the parser prints them. In `I 1`, the letter is
    // the type code, and 1 is the value. Unsigned numbers are stored with the type codes of signed ones, so
    // they are printed as signed numbers. `i*3` is an array with 3 items, and `packed` marks a compressed
    // array. The last line contains the version of the section.
    const std::string records = R"(B: I 1
Byte: Z -5
UByte: Z -6
Short: Y -30000
UShort: Y -5536
I: I -2000000000
UI: I -294967296
LL: L -9223372036854775808
ULL: L 9223372036854775807
F: F -0.15625
D: D 1e-300
CH: C b'"'
C: S b'Cube\x00\x01Model'
S: S b'a "{text}": 1,\r\n@5; \xc3\xbc'
R: R b'\x00\x01\xff'
T: L -46186158000
TS: L 1, L 2
3D: D 0.1, D 0.2, D 0.3
4D: D 0.1, D 0.2, D 0.3, D 0.4
Dn: D 0.1, D 0.2, D 0.3, D 0.4, D 0.5
3F: F 0.5, F 0.25, F 0.125
4F: F 0.5, F 0.25, F 0.125, F 4.0
Fn: F 0.5, F 0.25, F 0.125, F 4.0, F 5.0
Mixed: values: I 5, S b'text', S b'', D 0.5
Model: S b'Cube\x00\x01Model'
  Type: S b'Mesh'
  Point: I 0
    Next: I 1
  Point: I 1
    Next: I 2
  Point: I 2
    Next: I 3
  Empty
ArraySBytes: c*0
ArrayBytes: c*0
ArrayShort: h*0
ArrayUShort: h*0
ArrayI: i*0
ArrayUI: i*0
ArrayF: f*0
ArrayD: d*0
ArrayLL: l*0
ArrayULL: l*0
ArrayB: b*0
ArraySBytes: c*3 -8 0 8
ArrayBytes: c*3 -8 0 8
ArrayShort: h*3 -1800 0 1800
ArrayUShort: h*3 -1800 0 1800
ArrayI: i*3 -84281096 0 84281096
ArrayUI: i*3 -84281096 0 84281096
ArrayF: f*3 -0.25 0.0 0.25
ArrayD: d*3 -0.25 0.0 0.25
ArrayLL: l*3 -72623859790382856 0 72623859790382856
ArrayULL: l*3 -72623859790382856 0 72623859790382856
ArrayB: b*3 True False False
ArraySBytes: c*1500 packed -8 0 ... -48
ArrayBytes: c*1500 packed -8 0 ... -48
ArrayShort: h*1500 packed -1800 0 ... 9424
ArrayUShort: h*1500 packed -1800 0 ... 9424
ArrayI: i*1500 packed -84281096 0 ... 1699030224
ArrayUI: i*1500 packed -84281096 0 ... 1699030224
ArrayF: f*1500 packed -0.25 0.0 ... 374.5
ArrayD: d*1500 packed -0.25 0.0 ... 374.5
ArrayLL: l*1500 packed -72623859790382856 0 ... -1889922476263791408
ArrayULL: l*1500 packed -72623859790382856 0 ... -1889922476263791408
ArrayB: b*1500 packed True False ... False
section 7000
)";
    KZemFileHeaderInfo info;
    info.mFileVersion = 7000;
    for (const bool encrypted : {false, true}) {
        const std::string scene = WriteScene(
            [](KZem& file) {
                file.CompressArrays(true);
                WriteEverything(file);
                EXPECT_TRUE(file.ProjectCloseSection());
                EXPECT_TRUE(file.ProjectCreateExtensionSection());
                WriteEverything(file);
            },
            encrypted ? eEncryptedScene : eBinaryScene, &info);
        // The file has two sections with these records. Each section starts with some records that the
        // library adds: the first is "FileId", and the last is "Creator".
        const std::string section = "\nCreator: S b'ZEM SDK/ZEM Plugins build '\n" + records;
        const std::string text = WalkRecords(scene, encrypted);
        EXPECT_THAT(text, testing::HasSubstr(section + "FileId: "));
        EXPECT_THAT(text, testing::EndsWith(section));
    }
}

TEST(SceneFile, IndependentParserFindsRecordsInAsciiFiles)
{
    // `WalkRecords` parses the file with a Python program that doesn't use the library. So this test also
    // finds faults that the library's reader wouldn't notice.
    //
    // These are some of the records that `WriteEverything` writes, as the parser prints them. `*1500` is an
    // array with 1500 items, of which only the first two and the last are printed.
    const std::string values = R"(
B: 1
Byte: -5
UByte: 250
Short: -30000
UShort: 60000
I: -2000000000
UI: 4000000000
LL: -9223372036854775808
ULL: 9223372036854775807
F: -0.15625
D: 1e-300
CH: &quot;
C: b'Model::Cube'
S: b'a "{text}": 1,\r\n@5; \xc3\xbc'
R: b'\x00\x01\xff'
T: -46186158000
TS: 1 2
)";
    const std::string blocks = R"(
Mixed: values: 5 b'text' b'' 0.5
Model: b'Model::Cube'
  Type: b'Mesh'
  Point: 0
    Next: 1
)";
    const std::string arrays = R"(
ArraySBytes: *1500 -8 0 ... -48
ArrayBytes: *1500 248 0 ... 208
ArrayShort: *1500 -1800 0 ... 9424
ArrayUShort: *1500 63736 0 ... 9424
ArrayI: *1500 -84281096 0 ... 1699030224
ArrayUI: *1500 4210686200 0 ... 1699030224
ArrayF: *1500 -0.25 0 ... 374.5
ArrayD: *1500 -0.25 0 ... 374.5
ArrayLL: *1500 -72623859790382856 0 ... -1889922476263791408
ArrayULL: *1500 18374120213919168760 0 ... 16556821597445760208
ArrayB: *1500 1 0 ... 0
)";
    KZemFileHeaderInfo info;
    info.mFileVersion = 7000;
    const std::string text = WalkRecords(WriteScene(WriteEverything, eAsciiScene, &info));
    for (const std::string& part : {values, blocks, arrays}) EXPECT_THAT(text, testing::HasSubstr(part));
}
