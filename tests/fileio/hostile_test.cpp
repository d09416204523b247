#include "tests/fileio/hostile.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "tests/fileio/records.h"
#include "tests/fileio/scene_bytes.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/field_list.h"

using namespace zemsdk_vq_infra;

#ifdef __SANITIZE_ADDRESS__
/// Limits the memory, so that a test fails if a damaged file makes the library allocate too much.
extern "C" __attribute__((visibility("default"), used)) const char* __asan_default_options()
{
    return "hard_rss_limit_mb=6000:max_allocation_size_mb=1000:allocator_may_return_null=1";
}
#endif

namespace {

size_t gLargestRequest = 0;

/// Records the size of the largest memory block that the library requests.
class MemoryWatch {
public:
    MemoryWatch()
    {
        gLargestRequest = 0;
        SetMallocHandler([](size_t size) {
            gLargestRequest = std::max(gLargestRequest, size);
            return std::malloc(size);
        });
        SetReallocHandler([](void* block, size_t size) {
            gLargestRequest = std::max(gLargestRequest, size);
            return std::realloc(block, size);
        });
    }
    ~MemoryWatch()
    {
        SetMallocHandler(std::malloc);
        SetReallocHandler(std::realloc);
    }
    size_t GetLargestRequest() const { return gLargestRequest; }
};

/// Returns a scene with many kinds of values. The scene is small, so that tests can damage each of its bytes.
std::string MakeScene(ESceneForm form, bool extension)
{
    KZemFileHeaderInfo info;
    info.mFileVersion = 7000;
    return WriteScene(
        [=](KZem& file) {
            file.CompressArrays(true);
            file.WritePassword("password");
            file.FieldWriteBegin("Values");
            file.FieldWriteI(-5);
            file.FieldWriteShort(6);
            file.FieldWriteByte(7);
            file.FieldWriteLL(8);
            file.FieldWriteCH('x');
            file.FieldWriteF(0.5f);
            file.FieldWriteD(0.25);
            file.FieldWriteC("Model::Cube");
            file.FieldWriteR("raw", 3);
            file.FieldWriteEnd();
            file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
            const std::vector<double> numbers(200, 0.5);
            for (const int count : {3, 200}) {
                file.FieldWriteBegin("Array");
                file.FieldWriteArrayD(count, numbers.data());
                file.FieldWriteEnd();
            }
            file.FieldWriteObjectEnd();
            if (!extension) return;
            EXPECT_TRUE(file.ProjectCloseSection());
            EXPECT_TRUE(file.ProjectCreateExtensionSection());
            file.FieldWriteI("Last", 1);
        },
        form, &info);
}

/// All memory blocks that the library requests for a small file must be smaller than this. The limit is much
/// larger than the file, because compressed arrays need more memory than space in the file.
constexpr size_t kMaxRequest = 4 * 1024 * 1024;

}  // namespace

TEST(HostileFiles, DamagedNumbersCauseNoCrashOrLargeAllocation)
{
    // Replaces the four bytes at each position with several wrong numbers, and reads all values of the scene.
    // Meanwhile, the library must not request a memory block of 4 MB (`kMaxRequest`) or more.
    for (const ESceneForm form : {eBinaryScene, eEncryptedScene, eAsciiScene}) {
        const std::string scene = MakeScene(form, form != eAsciiScene);
        ASSERT_EQ(ReadAll(scene).GetError(), KZem::eNoError);
        const MemoryWatch watch;
        ForEachWrongNumber(scene, [](const std::string& damaged) {
            const ReadAll read(damaged);
            EXPECT_TRUE(read.IsOpened() || read.GetError() != KZem::eNoError);
        });
        EXPECT_LT(watch.GetLargestRequest(), kMaxRequest);
    }
}

TEST(HostileFiles, DamagedCharactersCauseNoCrashOrLargeAllocation)
{
    // Replaces each character of an ASCII scene with several others, such as braces and quotes, and reads all
    // values of the scene. Meanwhile, the library must not request a memory block of 4 MB (`kMaxRequest`) or
    // more.
    const MemoryWatch watch;
    ForEachWrongCharacter(MakeScene(eAsciiScene, false), [](const std::string& damaged) {
        const ReadAll read(damaged);
        EXPECT_TRUE(read.IsOpened() || read.GetError() != KZem::eNoError);
    });
    EXPECT_LT(watch.GetLargestRequest(), kMaxRequest);
}

