#include "zemfilesdk/geometry/layer_element_array.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "tests/geometry/element_helpers.h"
#include "zemfilesdk/base/memory.h"

using namespace element_helpers;

namespace {

using Array = KZemLayerElementArray;
using Ints = KZemLayerElementArrayTemplate<int>;
using Status = LockAccessStatus;

/// A simple implementation of the items, the locks and the status of an array, for comparison.
struct Model {
    std::vector<int> items;
    bool hasBlock = false;
    Status::ELockAccessStatus status = Status::eSuccess;
    int readers = 0, outstanding = 0;
    bool writer = false;

    int Count() const { return static_cast<int>(items.size()); }
    bool Refused(int bits)
    {
        if (outstanding & bits) status = Status::eDirectLockExists;
        return outstanding & bits;
    }
    bool CanRead() { return !writer && !Refused(2); }
    bool Lock() { return readers == 0 && !Refused(1) && (writer = true); }
    void Unlock() { writer = Refused(3) && writer; }
    void Zero() { std::fill(items.begin(), items.end(), 0); }

    template <class Edit>
    bool Change(bool isInside, Edit edit)
    {
        status = isInside ? Status::eNoWriteAccess : Status::eBadValue;
        if (!isInside || !Lock()) return false;
        status = Status::eSuccess;
        edit();
        hasBlock |= !items.empty();
        Unlock();
        return true;
    }

    bool GetLocked(int mode, bool converted)
    {
        if ((mode == 1 && writer) || (mode == 2 && readers > 0)) return status = Status::eLockMismatch, false;
        if (mode == 1 ? !CanRead() : !Lock()) return false;
        if (mode == 2) Zero();
        const bool given = converted || hasBlock;
        outstanding = given ? mode : 0;
        readers += given && mode == 1;
        writer = given && mode != 1;
        return given;
    }

    void Release()
    {
        if (outstanding & 2) {
            outstanding = writer = false;
        } else if (outstanding && (readers == 0 || --readers == 0)) {
            outstanding = 0;
        }
    }
};

}  // namespace

