#include "zemfilesdk/base/set.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

// Extends the table if it has no space for another entry.
template <typename ENTRY>
static void Grow(ENTRY*& table, int count, int& blockCount, int itemsPerBlock)
{
    if (count < static_cast<int64_t>(blockCount) * itemsPerBlock) {
        return;
    }
    const size_t bytes =
        (static_cast<size_t>(blockCount) + 1) * static_cast<size_t>(itemsPerBlock) * sizeof(ENTRY);
    void* grown = count == INT32_MAX ? nullptr : ZemSdkRealloc(table, bytes);
    if (!grown) {
        throw std::bad_alloc();
    }
    table = static_cast<ENTRY*>(grown);
    ++blockCount;
}

// Returns the index of the first entry whose key isn't less than `key`, or `mCount` if there is none.
//
// This is faster than a binary search. Each step reads three keys in parallel, and reduces the range to about
// a quarter. The steps contain no branches that depend on the keys, because the processor would often
// mispredict such branches.
inline int KSet::FindPosition(size_t key) const
{
    const SSet* first = mTable;
    size_t count = static_cast<size_t>(mCount);
    while (count >= 4) {
        const size_t quarter = count / 4;
        const auto passed = [=](size_t n) { return size_t(first[n * quarter - 1].mKey < key); };
        first += (passed(1) + passed(2) + passed(3)) * quarter;
        count -= 3 * quarter;
    }
    int position = static_cast<int>(first - mTable);
    for (size_t i = 0; i < count; ++i) {
        position += first[i].mKey < key;
    }
    return position;
}

inline KSet::SSet* KSet::FindEqual(size_t key) const
{
    const int position = FindPosition(key);
    return position < mCount && mTable[position].mKey == key ? mTable + position : nullptr;
}

KSet::KSet(int itemsPerBlock) : mItemsPerBlock(std::max(itemsPerBlock, 1)) {}

KSet::KSet(const KSet& other) : KSet(other.mItemsPerBlock)
{
    *this = other;
}

KSet& KSet::operator=(const KSet& other)
{
    if (this != &other) {
        Clear();
        mItemsPerBlock = other.mItemsPerBlock;
        for (int i = 0; i < other.mCount; ++i) {
            Grow(mTable, mCount, mBlockCount, mItemsPerBlock);
            mTable[mCount++] = other.mTable[i];
        }
    }
    return *this;
}

KSet::~KSet()
{
    Clear();
}

void KSet::Clear()
{
    ZemSdkFree(std::exchange(mTable, nullptr));
    mCount = 0;
    mBlockCount = 0;
}

bool KSet::Add(size_t key, size_t reference)
{
    Grow(mTable, mCount, mBlockCount, mItemsPerBlock);
    const bool last = mCount == 0 || mTable[mCount - 1].mKey < key;
    SSet* entry = mTable + (last ? mCount : FindPosition(key));
    std::copy_backward(entry, mTable + mCount, mTable + mCount + 1);
    *entry = {key, reference};
    ++mCount;
    return true;
}

size_t KSet::Get(size_t key, int* index) const
{
    const SSet* entry = FindEqual(key);
    if (index) {
        *index = entry ? static_cast<int>(entry - mTable) : -1;
    }
    return entry ? entry->mReference : 0;
}

size_t KSet::GetFromIndex(int index, size_t* key) const
{
    if (index < 0 || index >= mCount) {
        return 0;
    }
    if (key) {
        *key = mTable[index].mKey;
    }
    return mTable[index].mReference;
}

bool KSet::SetItem(size_t key, size_t reference)
{
    SSet* entry = FindEqual(key);
    if (entry) {
        entry->mReference = reference;
    }
    return entry;
}

bool KSet::Remove(size_t key)
{
    int index = -1;
    return Get(key, &index) != 0 && RemoveFromIndex(index);
}

bool KSet::RemoveFromIndex(int index)
{
    if (index < 0 || index >= mCount) {
        return false;
    }
    std::copy(mTable + index + 1, mTable + mCount, mTable + index);
    --mCount;
    return true;
}

bool KSet::RemoveItem(size_t reference)
{
    SSet* end = std::remove_if(mTable, mTable + mCount,
                               [reference](const SSet& entry) { return entry.mReference == reference; });
    const int count = static_cast<int>(end - mTable);
    return std::exchange(mCount, count) != count;
}

bool KSet::Swap() const
{
    for (int i = 0; i < mCount; ++i) {
        std::swap(mTable[i].mKey, mTable[i].mReference);
    }
    std::sort(mTable, mTable + mCount, [](const SSet& a, const SSet& b) { return a.mKey < b.mKey; });
    return true;
}

KCharPtrSet::KCharPtrSet(int itemsPerBlock) : mItemsPerBlock(std::max(itemsPerBlock, 1)) {}

KCharPtrSet::~KCharPtrSet()
{
    Clear();
}

void KCharPtrSet::Clear()
{
    for (int i = 0; i < mCount; ++i) {
        ZemSdkFree(mTable[i].mKey);
    }
    ZemSdkFree(std::exchange(mTable, nullptr));
    mCount = 0;
    mBlockCount = 0;
}

void KCharPtrSet::Add(const char* key, size_t reference)
{
    Grow(mTable, mCount, mBlockCount, mItemsPerBlock);
    char* copy = ZemStrDup(key);
    if (!copy) {
        throw std::bad_alloc();
    }
    SCharPtrSet* entry = mTable + FindPosition(key);
    std::copy_backward(entry, mTable + mCount, mTable + mCount + 1);
    *entry = {copy, reference};
    ++mCount;
}

size_t KCharPtrSet::Get(const char* key, int* index) const
{
    const SCharPtrSet* entry = FindEqual(key);
    if (index) {
        *index = entry ? static_cast<int>(entry - mTable) : -1;
    }
    return entry ? entry->mReference : 0;
}

size_t KCharPtrSet::GetFromIndex(int index, const char** key) const
{
    if (index < 0 || index >= mCount) {
        return 0;
    }
    if (key) {
        *key = mTable[index].mKey;
    }
    return mTable[index].mReference;
}

bool KCharPtrSet::Remove(const char* key)
{
    int index = -1;
    if (Get(key, &index) == 0) {
        return false;
    }
    RemoveFromIndex(index);
    return true;
}

void KCharPtrSet::RemoveFromIndex(int index)
{
    if (index < 0 || index >= mCount) {
        return;
    }
    ZemSdkFree(mTable[index].mKey);
    std::copy(mTable + index + 1, mTable + mCount, mTable + index);
    --mCount;
}

int KCharPtrSet::Compare(const char* a, const char* b) const
{
    return mCaseSensitive ? std::strcmp(a, b) : KCompareNoCase(a, b);
}

KCharPtrSet::SCharPtrSet* KCharPtrSet::FindEqual(const char* key) const
{
    const int position = FindPosition(key);
    return position < mCount && Compare(mTable[position].mKey, key) == 0 ? mTable + position : nullptr;
}

// Returns the index of the first entry whose key isn't less than `key`, or `mCount` if there is none.
int KCharPtrSet::FindPosition(const char* key) const
{
    const SCharPtrSet* entry =
        std::lower_bound(mTable, mTable + mCount, key, [this](const SCharPtrSet& entry, const char* text) {
            return Compare(entry.mKey, text) < 0;
        });
    return static_cast<int>(entry - mTable);
}

}  // namespace zemsdk_vq_infra
