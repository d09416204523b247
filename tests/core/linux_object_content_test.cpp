// Tests that need /proc and `fork`.

#include <filesystem>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/core/object_content_fixture.h"
#include "tests/system/environment.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

TEST_F(ObjectContent, IsStoredInPrivateTemporaryFileWithoutName)
{
    const TemporaryFolder folder;
    const TemporaryFilesIn place(folder.Path());
    // Counts the open temporary files, and checks that only the current user has access to them. Each file is
    // deleted as soon as it is open, so the folder must look empty. But the system still lists open files
    // with their old names, which start with "tolp".
    const auto countFiles = [&] {
        int count = 0;
        for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
            std::error_code closed;
            const std::string target = std::filesystem::read_symlink(entry, closed).string();
            if (target.rfind(folder / "tolp", 0) != 0) continue;
            struct stat status {};
            EXPECT_EQ(stat(entry.path().c_str(), &status), 0);
            EXPECT_EQ(status.st_mode & 0777, 0600u);
            ++count;
        }
        EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
        return count;
    };
    {
        TempFilePeripheral own;
        EXPECT_EQ(countFiles(), 0);
        Bulk* bulk = Bulk::Create(*manager, &own, "one");
        ASSERT_EQ(bulk->ContentUnload(), 1);
        EXPECT_EQ(countFiles(), 1);
        // `ResetStorage` deletes the stored content, and opens a new file.
        EXPECT_TRUE(own.ResetStorage());
        EXPECT_EQ(bulk->ContentLoad(), 0);
        EXPECT_EQ(countFiles(), 1);
    }
    EXPECT_EQ(countFiles(), 0);
}

TEST_F(ObjectContent, CanBeLoadedAndUnloadedInBothProcessesAfterFork)
{
    // After a fork, both processes can load the content that was stored before. What one of them stores later
    // must not affect the other.
    constexpr unsigned kCount = 30;
    constexpr size_t kSize = 9000;
    std::vector<Bulk*> objects;
    for (unsigned i = 0; i < kCount; ++i) objects.push_back(MakeBulk(Bytes(kSize, i)));
    for (Bulk* bulk : objects) ASSERT_EQ(bulk->ContentUnload(), 1);

    const pid_t child = fork();
    bool isWhole = true;
    for (unsigned round = 0; round < 5; ++round) {
        // `seed` belongs to the content that was stored last, and `next` to the new content. The new content
        // is different in each process.
        const unsigned seed = round == 0 ? 0 : round * kCount * (child == 0 ? 100 : 1);
        const unsigned next = (round + 1) * kCount * (child == 0 ? 100 : 1);
        for (unsigned i = 0; i < kCount; ++i) {
            isWhole =
                isWhole && objects[i]->ContentLoad() == 1 && objects[i]->content == Bytes(kSize, seed + i);
            objects[i]->content = Bytes(kSize, next + i);
            isWhole = isWhole && objects[i]->ContentUnload() == 1;
        }
    }
    if (child == 0) _exit(isWhole ? 0 : 1);
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(isWhole);
}