TEST(LayerElementArray, RandomOperationsHaveSameResultsAsSimpleModel)
{
    // `Model` is a simple implementation of the items, the locks and the status of an array. Each step
    // performs a random operation on an array and on the model, and compares the results.
    // `model.hasBlock` is true if the array has allocated memory for items.
    std::mt19937 random(7);
    for (int round = 0; round < 500; ++round) {
        Ints array;
        Model model;
        // Items that `GetLocked` has converted to double, and that haven't been released yet.
        std::vector<double*> copies;
        std::vector<size_t> copyCounts;
        for (int step = 0; step < 80; ++step) {
            const int operation = static_cast<int>(random() % 18);
            const int i = static_cast<int>(random() % (model.items.size() + 3)) - 1;
            const int value = static_cast<int>(random() % 5);
            const bool inside = i >= 0 && i < model.Count();
            auto& items = model.items;
            SCOPED_TRACE(testing::Message() << round << ", step " << step << ", operation " << operation);
            switch (operation) {
                case 0:
                case 1: {
                    const bool done = model.Change(true, [&] { items.push_back(value); });
                    ASSERT_EQ(array.Add(value), done ? model.Count() - 1 : -1);
                    break;
                }
                case 2: {
                    const bool done = model.Change(inside || i == model.Count(),
                                                   [&] { items.insert(items.begin() + i, value); });
                    ASSERT_EQ(array.InsertAt(i, value), done ? i : -1);
                    break;
                }
                case 3:
                    model.Change(inside, [&] { items[i] = value; });
                    array.SetAt(i, value);
                    break;
                case 4: {
                    int removed = 0;
                    model.Change(inside, [&] { removed = items[i], items.erase(items.begin() + i); });
                    ASSERT_EQ(array.RemoveAt(i), removed);
                    break;
                }
                case 5:
                    model.Change(i >= 0, [&] { items.resize(i), model.hasBlock |= value < 2; });
                    value < 2 ? array.Resize(i) : array.SetCount(i);
                    break;
                case 6:
                    if (value > 0) break;
                    model.Change(true, [&] { items.clear(), model.hasBlock = false; });
                    array.Clear();
                    break;
                case 7:
                    model.status = inside ? Status::eNoReadAccess : Status::eBadValue;
                    if (inside && model.CanRead()) model.status = Status::eSuccess;
                    ASSERT_EQ(array.GetAt(i), model.status == Status::eSuccess ? items[i] : 0);
                    break;
                case 8:
                    model.status = Status::eNoReadAccess;
                    if (model.CanRead()) model.status = Status::eSuccess;
                    ASSERT_EQ(array.GetCount(), model.status == Status::eSuccess ? model.Count() : -1);
                    break;
                case 9: {
                    const int found =
                        static_cast<int>(std::find(items.begin(), items.end(), value) - items.begin());
                    model.status = Status::eNoReadAccess;
                    if (model.CanRead() && found < model.Count()) model.status = Status::eSuccess;
                    ASSERT_EQ(array.Find(value), model.status == Status::eSuccess ? found : -1);
                    break;
                }
                case 10:
                    ASSERT_EQ(array.ReadLock(), model.CanRead() ? ++model.readers : 0);
                    break;
                case 11:
                case 12:
                    ASSERT_EQ(array.ReadUnlock(), model.CanRead() && model.readers ? --model.readers : -1);
                    break;
                case 13: {
                    const bool granted = model.Lock();
                    if (granted && value == 0) model.Zero();
                    ASSERT_EQ(value == 0 ? array.WriteLock() : array.ReadWriteLock(), granted);
                    break;
                }
                case 14:
                    model.Unlock();
                    array.WriteUnlock();
                    break;
                case 15: {
                    const auto mode = static_cast<Array::ELockMode>(1 + random() % 3);
                    const bool converted = value < 3;
                    void* data = array.GetLocked(mode, converted ? eZemDouble : eZemInteger);
                    ASSERT_EQ(data != nullptr, model.GetLocked(mode, converted));
                    if (data && converted) {
                        ASSERT_TRUE(std::equal(items.begin(), items.end(), static_cast<double*>(data)));
                        copies.push_back(static_cast<double*>(data));
                        copyCounts.push_back(items.size());
                    } else if (data) {
                        ASSERT_TRUE(std::equal(items.begin(), items.end(), static_cast<int*>(data)));
                    }
                    break;
                }
                default: {
                    void* data = nullptr;
                    if (!copies.empty()) {
                        std::fill_n(copies.back(), copyCounts.back(), value);
                        if (model.outstanding & 2) {
                            model.Zero();
                            std::fill_n(items.begin(), std::min(items.size(), copyCounts.back()), value);
                        }
                        data = copies.back();
                        copies.pop_back();
                        copyCounts.pop_back();
                    }
                    model.Release();
                    array.Release(&data, eZemDouble);
                    ASSERT_EQ(data, nullptr);
                }
            }
            ASSERT_EQ(array.GetStatus(), model.status);
            ASSERT_EQ(array.GetReadLockCount(), model.readers);
            ASSERT_EQ(array.IsWriteLocked(), model.writer);
            ASSERT_EQ(array.IsInUse(), model.writer || model.readers || model.outstanding);
        }
    }
}

TEST(LayerElementArray, ReleaseConvertsItemsBackToTypeOfArray)
{
    // Lock an array of doubles, and get its items as floats. Set item 1 to 9. `Release` then converts the
    // floats back, unless the lock was only for reading. `eWriteLock` sets all items to 0 first.
    //
    // `after` contains the items after the release.
    const struct {
        Array::ELockMode mode;
        EZemType releasedAs;
        std::vector<double> after;
        Status::ELockAccessStatus status;
    } cases[] = {
        {Array::eReadLock, eZemFloat, {1.5, 2.5}, Status::eSuccess},
        {Array::eReadWriteLock, eZemFloat, {1.5, 9}, Status::eSuccess},
        {Array::eWriteLock, eZemFloat, {0, 9}, Status::eSuccess},
        // `Release` also accepts the type of the array, which is the default.
        {Array::eReadWriteLock, eZemDouble, {1.5, 9}, Status::eSuccess},
        // `Release` fails for all other types. The items are then 0.
        {Array::eReadWriteLock, eZemMatrix, {0, 0}, Status::eCorruptedCopyback},
    };
    for (const auto& c : cases) {
        KZemLayerElementArrayTemplate<double> array;
        Fill(array, {1.5, 2.5});
        void* data = array.GetLocked(c.mode, eZemFloat);
        EXPECT_EQ(array.GetStride(), sizeof(float));
        static_cast<float*>(data)[1] = 9;
        array.Release(&data, c.releasedAs);
        EXPECT_EQ(array.GetStatus(), c.status);
        EXPECT_EQ(array.GetStride(), sizeof(double));
        EXPECT_EQ(ItemsOf(array), c.after) << c.mode << " " << c.releasedAs;
    }
}

