#pragma once

#include <cstdint>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Copies `source` to `target` without spaces at the start and the end. If nothing is left, writes "Default".
/// Returns the length of the result. `target` needs room for `source` with its NUL, and at least 8 bytes.
///
/// Sets `counterPosition` to the start of the number at the end of the name, or to the length of the name if
/// there is no number. A digit that belongs to an extension such as ".mp3" isn't part of the number.
ZEMSDK_API int UnSpaceBeginEndStringAndFindDigit(const char* source, char* target, int& counterPosition);

/// Writes `value` in decimal, followed by a NUL, to `text` at `position`.
ZEMSDK_API void PutEndDigitString(char* text, int position, int value);

/// A table of objects that gives each object a unique name. If you add three objects with the name "Box",
/// they get the names "Box", "Box 1" and "Box 2". If you add two objects with the name "Box7", they get the
/// names "Box7" and "Box8".
///
/// Two names that differ only in case count as equal if the sums of their bytes fall into the same hash
/// bucket. So "Ab" and "aB" are equal, but "Box" and "BOX" usually aren't.
///
/// Pointers to names are valid until the next object is added or removed.
class ZEMSDK_API KUniqueNameObjectList {
public:
    /// Creates a table with 2 to the power of `hashBits` hash buckets. When one of its arrays is full, this
    /// array grows by at least `growthStep` items.
    KUniqueNameObjectList(int hashBits = 8, int growthStep = 64);
    KUniqueNameObjectList(const KUniqueNameObjectList&) = delete;
    KUniqueNameObjectList& operator=(const KUniqueNameObjectList&) = delete;
    ~KUniqueNameObjectList();

    /// Adds an object and returns the unique name that it gets. Returns null if `name` is empty or `object`
    /// is null.
    const char* AddObject(const char* name, const void* object);
    /// Removes the object with this name. `object` is ignored.
    void RemoveObject(const char* name, const void* object);
    void ClearObject();

    const void* GetObjectByName(const char* name) const;
    /// Returns the name of an object, or null if the object isn't in the table.
    const char* GetNameByObject(const void* object) const;
    /// Returns the name of the object at `index`. Returns "Empty Space" if this object has been removed, and
    /// null if `index` is out of range.
    const char* GetObjectNameByIndex(int index) const;

private:
    struct KSlot {
        const void* mObject;  // null if the slot is free
        int mNameOffset;
        int mNameLength;
    };

    int GetBucket(const char* name, int length) const;
    const char* AddObjectAndStringInPool(const void* object, int bucket, const char* name, int length);
    int FindStringInPool(int bucket, const char* name, int length, int* positionInBucket = nullptr) const;
    const void* GetObjectArrayItemObject(int slot) const { return mSlots[slot].mObject; }

    int mHashMask;
    int mGrowthStep;
    int mFreeSlots = 0;
    KArrayTemplate<KSlot> mSlots;
    KArrayTemplate<char> mPool;  // the names, each followed by a NUL
    KArrayTemplate<KArrayTemplate<int>> mBuckets;
    // If a name is already in use, `AddObject` makes it unique with a number at its end. For each such name,
    // this map contains the first number to try. `RemoveObject` clears the map, because lower numbers can be
    // free afterwards.
    KMap<KString, uint64_t> mNextCounters;
};

}  // namespace zemsdk_vq_infra
