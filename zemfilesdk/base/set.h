#pragma once

#include <cstddef>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A table from numbers to references (a pointer or a number of the caller's), sorted by key.
///
/// A key may occur several times; lookups then find the entry added last. The reference 0 reads as "no
/// such entry", and `Remove` leaves such an entry alone. The table grows by a fixed number of entries
/// and throws `std::bad_alloc` when it can't.
class ZEMSDK_API KSet {
public:
    KSet(int itemsPerBlock = 20);
    KSet(const KSet& other);
    KSet& operator=(const KSet& other);
    ~KSet();

    void Clear();

    /// Always true.
    bool Add(size_t key, size_t reference);

    /// The reference of the key, its position in `index`; 0 and -1 when there is none.
    size_t Get(size_t key, int* index = nullptr) const;
    int GetCount() const { return mCount; }

    /// The reference and the key at a position; 0 outside the table, and `key` then stays as it was.
    size_t GetFromIndex(int index, size_t* key = nullptr) const;

    /// Replaces the reference of a key that the table holds.
    bool SetItem(size_t key, size_t reference);

    bool Remove(size_t key);
    bool RemoveFromIndex(int index);

    /// Removes every entry with that reference.
    bool RemoveItem(size_t reference);

    /// The table is always sorted; true.
    bool Sort() const { return true; }

    /// Makes the references the keys and the keys the references; true.
    bool Swap() const;

private:
    struct SSet {
        size_t mKey;
        size_t mReference;
    };

    SSet* FindEqual(size_t key) const;
    int FindPosition(size_t key) const;

    SSet* mTable = nullptr;
    int mCount = 0;
    int mBlockCount = 0;
    int mItemsPerBlock;
};

/// A table from texts to references, sorted by key. It keeps copies of the texts and compares them
/// without regard to the case of ASCII letters unless told otherwise; the rest is as in `KSet`.
class ZEMSDK_API KCharPtrSet {
public:
    KCharPtrSet(int itemsPerBlock = 20);
    KCharPtrSet(const KCharPtrSet&) = delete;
    KCharPtrSet& operator=(const KCharPtrSet&) = delete;
    ~KCharPtrSet();

    void Clear();

    /// To be set while the table is empty: it does not sort again.
    void SetCaseSensitive(bool caseSensitive) { mCaseSensitive = caseSensitive; }

    void Add(const char* key, size_t reference);

    /// The reference of the key, its position in `index`; 0 and -1 when there is none.
    size_t Get(const char* key, int* index = nullptr) const;
    int GetCount() const { return mCount; }

    /// The reference and the table's own key text at a position; 0 outside the table, and `key` then
    /// stays as it was.
    size_t GetFromIndex(int index, const char** key = nullptr) const;

    /// The reference at a position, which is not checked.
    size_t& operator[](int index) { return mTable[index].mReference; }

    bool Remove(const char* key);

    /// A position outside the table, such as the -1 of a failed `Get`, changes nothing.
    void RemoveFromIndex(int index);

    /// The table is always sorted.
    void Sort() {}

private:
    struct SCharPtrSet {
        char* mKey;
        size_t mReference;
    };

    int Compare(const char* a, const char* b) const;
    SCharPtrSet* FindEqual(const char* key) const;
    int FindPosition(const char* key) const;

    SCharPtrSet* mTable = nullptr;
    int mCount = 0;
    int mBlockCount = 0;
    int mItemsPerBlock;
    bool mCaseSensitive = false;
};

}  // namespace zemsdk_vq_infra
