#include "zemfilesdk/base/unique_names.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

namespace {

constexpr std::string_view kDefaultName = "Default";

/// Extensions that end in a digit, without this digit. In "a.mp3", the 3 belongs to the extension, and isn't
/// a number that makes the name unique.
constexpr std::string_view kNumberedExtensions[] = {".mpg", ".mp", ".sd"};

bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}

/// Whether two strings of `length` characters are equal, ignoring case. Compares from the end, because
/// numbered names usually differ there.
bool EqualNoCase(const char* a, const char* b, int length)
{
    while (length > 0 && KToLower(a[length - 1]) == KToLower(b[length - 1])) --length;
    return length == 0;
}

/// Reserves memory for `extra` more items. If the array has to grow, it grows by at least `step` items, and
/// by at least half of its size. So adding many items one by one stays fast.
template <typename T>
void ReserveFor(KArrayTemplate<T>& array, int extra, int step)
{
    const int count = array.GetCount();
    if (extra > array.Reserve(0) - count) array.Reserve(count + std::max({extra, step, count / 2}));
}

}  // namespace

int UnSpaceBeginEndStringAndFindDigit(const char* source, char* target, int& counterPosition)
{
    std::string_view name(source);
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    if (name.empty()) name = kDefaultName;

    const size_t length = name.size();
    std::memmove(target, name.data(), length);
    target[length] = '\0';
    name = std::string_view(target, length);

    size_t digits = length;
    while (digits > 0 && IsDigit(name[digits - 1])) --digits;
    if (digits < length) {
        for (std::string_view extension : kNumberedExtensions) {
            if (digits < extension.size() ||
                name.substr(digits - extension.size(), extension.size()) != extension)
                continue;
            ++digits;
            break;
        }
    }
    counterPosition = int(digits);
    return int(length);
}

void PutEndDigitString(char* text, int position, int value)
{
    char digits[16];
    const auto end = std::to_chars(digits, digits + sizeof digits, value).ptr;
    *std::copy(digits, end, text + position) = '\0';
}

KUniqueNameObjectList::KUniqueNameObjectList(int hashBits, int growthStep)
    : mHashMask(hashBits < 1 ? 1 : (1 << std::min(hashBits, 30)) - 1), mGrowthStep(std::max(growthStep, 1))
{
    mBuckets.AddMultiple(unsigned(mHashMask) + 1);
}

KUniqueNameObjectList::~KUniqueNameObjectList() = default;

const char* KUniqueNameObjectList::AddObject(const char* name, const void* object)
{
    if (!name || !*name || !object) return nullptr;

    std::string unique(std::max(std::strlen(name), kDefaultName.size()), '\0');
    int counterPosition = 0;
    unique.resize(size_t(UnSpaceBeginEndStringAndFindDigit(name, unique.data(), counterPosition)));

    int bucket = GetBucket(unique.data(), int(unique.size()));
    if (FindStringInPool(bucket, unique.data(), int(unique.size())) >= 0) {
        uint64_t& nextCounter = mNextCounters[unique.c_str()];
        uint64_t counter = 1;
        if (size_t(counterPosition) < unique.size()) {
            counter = uint64_t(ParseInt64(unique.c_str() + counterPosition)) + 1;
            unique.resize(size_t(counterPosition));
        } else {
            unique += ' ';
        }
        const std::string stem = unique;
        counter = std::max(counter, nextCounter);
        do {
            nextCounter = counter;
            unique = stem + std::to_string(counter++);
            bucket = GetBucket(unique.data(), int(unique.size()));
        } while (FindStringInPool(bucket, unique.data(), int(unique.size())) >= 0);
    }
    return AddObjectAndStringInPool(object, bucket, unique.data(), int(unique.size()));
}

