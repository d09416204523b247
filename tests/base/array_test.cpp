#include "zemfilesdk/base/array.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {
namespace {

using testing::ElementsAre;

template <typename T>
KArrayTemplate<T> Make(std::initializer_list<T> items)
{
    KArrayTemplate<T> array;
    for (const T& item : items) {
        array.Add(item);
    }
    return array;
}

template <typename T>
std::vector<T> Items(const KArrayTemplate<T>& array)
{
    return std::vector<T>(array.GetArray(), array.GetArray() + array.GetCount());
}

// Makes arrays run out of memory while the object exists.
class NoMemory {
public:
    NoMemory()
    {
        SetReallocHandler([](void*, size_t) -> void* { return nullptr; });
    }
    ~NoMemory() { SetReallocHandler(std::realloc); }
};

TEST(Array, NewArrayHasSizeOfPointerAndNoMemoryBlock)
{
    static_assert(sizeof(KArrayTemplate<int>) == sizeof(void*));
    KArrayTemplate<int> array;
    EXPECT_EQ(array.GetArray(), nullptr);
    EXPECT_EQ(array.GetCount(), 0);
    EXPECT_EQ(array.Reserve(0), 0);
    EXPECT_EQ(array.Find(0), -1);
}

TEST(Array, MemoryBlockStartsWithItemCountAndCapacity)
{
    const KArrayTemplate<int> array = Make({10, 11, 12, 13, 14});
    // 5 items, and a capacity of 2 groups of 4 items.
    const int* block = array.GetArray() - 2;
    EXPECT_THAT(std::vector<int>(block, block + 7), ElementsAre(5, 2, 10, 11, 12, 13, 14));
}

TEST(Array, AddDoublesCapacityOfFullArray)
{
    KArrayTemplate<double> array;
    std::vector<int> capacities;
    for (int i = 0; i < 17; ++i) {
        EXPECT_EQ(array.Add(i), i);
        // `Reserve(0)` only returns the capacity.
        if (capacities.empty() || capacities.back() != array.Reserve(0)) {
            capacities.push_back(array.Reserve(0));
        }
    }
    EXPECT_THAT(capacities, ElementsAre(4, 8, 16, 32));
}

TEST(Array, InsertAtInsertsBeforeIndexOrAppendsAtEnd)
{
    KArrayTemplate<int> array = Make({1, 2, 3});
    EXPECT_EQ(array.InsertAt(100, 4), 3);  // The index is too large, so the item is appended.
    EXPECT_EQ(array.InsertAt(0, 0), 0);
    EXPECT_EQ(array.InsertAt(2, 9), 2);
    EXPECT_THAT(Items(array), ElementsAre(0, 1, 9, 2, 3, 4));
}

TEST(Array, SizeFunctionsSetItemCountAndCapacity)
{
    // `start` and `count` are the numbers of items before and after the change. The first `kept` items keep
    // their values, and the others are 0. The capacity is always a multiple of 4.
    const struct {
        const char* name;
        int start;
        void (*change)(KArrayTemplate<int>&);
        int count, capacity, kept;
    } cases[] = {
        {"AddMultiple", 0, [](KArrayTemplate<int>& a) { a.AddMultiple(5); }, 5, 8, 0},
        {"AddMultiple extends the capacity", 4, [](KArrayTemplate<int>& a) { a.AddMultiple(9); }, 13, 16, 4},
        {"Reserve", 0, [](KArrayTemplate<int>& a) { a.Reserve(5); }, 0, 8, 0},
        {"Reserve removes items", 10, [](KArrayTemplate<int>& a) { a.Reserve(2); }, 2, 4, 2},
        {"Resize of a new array", 0, [](KArrayTemplate<int>& a) { a.Resize(0); }, 0, 4, 0},
        {"Resize grows", 2, [](KArrayTemplate<int>& a) { a.Resize(6); }, 6, 8, 2},
        {"Resize shrinks", 17, [](KArrayTemplate<int>& a) { a.Resize(5); }, 5, 8, 5},
        {"SetCount keeps the capacity", 5, [](KArrayTemplate<int>& a) { a.SetCount(2); }, 2, 8, 2},
        {"SetCount clears items that are added again", 5,
         [](KArrayTemplate<int>& a) {
             a.SetCount(2);
             a.SetCount(5);
         },
         5, 8, 2},
        {"Empty keeps the capacity", 5, [](KArrayTemplate<int>& a) { a.Empty(); }, 0, 8, 0},
        {"Clear", 5, [](KArrayTemplate<int>& a) { a.Clear(); }, 0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        KArrayTemplate<int> array;
        for (int i = 0; i < c.start; ++i) {
            array.Add(i + 1);
        }
        c.change(array);
        EXPECT_EQ(array.GetCount(), c.count);
        EXPECT_EQ(array.Reserve(0), c.capacity);
        for (int i = 0; i < array.GetCount(); ++i) {
            EXPECT_EQ(array[i], i < c.kept ? i + 1 : 0) << i;
        }
    }
}

TEST(Array, FindFunctionsCompareItemsWithEqualityOperator)
{
    const KArrayTemplate<int> array = Make({7, 3, 7, 3});
    EXPECT_EQ(array.Find(3), 1);
    EXPECT_EQ(array.FindAfter(1, 3), 3);
    EXPECT_EQ(array.FindAfter(3, 3), -1);
    EXPECT_EQ(array.FindBefore(4, 7), 2);
    EXPECT_EQ(array.FindBefore(0, 7), -1);

    // NaN doesn't equal itself, but -0.0 equals 0.0.
    const KArrayTemplate<double> numbers = Make({std::nan(""), 0.0});
    EXPECT_EQ(numbers.Find(std::nan("")), -1);
    EXPECT_EQ(numbers.Find(-0.0), 1);
}

TEST(Array, SingleItemsAndWholeArraysCanBeAddedAndRemoved)
{
    KArrayTemplate<int> array = Make({3, 1, 3, 3});
    EXPECT_TRUE(array.RemoveIt(3));  // Removes only the first equal item.
    EXPECT_FALSE(array.RemoveIt(8));
    EXPECT_THAT(Items(array), ElementsAre(1, 3, 3));
    EXPECT_EQ(array.RemoveAt(0), 1);
    EXPECT_EQ(array.RemoveLast(), 3);
    EXPECT_EQ(array.AddUnique(3), 0);  // The array already contains this item, at index 0.
    EXPECT_EQ(array.AddUnique(5), 1);
    array.AddArray(array);
    EXPECT_THAT(Items(array), ElementsAre(3, 5, 3, 5));
    array.AddArrayNoDuplicate(Make({1, 1, 5, 2}));
    EXPECT_THAT(Items(array), ElementsAre(3, 5, 3, 5, 1, 2));
    // For each item of the other array, removes the first equal item.
    array.RemoveArray(Make({5, 5, 5, 1}));
    EXPECT_THAT(Items(array), ElementsAre(3, 3, 2));
}

TEST(Array, OwnsCopiesOfAddedStrings)
{
    // The address sanitizer also finds leaks and double frees in this test.
    KArrayTemplate<KString> array;
    {
        KString text("a text that is too long to live inside an object");
        array.Add(text);
        array.Add("b");
        array.InsertAt(0, text);
    }
    // The array still contains the strings after `text` is destroyed.
    KArrayTemplate<KString> copy(array);
    copy.AddArray(copy);
    EXPECT_EQ(copy.GetCount(), 6);
    EXPECT_STREQ(copy.RemoveAt(3), array[0]);
    // `SetCount`, `Resize`, `Reserve` and `Empty` destroy the strings that they remove. New items are empty.
    copy.SetAt(0, "c");
    copy.SetCount(1);
    copy.Resize(4);
    EXPECT_STREQ(copy[0], "c");
    EXPECT_STREQ(copy[3], "") << "The new item contains the old string.";
    copy[3] = "d";
    copy.Reserve(2);
    copy = array;
    EXPECT_EQ(copy.Find("b"), 2);
    EXPECT_TRUE(copy.RemoveIt("b"));
    copy.Empty();
    copy.AddMultiple(3);
    EXPECT_TRUE(copy.GetLast().IsEmpty());
}

TEST(Array, KDeleteArrayElementsDeletesObjectsAndClearsArray)
{
    auto counter = std::make_shared<int>(0);
    KArrayTemplate<std::shared_ptr<int>*> array;
    array.Add(new std::shared_ptr<int>(counter));
    array.Add(nullptr);
    array.Add(new std::shared_ptr<int>(counter));
    KDeleteArrayElements(array);
    EXPECT_EQ(counter.use_count(), 1);  // Only `counter` itself.
    EXPECT_EQ(array.GetArray(), nullptr);
}

TEST(Array, KeepsItsItemsWhenMemoryRunsOut)
{
    KArrayTemplate<int> array = Make({1, 2, 3, 4});
    const NoMemory noMemory;
    // Functions that add one item return -1. The others throw an exception.
    EXPECT_EQ(array.Add(5), -1);
    EXPECT_EQ(array.InsertAt(0, 5), -1);
    EXPECT_EQ(array.AddUnique(5), -1);
    EXPECT_THROW(array.AddMultiple(1), std::bad_alloc);
    EXPECT_THROW(array.SetCount(5), std::bad_alloc);
    EXPECT_THROW(array.Reserve(5), std::bad_alloc);
    EXPECT_THROW(array.Resize(5), std::bad_alloc);
    EXPECT_THROW(array.AddArray(array), std::bad_alloc);
    EXPECT_THROW(KArrayTemplate<int> copy(array), std::bad_alloc);
    EXPECT_THAT(Items(array), ElementsAre(1, 2, 3, 4));
}

TEST(Array, MemorySizeOfLargeArrayDoesNotOverflow)
{
    // The number of bytes in the last request for memory. All requests fail.
    static size_t requested;
    SetReallocHandler([](void*, size_t size) -> void* {
        requested = size;
        return nullptr;
    });
    KArrayTemplate<double> array;
    EXPECT_THROW(array.Resize(600'000'000), std::bad_alloc);
    EXPECT_EQ(requested, 8 + 600'000'000ull * 8);  // The header and the items.
    EXPECT_THROW(array.AddMultiple(std::numeric_limits<unsigned int>::max()), std::bad_alloc);
    SetReallocHandler(std::realloc);
}

// An array whose item size is only known at run time, as in layer elements.
class RuntimeArray : public KBaseArray<KBaseArraySize> {
public:
    explicit RuntimeArray(int size) : KBaseArray(KBaseArraySize(size)) {}
    using KBaseArray::GetAt;
    using KBaseArray::InsertAt;
    using KBaseArray::RemoveAt;
};

TEST(Array, ItemSizeCanBeChosenAtRunTime)
{
    RuntimeArray array(3);  // Each item has 3 bytes.
    for (const char* text : {"abc", "def", "ghi", "jkl"}) {
        array.InsertAt(array.GetCount(), text);
    }
    // The inserted item is in the same array, whose memory is reallocated and shifted during the call.
    EXPECT_EQ(array.InsertAt(1, array.GetAt(2)), 1);
    array.RemoveAt(0);
    EXPECT_EQ(std::string(static_cast<char*>(array.GetAt(0)), 12), "ghidefghijkl");
}

TEST(Array, ClearAllowsStringsThatWereAlreadyDestroyed)
{
    KArrayTemplate<KString> array = Make<KString>({"a", "b"});
    // Hosts can call the destructor of an item before the array does. The second call must not crash.
    array[0].~KString();
    array[1].~KString();
    array.Clear();
    EXPECT_EQ(array.GetCount(), 0);
}

TEST(Array, AddArrayCopiesItemsWithVirtualFunctions)
{
    // `AddArray` first creates items that are filled with zeros, without a pointer to the virtual table. It
    // has to construct the copies, because an assignment wouldn't set this pointer.
    struct Handle {
        virtual int Get() const { return mValue; }
        int mValue = 7;
    };
    KArrayTemplate<Handle> array;
    array.Add(Handle());
    array.AddArray(array);
    EXPECT_EQ(array[1].Get(), 7);
}

}  // namespace
}  // namespace zemsdk_vq_infra
