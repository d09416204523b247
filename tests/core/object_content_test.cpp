#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/core/registered_object.h"
#include "tests/fileio/disk_limit.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/core/temp_file_peripheral.h"

using namespace zemsdk_vq_infra;

namespace {

/// An object whose content is a string.
class Bulk : public KZemObject {
public:
    static Bulk* Create(KZemSdkManager& manager, KZemPeripheral* peripheral, const std::string& content)
    {
        Bulk* bulk = new Bulk(manager, "");
        bulk->Construct(nullptr);
        bulk->peripheral = peripheral;
        bulk->content = content;
        manager.RegisterObject(bulk);
        return bulk;
    }

    KZemPeripheral* GetPeripheral() override { return peripheral; }
    void ContentClear() override { content.clear(); }
    bool ContentWriteTo(KZemStream& stream) const override
    {
        const int size = int(content.size());
        if (stream.Write(&size, sizeof size) != sizeof size) return false;
        if (duringWrite) duringWrite();
        return stream.Write(content.data(), size) == size;
    }
    bool ContentReadFrom(const KZemStream& stream) override
    {
        int size = 0;
        if (stream.Read(&size, sizeof size) != sizeof size) return false;
        content.resize(size_t(size));
        return stream.Read(content.data(), size) == size;
    }

    KZemPeripheral* peripheral = nullptr;
    std::string content;
    std::function<void()> duringWrite;

private:
    using KZemObject::KZemObject;
};

/// Sets the folder for temporary files. The destructor restores the previous setting.
class TemporaryFilesIn {
public:
    explicit TemporaryFilesIn(const std::string& folder)
    {
        if (const char* old = getenv("TMPDIR")) mOld = old;
        setenv("TMPDIR", folder.c_str(), 1);
    }
    ~TemporaryFilesIn()
    {
        if (mOld.empty()) {
            unsetenv("TMPDIR");
        } else {
            setenv("TMPDIR", mOld.c_str(), 1);
        }
    }

private:
    std::string mOld;
};

/// Returns pseudorandom bytes, which depend on `seed`.
std::string Bytes(size_t size, unsigned seed)
{
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}

class ObjectContent : public ManagerFixture {
protected:
    Bulk* MakeBulk(const std::string& content) { return Bulk::Create(*manager, &file, content); }

    TempFilePeripheral file;
};

}  // namespace

TEST_F(ObjectContent, IsUnchangedAfterUnloadAndLoad)
{
    // Unload objects, and load them again in reverse order. Each round uses new content of different sizes.
    // The first round uses all objects, the second round every other object, and the third every third
    // object.
    std::vector<Bulk*> objects;
    for (unsigned i = 0; i < 40; ++i) objects.push_back(MakeBulk(""));
    for (unsigned round = 1; round < 4; ++round) {
        for (unsigned i = 0; i < objects.size(); i += round) {
            objects[i]->content = Bytes(i * i * 97 / round, i + round);
            ASSERT_EQ(objects[i]->ContentUnload(), 1);
            EXPECT_EQ(objects[i]->content, "");
        }
        for (size_t i = objects.size(); i-- > 0;) {
            if (i % round) continue;
            ASSERT_EQ(objects[i]->ContentLoad(), 1);
            EXPECT_EQ(objects[i]->content, Bytes(i * i * 97 / round, unsigned(i) + round));
        }
    }
}

TEST_F(ObjectContent, IsNotLoadedIntoNewObjectAtSameAddress)
{
    // The peripheral stores the content of an object even after the object was destroyed. A new object must
    // not get this content.
    for (int i = 0; i < 20; ++i) {
        // This object usually has the address of the previous object, whose content is still stored.
        Bulk* bulk = MakeBulk("secret");
        // Pretend that the content was unloaded, so that `ContentLoad` tries to read it from the peripheral.
        bulk->SetObjectFlags(KZemObject::eObjectContentLoaded, false);
        EXPECT_EQ(bulk->ContentLoad(), 0);
        EXPECT_FALSE(bulk->ContentIsLoaded());
        bulk->SetObjectFlags(KZemObject::eObjectContentLoaded, true);
        EXPECT_EQ(bulk->ContentUnload(), 1);
        bulk->Destroy();
    }
}

