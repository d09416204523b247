#include "zemfilesdk/base/memory_pool.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <thread>

namespace zemsdk_vq_infra {
namespace {

TEST(AlignedMemory, ReallocKeepsContentWhenAlignmentChanges)
{
    // The last argument of both functions is the alignment. The address of the block must be a multiple of
    // it.
    for (const uint32_t from : {1u, 16u, 64u, 4096u}) {
        for (const uint32_t to : {1u, 16u, 64u, 4096u}) {
            char* block = static_cast<char*>(kMallocAligned(100, from));
            ASSERT_EQ(reinterpret_cast<size_t>(block) % from, 0u);
            std::memset(block, 'x', 100);
            block = static_cast<char*>(kReallocAligned(block, 5000, to));
            ASSERT_EQ(reinterpret_cast<size_t>(block) % to, 0u);
            EXPECT_EQ(std::string(block, 100), std::string(100, 'x')) << from << " to " << to;
            std::memset(block, 'y', 5000);
            // The size 0 frees the block.
            EXPECT_EQ(kReallocAligned(block, 0, to), nullptr);
        }
    }
}

TEST(AlignedMemory, ReturnsNullIfSizeOverflows)
{
    // Together with the space for the alignment, these sizes don't fit into 64 bits.
    EXPECT_EQ(kMallocAligned(SIZE_MAX - 20, 64), nullptr);
    void* block = kReallocAligned(nullptr, 8, 64);
    EXPECT_EQ(kReallocAligned(block, SIZE_MAX - 20, 64), nullptr);
    // After the failure, the old block still exists.
    kFreeAligned(block);
    kFreeAligned(nullptr);
}

TEST(MemoryPool, AllocateReturnsBlockThatWasFreedLast)
{
    // The pool contains 4 blocks of one byte. It can't grow, because the last argument is false.
    for (const uint32_t alignment : {0u, 128u}) {
        // The pool has to enlarge these blocks, because it stores a pointer in each free block.
        KMemoryPool pool(1, 4, alignment, false);
        void* blocks[4];
        for (void*& block : blocks) {
            block = pool.Allocate();
            ASSERT_NE(block, nullptr);
            EXPECT_EQ(reinterpret_cast<size_t>(block) % std::max(alignment, 1u), 0u);
        }
        EXPECT_EQ(pool.Allocate(), nullptr);  // All four blocks are in use.
        pool.Free(blocks[2]);
        EXPECT_EQ(pool.Allocate(), blocks[2]);
        for (void* block : blocks) {
            pool.Free(block);
        }
        // After `Clear`, the pool is empty until `Init` is called.
        pool.Clear();
        EXPECT_EQ(pool.Allocate(), nullptr);
        pool.Init(64, 0, 0, true);  // This pool starts without blocks, but can grow.
        void* block = pool.Allocate();
        std::memset(block, 0, 64);
        pool.Free(block);
    }
}

TEST(MemoryPool, ThreadsNeverGetTheSameBlockAtTheSameTime)
{
    // Each thread writes its own number to its blocks, and checks that the other thread hasn't changed them.
    KMemoryPool pool(sizeof(size_t) * 2, 8, 0, true);
    KMemoryReusePool reusePool;
    const auto work = [&](size_t mark) {
        for (int i = 0; i < 5000; ++i) {
            size_t* blocks[] = {static_cast<size_t*>(pool.Allocate()),
                                static_cast<size_t*>(reusePool.Malloc(16))};
            for (size_t* block : blocks) {
                block[0] = block[1] = mark;
            }
            for (size_t* block : blocks) {
                ASSERT_EQ(block[0], mark);
                ASSERT_EQ(block[1], mark);
            }
            pool.Free(blocks[0]);
            reusePool.Free(blocks[1]);
        }
    };
    std::thread other(work, 1);
    work(2);
    other.join();
}

TEST(ReusePool, MallocReusesFreedBlocksOfSameRoundedSize)
{
    // The pool rounds sizes up to a multiple of 4. So requests for 1, 2 or 4 bytes can get the same block,
    // but a request for 5 bytes can't.
    KMemoryReusePool pool;
    void* block = pool.Malloc(1);
    pool.Free(block);
    void* larger = pool.Malloc(5);
    EXPECT_NE(larger, block);
    EXPECT_EQ(pool.Malloc(2), block);
    pool.Free(block);
    EXPECT_EQ(std::memcmp(pool.Calloc(2, 2), "\0\0\0", 4), 0) << "reused blocks are cleared too";
    // These sizes overflow.
    EXPECT_EQ(pool.Calloc(SIZE_MAX / 2, 3), nullptr);
    EXPECT_EQ(pool.Malloc(SIZE_MAX - 8), nullptr);
    pool.Free(larger);
    pool.Free(block);  // `Calloc` has returned this block again.
    pool.Free(nullptr);
}

TEST(ReusePool, ReallocKeepsContentAndAlignment)
{
    KMemoryReusePool pool(1024, 4, 8);  // The 8 means that addresses are multiples of 1 << 8.
    char* block = static_cast<char*>(pool.Realloc(nullptr, 10));
    std::memcpy(block, "012345678", 10);
    for (const size_t size : {300u, 5000u, 10u}) {
        block = static_cast<char*>(pool.Realloc(block, size));
        EXPECT_EQ(reinterpret_cast<size_t>(block) % 256, 0u);
        EXPECT_STREQ(block, "012345678");
    }
    pool.Free(block);
}

TEST(ReusePool, FreeReleasesMemoryIfPoolExceedsItsLimit)
{
    // `freed` counts how often the pool has released memory. Normally, the pool keeps freed blocks.
    static int freed;
    freed = 0;
    SetFreeHandler([](void* block) {
        ++freed;
        std::free(block);
    });
    {
        KMemoryReusePool pool(1024, 2, 0, 100);  // The limit is 100 bytes, including 16 for each block.
        void* a = pool.Malloc(36);
        void* b = pool.Malloc(32);
        void* c = pool.Malloc(0);
        pool.Free(c);
        EXPECT_EQ(freed, 1) << "52 + 48 + 16 = 116 bytes held";
        pool.Free(a);
        EXPECT_EQ(freed, 1) << "exactly 100 bytes held";
        // `Purge` releases `a`, but not `b`, which is still in use.
        pool.Purge();
        EXPECT_EQ(freed, 2);
        void* large = pool.Malloc(2000);
        pool.Free(large);
        EXPECT_EQ(freed, 3) << "the pool keeps only blocks of less than 1024 bytes";
        pool.Free(b);  // The pool is below its limit, so it keeps `b`.
        EXPECT_EQ(freed, 3);
    }
    SetFreeHandler(std::free);
}

TEST(ReusePool, MallocSucceedsIfMaximumSizeOfKeptBlocksIsHuge)
{
    // The pool keeps freed blocks up to the size in the first argument, and needs a table with an entry for
    // each size. There is no memory for such a large table, but `Malloc` must still succeed.
    KMemoryReusePool pool(size_t(1) << 63, 2, 0, 0);
    void* block = pool.Malloc(8);
    EXPECT_NE(block, nullptr);
    pool.Free(block);
}

}  // namespace
}  // namespace zemsdk_vq_infra