void KUniqueNameObjectList::RemoveObject(const char* name, const void*)
{
    if (!name || !*name) return;
    const int length = int(std::strlen(name));
    const int bucket = GetBucket(name, length);
    int position = 0;
    const int slot = FindStringInPool(bucket, name, length, &position);
    if (slot < 0) return;
    mNextCounters.Clear();

    // Clear the name in the pool, and cut off the unused end of the pool. Gaps before other names remain.
    std::memset(mPool.GetArray() + mSlots[slot].mNameOffset, 0, size_t(mSlots[slot].mNameLength));
    int used = mPool.GetCount();
    while (used > 0 && mPool[used - 1] == '\0') --used;
    mPool.SetCount(used > 0 ? used + 1 : 0);

    mBuckets[bucket].RemoveAt(position);
    mSlots[slot] = {nullptr, -1, -1};
    ++mFreeSlots;
    while (mSlots.GetCount() > 0 && !mSlots.GetLast().mObject) {
        mSlots.RemoveLast();
        --mFreeSlots;
    }
}

void KUniqueNameObjectList::ClearObject()
{
    for (int i = 0; i < mBuckets.GetCount(); ++i) mBuckets[i].Clear();
    mSlots.Clear();
    mPool.Clear();
    mNextCounters.Clear();
    mFreeSlots = 0;
}

const void* KUniqueNameObjectList::GetObjectByName(const char* name) const
{
    if (!name) return nullptr;
    const int length = int(std::strlen(name));
    const int slot = FindStringInPool(GetBucket(name, length), name, length);
    return slot < 0 ? nullptr : GetObjectArrayItemObject(slot);
}

const char* KUniqueNameObjectList::GetNameByObject(const void* object) const
{
    if (!object) return nullptr;
    for (int slot = mSlots.GetCount() - 1; slot >= 0; --slot) {
        if (mSlots[slot].mObject == object) return GetObjectNameByIndex(slot);
    }
    return nullptr;
}

const char* KUniqueNameObjectList::GetObjectNameByIndex(int index) const
{
    if (index < 0 || index >= mSlots.GetCount()) return nullptr;
    const KSlot& slot = mSlots[index];
    return slot.mObject ? mPool.GetArray() + slot.mNameOffset : "Empty Space";
}

int KUniqueNameObjectList::GetBucket(const char* name, int length) const
{
    unsigned sum = 0;
    for (int i = 0; i < length; ++i) sum += unsigned(int((signed char)name[i]));
    return int(sum & unsigned(mHashMask));
}

const char* KUniqueNameObjectList::AddObjectAndStringInPool(const void* object, int bucket, const char* name,
                                                            int length)
{
    ReserveFor(mSlots, 1, mGrowthStep);
    ReserveFor(mBuckets[bucket], 1, mGrowthStep);
    ReserveFor(mPool, length + 1, 16 * mGrowthStep);

    const int offset = mPool.GetCount();
    mPool.AddMultiple(unsigned(length) + 1);
    std::memcpy(mPool.GetArray() + offset, name, size_t(length));

    const KSlot entry = {object, offset, length};
    int slot = 0;
    if (mFreeSlots > 0) {
        while (mSlots[slot].mObject) ++slot;
        mSlots[slot] = entry;
        --mFreeSlots;
    } else {
        slot = mSlots.Add(entry);
    }
    mBuckets[bucket].Add(slot);
    return mPool.GetArray() + offset;
}

int KUniqueNameObjectList::FindStringInPool(int bucket, const char* name, int length,
                                            int* positionInBucket) const
{
    const KArrayTemplate<int>& slots = mBuckets[bucket];
    for (int i = slots.GetCount() - 1; i >= 0; --i) {
        const KSlot& slot = mSlots[slots[i]];
        if (slot.mNameLength != length || !EqualNoCase(mPool.GetArray() + slot.mNameOffset, name, length))
            continue;
        if (positionInBucket) *positionInBucket = i;
        return slots[i];
    }
    return -1;
}

}  // namespace zemsdk_vq_infra