TEST(HostileFiles, TruncatedBinaryFileIsReadCompletelyOrReportsError)
{
    for (const ESceneForm form : {eBinaryScene, eEncryptedScene}) {
        const std::string scene = MakeScene(form, false);
        const uint64_t whole = ReadAll(scene).GetDigest();  // A hash of all values.
        for (size_t length = 0; length < scene.size(); ++length) {
            const ReadAll read(scene.substr(0, length));
            EXPECT_TRUE(read.GetError() != KZem::eNoError || read.GetDigest() == whole) << length;
        }
    }
}

TEST(HostileFiles, TruncatedExtensionSectionDoesntAffectMainSection)
{
    // The second scene also has an extension section, which follows the main section.
    const std::string main = MakeScene(eBinaryScene, false);
    const std::string scene = MakeScene(eBinaryScene, true);
    // A hash of all values in the main section.
    const uint64_t digest = ReadAll(scene.substr(0, main.size())).GetDigest();
    for (size_t length = main.size(); length < scene.size(); ++length) {
        const ReadAll read(scene.substr(0, length));
        EXPECT_EQ(read.GetError(), KZem::eNoError) << length;
        EXPECT_EQ(read.GetDigest(), digest) << length;
    }
}

TEST(HostileFiles, AsciiFileTruncatedInsideBlockReportsError)
{
    const std::string scene = MakeScene(eAsciiScene, false);
    const size_t block = scene.find("Model: ");
    for (size_t length = 0; length < scene.size(); ++length) {
        const ReadAll read(scene.substr(0, length));
        // Whether the text ends inside the block of the record "Model".
        if (length > scene.find('{', block) && length < scene.rfind('}')) {
            EXPECT_EQ(read.GetError(), KZem::eFileCorrupted) << length;
        }
    }
}

TEST(HostileFiles, DamagedNumbersInLargeSectionCauseNoCrash)
{
    // In a large section, large values are read from the file only when they are needed. So damage their
    // headers and the bytes after them.
    Records r;
    // The positions to damage.
    std::set<size_t> positions;
    // Adds the positions of the next 30 bytes.
    const auto addPositions = [&] {
        for (size_t i = 0; i < 30; ++i) positions.insert(r.mBytes.size() + i);
    };
    std::vector<double> numbers(5000);
    for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = std::sqrt(double(i));
    r.Record("A", [&] {
        addPositions();
        r.Value('I', 1).Text(std::string(20000, 't'));
        addPositions();
        r.Array('d', numbers);
        addPositions();
        r.Array('d', numbers, true);
        addPositions();
        r.Raw(std::string(20000, 'r'));
    });
    addPositions();
    r.Record("B", {}, [&] { r.Record("C", [&] { r.Value('I', 2); }); });
    addPositions();
    // This record makes the section large.
    r.Record("Padding", [&] { r.Raw(std::string(5'000'000, 'p')); }).Null();
    positions.insert({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});

    std::string bytes = r.mBytes;
    // Reads each value of the record "A" as several types, and the nested records.
    const auto readAll = [&bytes] {
        KChainedFile file;
        file.Open(bytes.data(), bytes.size(), false);
        KZemFieldList list(&file, 0, int64_t(bytes.size()), true, false);
        const bool parsed = list.Parse();
        int size = 0;
        for (int i = 0; i < list.GetFieldCount(); ++i) {
            KZemFieldInstance& record = *list.GetField(i)->GetInstance(0);
            for (int value = 0; value < record.GetValueCount() && record.GetValueType(0) == 'I'; ++value) {
                EXPECT_LE(std::strlen(record.GetValueC(value, false)), 20000u);
                record.GetValueR(value, false, &size);
                record.GetValueLL(value, false);
                record.GetValueArray<double>(value, false);
            }
            KZemFieldList* block = list.CreateChildFieldList(record);
            if (block) block->Parse();
        }
        return parsed;
    };
    EXPECT_TRUE(readAll());
    // Write wrong numbers to each position, read the section, and restore the bytes.
    for (const size_t position : positions) {
        for (const uint32_t number : {0u, 1u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu, uint32_t(position)}) {
            bytes.replace(position, 4, r.Number(number));
            readAll();
            bytes.replace(position, 4, r.mBytes, position, 4);
        }
    }
}
