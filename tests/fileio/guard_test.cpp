#include "tests/fileio/scene_bytes.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/crc_file.h"

using namespace zemsdk_vq_infra;

TEST(Guard, CheckPasswordUnlocksSectionUntilItIsClosed)
{
    std::string longest;
    for (int i = 1; i < 256; ++i) longest += char(i);
    for (const std::string& password : {std::string("open::sesame"), std::string(), longest}) {
        std::string scene = WriteScene([&](KZem& file) {
            // A section can have only one password, which can't be in a block.
            EXPECT_FALSE(file.WritePassword(nullptr));
            file.FieldWriteBegin("Block");
            file.FieldWriteBlockBegin();
            EXPECT_FALSE(file.WritePassword("nobody would find it here"));
            file.FieldWriteBlockEnd();
            file.FieldWriteEnd();
            EXPECT_TRUE(file.WritePassword(password.c_str()));
            EXPECT_FALSE(file.WritePassword("another"));
            EXPECT_TRUE(file.CheckPassword(password.c_str()));
        });
        // The password isn't readable in the file.
        EXPECT_TRUE(password.empty() || scene.find(password) == std::string::npos);
        KZem file;
        ASSERT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr));
        // When the section is opened again, it needs the password again.
        for (int opening = 0; opening < 2; ++opening) {
            EXPECT_TRUE(file.IsPasswordProtected());
            EXPECT_FALSE(file.CheckPassword((password + "x").c_str()));
            EXPECT_TRUE(file.CheckPassword(password.c_str()));
            EXPECT_TRUE(file.CheckPassword("whatever"));  // Already unlocked.
            EXPECT_FALSE(file.IsPasswordProtected());
            EXPECT_TRUE(file.ProjectCloseSection());
            EXPECT_TRUE(file.ProjectOpenMainSection());
        }
    }
}

TEST(Guard, ScenesSavedByEarlierVersionOfLibraryCanStillBeOpened)
{
    // The stored scenes have a password, the number 0 in the main section, and 1 in an extension section.
    for (const char* name : {"binary.zem", "encrypted.zem"}) {
        std::string scene = ReadStoredScene(name);
        KZem file;
        ASSERT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr)) << name;
        EXPECT_TRUE(file.IsPasswordProtected());
        EXPECT_TRUE(file.CheckPassword("Sesame, open::5"));
        EXPECT_EQ(file.FieldReadI("Number", -1), 0);
        EXPECT_TRUE(file.ProjectCloseSection());
        ASSERT_TRUE(file.ProjectOpenExtensionSection(0)) << name;
        EXPECT_EQ(file.FieldReadI("Number", -1), 1);
    }
}

TEST(Guard, CheckPasswordSucceedsIfSceneHasNoPassword)
{
    for (const ESceneForm form : {eBinaryScene, eAsciiScene}) {
        // ASCII scenes can't have a password.
        std::string scene = WriteScene(
            [&](KZem& file) { EXPECT_TRUE(form == eBinaryScene || !file.WritePassword("sesame")); }, form);
        KZem file;
        ASSERT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr));
        EXPECT_FALSE(file.IsPasswordProtected());
        EXPECT_TRUE(file.CheckPassword(nullptr));
    }
}

TEST(Guard, RejectsSceneIfIdOrStampDoesntMatchCreationTime)
{
    // A scene contains its creation time, and two values that are calculated from this time: an id, and a
    // stamp of 16 bytes after the last record. If a value is missing or doesn't match, the scene is damaged.
    const std::string whole = WriteScene([](KZem&) {});
    const size_t numbers = whole.size() - 144;
    // Zeros follow the stamp, and then the footer, which starts at `numbers`.
    const size_t stamp = whole.find_last_not_of('\0', numbers - 1) - 15;
    const size_t id = whole.find("FileId") + 6 + 5;
    const size_t time = whole.find("CreationTime", id) + 12 + 5;

    // Changes the bytes at these positions. `id - 6` and `time - 6` are the last characters in the names of
    // the two records. If such a character is changed, the library doesn't find the record.
    const auto changed = [](std::string scene, std::initializer_list<size_t> positions) {
        for (const size_t position : positions) scene[position] ^= 1;
        return scene;
    };
    const struct {
        const char* what;
        std::string scene;
        bool opens;
    } cases[] = {
        {"undamaged", whole, true},
        {"wrong stamp", changed(whole, {stamp + 3}), false},
        {"wrong id", changed(whole, {id + 3}), false},
        {"wrong time", changed(whole, {time + 3}), false},
        {"no id", changed(whole, {id - 6}), false},
        {"no time", changed(whole, {time - 6}), false},
        {"neither id nor time", changed(whole, {id - 6, time - 6}), false},
        {"damaged id", changed(whole, {id - 4}), false},  // Changes the length of the id.
        // The last byte is changed, so the footer seems to be from another program. The value of the stamp is
        // then ignored, because other programs can calculate it differently.
        {"other program, wrong stamp", changed(whole, {whole.size() - 1, stamp + 3}), true},
        {"other program, no id", changed(whole, {whole.size() - 1, id - 6}), false},
        {"other program, neither id nor time", changed(whole, {whole.size() - 1, id - 6, time - 6}), true},
        // The scene ends inside the stamp.
        {"truncated stamp", changed(whole, {id + 3}).substr(0, stamp + 10), false},
    };
    for (const auto& c : cases) {
        std::string scene = c.scene;
        KZem file;
        EXPECT_EQ(file.ProjectOpen(scene.data(), scene.size(), nullptr), c.opens) << c.what;
        EXPECT_EQ(file.GetLastErrorID(), c.opens ? KZem::eNoError : KZem::eFileCorrupted) << c.what;
    }
}

