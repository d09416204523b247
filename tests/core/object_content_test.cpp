#include <filesystem>
#include <thread>

#include "tests/core/object_content_fixture.h"
#include "tests/system/disk_limit.h"
#include "tests/system/environment.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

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

TEST_F(ObjectContent, LeavesNoTemporaryFiles)
{
    const TemporaryFolder folder;
    const TemporaryFilesIn temporaryFiles(folder.Path());
    {
        TempFilePeripheral own;
        EXPECT_EQ(Bulk::Create(*manager, &own, "one")->ContentUnload(), 1);
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));

    // A stream no longer has a file after it is closed. The stream can then be opened again.
    KZemTempFileStream stream;
    EXPECT_EQ(stream.GetState(), KZemStream::eClosed);
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(stream.Open(nullptr));
        EXPECT_EQ(stream.GetState(), KZemStream::eOpen);
        EXPECT_TRUE(stream.Close());
        EXPECT_EQ(stream.Write("x", 1), 0);
        EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
    }
    EXPECT_TRUE(stream.Discard());
    EXPECT_EQ(stream.GetState(), KZemStream::eDiscarded);
}