TEST(LayerElementArray, GetLockedRejectsUnsupportedTypes)
{
    Ints array;
    array.Add(1);
    for (EZemType type : {eZemString, eZemBlob, eZemURI, eZemIntegerList, EZemType(99), EZemType(-1)}) {
        EXPECT_EQ(array.GetLocked(Array::eReadWriteLock, type), nullptr) << type;
        EXPECT_FALSE(array.IsInUse());
    }
}

TEST(LayerElementArray, ReleaseOfUnknownPointerFailsButEndsLock)
{
    Ints array;
    array.Add(1);
    array.GetLocked(Array::eReadWriteLock);
    int other = 0;
    int* foreign = &other;
    array.Release(&foreign);
    EXPECT_EQ(array.GetStatus(), Status::eNotOwner);
    EXPECT_EQ(foreign, &other);
    EXPECT_FALSE(array.IsInUse());
}

TEST(LayerElementArray, AddRejectsItemsOfWrongType)
{
    Ints array;
    const int value = 4;
    EXPECT_EQ(array.Add(&value, eZemDouble), -1);
    EXPECT_EQ(array.GetStatus(), Status::eTypeMismatch);
    // `eZemNone` means that the item has the type of the array.
    EXPECT_EQ(array.Add(&value, eZemNone), 0);
    EXPECT_EQ(ItemsOf(array), std::vector<int>{4});
}

TEST(LayerElementArray, FindAfterAndFindBeforeSkipItemAtGivenIndex)
{
    // Search for the value 7 after or before the item whose index is the first argument.
    Ints array;
    Fill(array, {7, 1, 7, 7});
    EXPECT_EQ(array.FindAfter(0, 7), 2);
    EXPECT_EQ(array.FindAfter(3, 7), -1);
    EXPECT_EQ(array.FindBefore(3, 7), 2);
    EXPECT_EQ(array.FindBefore(0, 7), -1);
    // There is no item 4.
    EXPECT_EQ(array.FindBefore(4, 7), -1);
    // `RemoveIt` removes only the first item with the value.
    EXPECT_FALSE(array.RemoveIt(5));
    EXPECT_TRUE(array.RemoveIt(7));
    EXPECT_EQ(ItemsOf(array), (std::vector<int>{1, 7, 7}));
}

TEST(LayerElementArray, IsEqualReturnsFalseForNewArrays)
{
    // An array that has never had items isn't equal to any array, not even to another empty one.
    Ints a, b;
    EXPECT_FALSE(a.IsEqual(b));
    // But after `Resize`, even empty arrays can be equal.
    a.Resize(0);
    b.Resize(0);
    EXPECT_TRUE(a.IsEqual(b));
    a.Add(1);
    b.Add(2);
    EXPECT_FALSE(a.IsEqual(b));
}

TEST(LayerElementArray, AssignmentNeedsReadableSourceAndWritableTarget)
{
    Ints array, source;
    Fill(array, {1, 2});
    // Assigning an array to itself changes nothing.
    const Ints& same = array;
    array = same;
    // An array that is locked for writing can't be copied.
    source.WriteLock();
    array = source;
    EXPECT_EQ(array.GetStatus(), Status::eNoReadAccess);
    source.WriteUnlock();
    // An array that is locked for reading can't be changed.
    array.ReadLock();
    array = source;
    EXPECT_EQ(array.GetStatus(), Status::eNoWriteAccess);
    EXPECT_EQ(ItemsOf(array), (std::vector<int>{1, 2}));
}

TEST(LayerElementArray, ItemsStayUnchangedIfMemoryRunsOut)
{
    static size_t requested;
    KZemLayerElementArrayTemplate<KZemVector4> array;
    array.SetCount(4);
    array.SetLast(KZemVector4(1, 2, 3, 4));

    // Let all allocations of arrays fail, and store the size of the last one.
    SetReallocHandler([](void*, size_t size) -> void* { return requested = size, nullptr; });
    EXPECT_EQ(array.Add(KZemVector4()), -1);
    array.AddMultiple(INT_MAX);
    array.Resize(100'000'000);
    SetReallocHandler(std::realloc);

    // 100 million vectors with 32 bytes each.
    EXPECT_GE(requested, 3'200'000'000u);
    EXPECT_EQ(array.GetStatus(), Status::eBadValue);
    EXPECT_FALSE(array.IsInUse());
    EXPECT_EQ(array.GetCount(), 4);
    EXPECT_EQ(array.GetLast()[3], 4);
}