TEST(Guard, ChecksumOfEncryptedFileIsCheckedOnlyIfRequested)
{
    // The last argument in these calls of `ProjectOpen` requests the check.
    std::string scene = WriteScene([](KZem& file) { file.FieldWriteI("Number", 5); }, eEncryptedScene);
    EXPECT_EQ(scene.find("Number"), std::string::npos);
    KZem file;
    EXPECT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr, false));
    EXPECT_TRUE(file.IsEncrypted());
    EXPECT_EQ(file.FieldReadI("Number", 0), 5);
    // The scene has no checksum yet.
    EXPECT_FALSE(file.ProjectOpen(scene.data(), scene.size(), nullptr, true));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eWrongCrc);

    const TemporaryFolder folder;
    const std::string path = folder.Write("scene.zem", scene);
    KChainedFile base;
    ASSERT_TRUE(base.Open(path.c_str(), "r+b"));
    ASSERT_TRUE(KCrcFile(0, &base, KChainedFile::eWrite, false).Close());  // Appends the checksum.
    EXPECT_TRUE(file.ProjectOpen(path.c_str(), nullptr, true));
    EXPECT_EQ(file.FieldReadI("Number", 0), 5);
}

TEST(Guard, OpensSceneWithAdditionalPaddingBeforeFooter)
{
    std::string scene = WriteScene([](KZem& file) { file.FieldWriteI("Number", 5); });
    // Other programs can write more zeros before the footer than this library.
    constexpr size_t kFooterSize = 144;
    scene.insert(scene.size() - kFooterSize, 16, '\0');
    KZem file;
    ASSERT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr));
    EXPECT_EQ(file.FieldReadI("Number", 0), 5);
}

TEST(Guard, EncryptedSceneWithDamagedHeaderIsNotReadAsEmpty)
{
    // The header specifies whether the scene is encrypted. Change one bit of the header at a time, up to its
    // last record, "OtherFlags".
    const std::string whole = WriteScene([](KZem& file) { file.FieldWriteI("Number", 5); }, eEncryptedScene);
    const size_t header = whole.find("OtherFlags");
    ASSERT_NE(header, std::string::npos);
    for (size_t bit = 0; bit < 8 * header; ++bit) {
        std::string scene = whole;
        scene[bit / 8] = char(scene[bit / 8] ^ 1 << bit % 8);
        KZem file;
        const bool isOpen = file.ProjectOpen(scene.data(), scene.size(), nullptr);
        // Either the file is rejected, or its content is found.
        ASSERT_EQ(file.FieldReadI("Number", 0), isOpen ? 5 : 0) << "bit " << bit;
    }
}

TEST(Guard, ProjectOpenNeverLosesContentSilentlyIfOneReadFails)
{
    /// A file that returns no data for a single read. `failing` is the number of this read, starting with 1.
    class FailingFile : public KFile {
    public:
        explicit FailingFile(int failing) : mLeft(failing) {}
        uint64_t Read(void* buffer, uint64_t count) override
        {
            return --mLeft == 0 ? 0 : KFile::Read(buffer, count);
        }
        int mLeft;
    };

    const TemporaryFolder folder;
    for (const ESceneForm form : {eBinaryScene, eEncryptedScene, eAsciiScene}) {
        const std::string path =
            folder.Write("scene.zem", WriteScene([](KZem& file) { file.FieldWriteI("Number", 5); }, form));
        bool hasFailed = true;
        for (int failing = 1; hasFailed; ++failing) {
            FailingFile stream(failing);
            ASSERT_TRUE(stream.Open(path.c_str(), "rb"));
            KZem file;
            const bool isOpen = file.ProjectOpen(&stream, nullptr);
            // Either the file is rejected, or its content is found.
            EXPECT_EQ(file.FieldReadI("Number", 0), isOpen ? 5 : 0)
                << "form " << form << ", read " << failing;
            // Stop when `failing` is greater than the number of reads.
            hasFailed = stream.mLeft <= 0;
        }
    }
}
