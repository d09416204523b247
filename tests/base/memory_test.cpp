#include "zemfilesdk/base/memory.h"

#include <cstring>
#include <string>
#include <vector>

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

namespace {

std::vector<std::string> gCalls;

void* TracedMalloc(size_t size)
{
    gCalls.push_back("malloc " + std::to_string(size));
    return std::malloc(size);
}

void TracedFree(void* block)
{
    gCalls.push_back(block ? "free" : "free null");
    std::free(block);
}

void* FailingMalloc(size_t)
{
    return nullptr;
}

void* TracedMallocDebug(size_t size, int blockType, const char* file, int line)
{
    gCalls.push_back("debug " + std::to_string(size) + " " + std::to_string(blockType) + " " + file + ":" +
                     std::to_string(line));
    return std::malloc(size);
}

void TracedFreeDebug(void* block, int blockType)
{
    gCalls.push_back("debug free " + std::to_string(blockType));
    std::free(block);
}

class MemoryHooks : public testing::Test {
protected:
    void SetUp() override
    {
        gCalls.clear();
        SetMallocHandler(TracedMalloc);
        SetFreeHandler(TracedFree);
    }

    void TearDown() override
    {
        const KZemDefaultMemoryAllocator runtime;
        SetMallocHandler(runtime.mMallocHandler);
        SetFreeHandler(runtime.mFreeHandler);
        SetMallocHandler_Debug(runtime.mMallocHandler_Debug);
        SetFreeHandler_Debug(runtime.mFreeHandler_Debug);
    }
};

}  // namespace

TEST_F(MemoryHooks, AllocationFunctionsCallInstalledHooks)
{
    // The hooks of this test add each call to `gCalls`.
    ZemSdkFree(ZemSdkMalloc(1));
    ZemSdkDelete(ZemSdkNew(2));
    ZemSdkDeleteArray(ZemSdkNewArray(3));
    KMemoryAllocator allocator;
    allocator.Free(allocator.Malloc(4));
    EXPECT_EQ(gCalls, (std::vector<std::string>{"malloc 1", "free", "malloc 2", "free", "malloc 3", "free",
                                                "malloc 4", "free"}));
}

TEST_F(MemoryHooks, OnlyZemSdkFreeDebugCallsFreeHookForNull)
{
    // The hooks of this test add each call to `gCalls`.
    ZemSdkFree(nullptr);
    ZemSdkDelete(nullptr);
    ZemSdkDeleteArray(nullptr);
    EXPECT_TRUE(gCalls.empty());
    ZemSdkFree_Debug(nullptr, 1);
    EXPECT_EQ(gCalls, std::vector<std::string>{"free null"});
}

TEST_F(MemoryHooks, DebugFunctionsCallNormalHooksUnlessDebugHooksAreSet)
{
    // The hooks of this test add each call to `gCalls`.
    ZemSdkFree_Debug(ZemSdkMalloc_Debug(5, 1, "a.cpp", 7), 1);
    SetMallocHandler_Debug(TracedMallocDebug);
    SetFreeHandler_Debug(TracedFreeDebug);
    ZemSdkFree_Debug(ZemSdkMalloc_Debug(5, 1, "a.cpp", 7), 1);
    // Both debug hooks also receive the type of the block, which is 1 here. The one that allocates memory
    // also receives the file and the line.
    EXPECT_EQ(gCalls, (std::vector<std::string>{"malloc 5", "free", "debug 5 1 a.cpp:7", "debug free 1"}));
}

TEST_F(MemoryHooks, ZemStrDupCopiesStringWithItsTerminator)
{
    char* narrow = ZemStrDup("abc");
    EXPECT_STREQ(narrow, "abc");
    char16_t* wide = ZemStrDupWC(u"");
    EXPECT_EQ(wide[0], u'\0');
    EXPECT_EQ(ZemStrDup(nullptr), nullptr);
    // `gCalls` contains the requested sizes. "abc" with its terminator has 4 bytes, and the terminator of the
    // 16-bit string has 2.
    EXPECT_EQ(gCalls, (std::vector<std::string>{"malloc 4", "malloc 2"}));
    ZemSdkFree(narrow);
    ZemSdkFree(wide);

    // If there is no memory, the result is null.
    SetMallocHandler(FailingMalloc);
    EXPECT_EQ(ZemStrDup("abc"), nullptr);
}

TEST(MemoryDefaults, CallocClearsBlockAndReallocKeepsItsContent)
{
    char* block = static_cast<char*>(ZemSdkCalloc(3, 5));
    EXPECT_EQ(std::string(block, 15), std::string(15, '\0'));
    std::strcpy(block, "kept");
    block = static_cast<char*>(ZemSdkRealloc(block, 1000));
    EXPECT_STREQ(block, "kept");
    // The usable size can be larger than the requested one.
    EXPECT_GE(ZemSdkMsize(block), 1000u);
    ZemSdkFree(block);
}
