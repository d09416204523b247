#pragma once

#include <cstdint>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Writes `source` without the blanks around it to `target`, or "Default" when nothing is left, and returns
/// the length. `target` holds the length of `source` and a NUL, and at least 8 bytes.
///
/// `counterPosition` receives the start of the digits at the end, or the length when there are none. The
/// digit of endings such as ".mp3" counts as part of the name.
ZEMSDK_API int UnSpaceBeginEndStringAndFindDigit(const char* source, char* target, int& counterPosition);

/// Writes `value` and a NUL at `text` + `position`.
ZEMSDK_API void PutEndDigitString(char* text, int position, int value);

/// A table of objects by name that gives each object a name of its own: when "Box" is taken, the next ones
/// become "Box 1" and "Box 2"; when "Box7" is taken, the next one becomes "Box8".
///
/// Names collide when they differ at most in case and the sums of their bytes fall into the same bucket, so
/// "Ab" and "aB" do and "Box" and "BOX" usually don't.
///
/// Every name that the table returns is valid until the next addition or removal.
class ZEMSDK_API KUniqueNameObjectList {
public:
    /// 2 to the power of `hashBits` buckets. The tables grow by `growthStep` entries.
    KUniqueNameObjectList(int hashBits = 8, int growthStep = 64);
    KUniqueNameObjectList(const KUniqueNameObjectList&) = delete;
    KUniqueNameObjectList& operator=(const KUniqueNameObjectList&) = delete;
    ~KUniqueNameObjectList();

    /// Returns the name that the object got; null when `name` is empty or there is no object.
    const char* AddObject(const char* name, const void* object);
    /// Removes what is stored under `name`; which object that is doesn't matter.
    void RemoveObject(const char* name, const void* object);
    void ClearObject();

    const void* GetObjectByName(const char* name) const;
    /// Null when the table doesn't hold the object.
    const char* GetNameByObject(const void* object) const;
    /// The names by slot: "Empty Space" where an object was removed, null beyond the last one.
    const char* GetObjectNameByIndex(int index) const;

private:
    struct KSlot {
        const void* mObject;  // null where the slot is free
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
    KArrayTemplate<char> mPool;  // the names, each with its NUL
    KArrayTemplate<KArrayTemplate<int>> mBuckets;
    // For names that have collided since the last removal: the number below which all are taken.
    KMap<KString, uint64_t> mNextCounters;
};

}  // namespace zemsdk_vq_infra