TEST_F(ObjectContent, IsUnloadedOnlyAfterLastLockIsRemoved)
{
    // New objects have one lock. `ContentLoad` adds a lock, and `ContentUnload` removes one. They return 1 if
    // they load or unload the content, 2 if this isn't necessary, and 0 if they fail.
    Bulk* bulk = MakeBulk("x");
    EXPECT_EQ(bulk->ContentUnload(), 1);
    EXPECT_EQ(bulk->ContentUnload(), 2);
    EXPECT_FALSE(bulk->ContentIsLocked());
    // There is no lock left to remove, so this has no effect.
    bulk->ContentDecrementLockCount();
    EXPECT_EQ(bulk->ContentLoad(), 1);
    EXPECT_EQ(bulk->ContentLoad(), 2);
    // `ContentLoad` has added two locks, so the first call of `ContentUnload` doesn't unload the content.
    EXPECT_EQ(bulk->ContentUnload(), 0);
    EXPECT_EQ(bulk->content, "x");
    EXPECT_TRUE(bulk->ContentIsLocked());
    EXPECT_EQ(bulk->ContentUnload(), 1);
    EXPECT_EQ(bulk->content, "");
}

TEST_F(ObjectContent, StaysInMemoryIfDiskIsFull)
{
    const std::string much = Bytes(300000, 1);
    Bulk* stored = MakeBulk("stored");
    Bulk* big = MakeBulk(much);
    // Small content is buffered, so writing fails only when the stream is flushed.
    Bulk* small = MakeBulk(Bytes(3000, 2));
    ASSERT_EQ(stored->ContentUnload(), 1);
    ASSERT_EQ(small->ContentUnload(), 1);
    ASSERT_EQ(small->ContentLoad(), 1);
    {
        // Files can't grow beyond 4096 bytes now.
        const DiskLimit limit(4096);
        for (Bulk* bulk : {big, small}) {
            EXPECT_EQ(bulk->ContentUnload(), 0);
            EXPECT_TRUE(bulk->ContentIsLoaded());
            // The old content that `small` has stored before must not be loaded either.
            EXPECT_FALSE(file.ReloadContent(bulk));
        }
        // Content that was stored before can still be loaded.
        EXPECT_EQ(stored->ContentLoad(), 1);
        EXPECT_EQ(stored->content, "stored");
    }
    // The limit was removed, so the content can be unloaded now.
    EXPECT_EQ(big->content, much);
    EXPECT_EQ(big->ContentUnload(), 1);
    EXPECT_EQ(big->ContentLoad(), 1);
    EXPECT_EQ(big->content, much);
}

TEST_F(ObjectContent, CanBeUnloadedWhileAnotherThreadUsesPeripheral)
{
    // While `first` is writing its content to the peripheral, another thread unloads and loads `second`.
    Bulk* first = MakeBulk(Bytes(9000, 1));
    Bulk* second = MakeBulk(Bytes(9000, 2));
    first->duringWrite = [&] {
        std::thread([&] {
            EXPECT_EQ(second->ContentUnload(), 1);
            EXPECT_EQ(second->ContentLoad(), 1);
        }).join();
    };
    ASSERT_EQ(first->ContentUnload(), 1);
    ASSERT_EQ(first->ContentLoad(), 1);
    EXPECT_EQ(first->content, Bytes(9000, 1));
    EXPECT_EQ(second->content, Bytes(9000, 2));
}

TEST_F(ObjectContent, StaysInMemoryWithoutPeripheral)
{
    // Without a peripheral, `ContentLoad` and `ContentUnload` fail and return 0.
    Bulk* bulk = Bulk::Create(*manager, nullptr, "x");
    EXPECT_EQ(bulk->ContentLoad(), 0);
    EXPECT_EQ(bulk->ContentUnload(), 0);
    EXPECT_TRUE(bulk->ContentIsLocked());  // New objects are locked.
}

TEST_F(ObjectContent, IsLostAfterUnloadingToNullPeripheral)
{
    // `NULL_PERIPHERAL` accepts content, but doesn't store it.
    Bulk* bulk = Bulk::Create(*manager, NULL_PERIPHERAL, "x");
    EXPECT_EQ(bulk->ContentUnload(), 1);
    EXPECT_EQ(bulk->content, "");
    EXPECT_EQ(bulk->ContentLoad(), 0);
    EXPECT_FALSE(bulk->ContentIsLoaded());
}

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

    // A stream no longer has a file after it is closed. The stream can then be opened again.
    KZemTempFileStream stream;
    EXPECT_EQ(stream.GetState(), KZemStream::eClosed);
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(stream.Open(nullptr));
        EXPECT_EQ(stream.GetState(), KZemStream::eOpen);
        EXPECT_TRUE(stream.Close());
        EXPECT_EQ(stream.Write("x", 1), 0);
        EXPECT_EQ(countFiles(), 0);
    }
    EXPECT_TRUE(stream.Discard());
    EXPECT_EQ(stream.GetState(), KZemStream::eDiscarded);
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
