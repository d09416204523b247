#include <cstring>

#include "tests/fileio/record_sink.h"
#include "tests/fileio/records.h"
#include "tests/fileio/scene_bytes.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

namespace {

const std::string kNullRecord(13, '\0');
/// The size in bytes of the footer at the end of a section. The footer starts with the distance to the start
/// of the section, and the version.
constexpr size_t kFooterSize = 144;

bool Open(KZem& file, std::string& scene, bool openMainSection = true)
{
    file.Zem7Support(true);
    return file.ProjectOpen(scene.data(), scene.size(), nullptr, false, openMainSection);
}

void Patch(std::string& bytes, size_t position, uint32_t value)
{
    std::memcpy(&bytes[position], &value, sizeof(value));
}

/// Returns a scene with the number 0 in the main section, and 1 and 2 in two extension sections.
std::string WriteSections(ESceneForm form = eBinaryScene)
{
    const auto write = [](KZem& file) {
        file.FieldWriteI("Number", 0);
        for (const int number : {1, 2}) {
            EXPECT_TRUE(file.ProjectCloseSection());
            EXPECT_TRUE(file.ProjectCreateExtensionSection());
            file.FieldWriteI("Number", number);
        }
    };
    return WriteScene(write, form);
}

}  // namespace

TEST(Framing, ReadsVersionAndByteOrderFromBinaryHeader)
{
    // The header consists of a fixed string, the bytes 00 and 1A, the byte order (01 for big endian), and the
    // version. `#6100` and `>6100` are 32-bit integers, little and big endian.
    const struct {
        const char* header;
        KZem::EError error;
        unsigned int version;  // 6100 is the default if the header is damaged.
    } cases[] = {
        {"'Morvena ZEM Binary  ' 00 1A 00 #6100", KZem::eNoError, 6100},
        {"'morvena zem binary  ' 00 1A 00 #7000", KZem::eNoError, 7000},
        {"'Morvena ZEM Binary  ' 00 1A 01 >7000", KZem::eNoError, 7000},
        {"'Morvena ZEM Binary  ' 00 1A 00 #8000", KZem::eFileVersionNotSupportedYet, 8000},
        {"'Morvena ZEM Binary  ' 00 1A 00 #4294961196", KZem::eFileVersionNotSupportedYet, unsigned(-6100)},
        {"'Morvena ZEM Binary  ' 20 1A 00 #6100", KZem::eFileCorrupted, 6100},
        {"'Morvena ZEM Binarx  ' 00 1A 00 #7000", KZem::eFileCorrupted, 6100},
    };
    for (const auto& c : cases) {
        std::string scene = Bytes(c.header) + kNullRecord;
        KZem file;
        EXPECT_EQ(Open(file, scene), c.error == KZem::eNoError) << c.header;
        EXPECT_EQ(file.GetLastErrorID(), c.error) << c.header;
        EXPECT_EQ(file.GetFileVersionNumber(), c.version) << c.header;
        EXPECT_EQ(file.IsBinary(), c.error != KZem::eFileCorrupted) << c.header;
    }
    // The header must be complete.
    std::string cut = Bytes("'Morvena ZEM Binary  ' 00 1A 00 00");
    KZem file;
    EXPECT_FALSE(Open(file, cut));
}

TEST(Framing, OpensFileWithNullRecordAfterHeaderExtension)
{
    // The record "ZEMHeaderExtension" contains more information about the file. A null record can follow it.
    // If another record comes next, the null record is the end of the header. Otherwise, it is the end of an
    // empty main section.
    for (const bool empty : {false, true}) {
        Records r;
        r.mBytes = Bytes("'Morvena ZEM Binary  ' 00 1A 00 #6100");
        r.Record("ZEMHeaderExtension", {}, [] {}).Null();
        if (!empty) r.Record("Number", [&] { r.Value('I', 5); }).Null();
        r.mBytes += "another program's footer";
        KZem file;
        EXPECT_TRUE(Open(file, r.mBytes)) << empty;
        EXPECT_EQ(file.FieldReadI("Number", -1), empty ? -1 : 5);
    }
}

TEST(Framing, ReadsVersionFromAsciiHeader)
{
    // Version 6.1.0 becomes the number 6100. The number consists of the major version, the last digit of the
    // minor version, and the last two digits of the revision.
    //
    // Some old versions have other numbers: "Trobane 4.5" is 4050, and "Trobane 2.7" is 2001. This applies
    // only to headers with exactly this name and without a revision.
    //
    // The UTF-8 byte order mark `\xEF\xBB\xBF` can precede the header.
    const struct {
        const char* line;
        int version;  // -1 if the file can't be opened.
    } cases[] = {
        {"; ZEM 6.1.0 project file", 6100},        {"; ZEM 7.2.3 Project FILE of somebody", 7203},
        {"; ZEM 5.12.105 project file", 5205},     {"; Trobane 4.5 project file", 4050},
        {"; Trobane 2.7 project file", 2001},      {"; Trobane 3.2 project file", 3200},
        {"; Trobane 4.5.0 project file", 4500},    {"; trobane 4.5 project file", 4500},
        {"; ZEM 9.0.0 project file", -1},          {"; ZEM -6.1.0 project file", -1},
        {"; ZEM 4294967302.1.0 project file", -1}, {"; ZEM 999999999.1.0 project file", -1},
        {"; ZEM 6-1-0 project file", -1},          {"; ZEM 6.1.0 project", -1},
        {"# ZEM 6.1.0 project file", -1},          {"", -1},
        {"\xEF\xBB; ZEM 6.1.0 project file", -1},  {"\xEF\xBB\xBF; ZEM 7.1.0 project file", 7100},
    };
    for (const auto& c : cases) {
        std::string scene = std::string(c.line) + "\nNumber: 5\n";
        KZem file;
        EXPECT_EQ(Open(file, scene), c.version > 0) << c.line;
        if (c.version < 0) continue;
        EXPECT_EQ(int(file.GetFileVersionNumber()), c.version) << c.line;
        EXPECT_EQ(file.ProjectGetCurrentSectionVersion(), c.version);
        EXPECT_EQ(file.FieldReadI("Number", 0), 5) << c.line;
    }
}

TEST(Framing, FindsExtensionSectionsFromLastFooter)
{
    // Each section ends with a footer. The footer of an extension section leads to the start of the section,
    // so the sections are found by going back from the end of the file. `WriteSections` returns a main
    // section with the number 0, and two extension sections with the numbers 1 and 2.
    const std::string whole = WriteSections();
    const size_t last = whole.size() - kFooterSize;
    const auto patched = [&](size_t position, uint32_t value) {
        std::string scene = whole;
        Patch(scene, position, value);
        return scene;
    };
    // The footer at `last` starts with the distance to the start of its section, and the version.
    const struct {
        const char* what;
        std::string scene;
        std::vector<int> numbers;  // The contents of the extension sections that are found.
        int lastVersion;           // The version of the last section.
    } cases[] = {
        {"undamaged", whole, {1, 2}, 6100},
        {"10 more bytes", whole + "0123456789", {1, 2}, 6100},
        {"encrypted, 15 more bytes", WriteSections(eEncryptedScene) + "0123456789ABCDE", {1, 2}, 6100},
        {"no version", patched(last + 4, 0), {1, 2}, 4000},  // The default of extension sections.
        // If the last footer is damaged, only the main section is found.
        {"damaged end of the last footer", patched(whole.size() - 4, 0), {}, 6100},
        {"section starts in the header of the file", patched(last, uint32_t(last - 20)), {}, 6100},
        {"section starts at 0", patched(last, uint32_t(last)), {}, 6100},
        {"section starts before the file", patched(last, 0xFFFFFFF0), {}, 6100},
        {"truncated footer", whole.substr(0, whole.size() - 20), {}, 6100},
    };
    for (const auto& c : cases) {
        std::string scene = c.scene;
        KZem file;
        ASSERT_TRUE(Open(file, scene)) << c.what;
        EXPECT_EQ(file.FieldReadI("Number", -1), 0) << c.what;
        EXPECT_TRUE(file.ProjectCloseSection());
        ASSERT_EQ(file.ProjectGetExtensionSectionCount(), int(c.numbers.size())) << c.what;
        EXPECT_EQ(file.ProjectGetSectionVersion(int(c.numbers.size())), c.lastVersion) << c.what;
        for (size_t i = 0; i < c.numbers.size(); ++i) {
            EXPECT_TRUE(file.ProjectOpenExtensionSection(int(i))) << c.what;
            EXPECT_EQ(file.FieldReadI("Number", -1), c.numbers[i]) << c.what;
            EXPECT_TRUE(file.ProjectCloseSection());
        }
    }
}

TEST(Framing, SectionsAddedToBigEndianFileAreBigEndian)
{
    // The last 16 bytes are the same in all binary files of this library, unless they are encrypted.
    const std::string trailer = WriteSections().substr(WriteSections().size() - 16);
    // A big endian file with an empty main section and its footer, which starts at a multiple of 16 bytes.
    std::string scene = Bytes("'Morvena ZEM Binary  ' 00 1A 01 >6100") + kNullRecord;
    scene.resize((scene.size() + 16) / 16 * 16 + 16);
    scene += Bytes(">0 >6100") + std::string(120, '\0') + trailer;

    const TemporaryFolder folder;
    const std::string path = folder.Write("scene.zem", scene);
    KZem file;
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
    ASSERT_TRUE(file.ProjectCreateExtensionSection());
    file.FieldWriteI("Number", 5);
    ASSERT_TRUE(file.ProjectClose());
    // `WalkRecords` reads the file without the library.
    EXPECT_THAT(WalkRecords(folder.Read("scene.zem")), testing::HasSubstr("Number: I 5\nsection 6100\n"));
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
    ASSERT_TRUE(file.ProjectOpenExtensionSection(0));
    EXPECT_EQ(file.FieldReadI("Number", 0), 5);
}
