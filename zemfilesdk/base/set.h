#pragma once

#include <cstddef>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Maps keys to references. A key is a number, and a reference is a pointer or a number that the caller
/// chooses. The entries are sorted by key.
///
/// If a key occurs several times, functions that look for the key find the entry that was added last. Don't
/// use 0 as a reference: `Get` also returns 0 for missing keys, and `Remove` ignores entries with this
/// reference. The table grows by `itemsPerBlock` entries at a time, and throws `std::bad_alloc` if there
/// isn't enough memory.
class ZEMSDK_API KSet {
public:
    KSet(int itemsPerBlock = 20);
    KSet(const KSet& other);
    KSet& operator=(const KSet& other);
    ~KSet();

    void Clear();

    /// Adds an entry. Always returns true.
    bool Add(size_t key, size_t reference);

    /// Returns the reference of a key, and stores the index of its entry in `index`. If the table doesn't
    /// contain the key, returns 0 and sets `index` to -1.
    size_t Get(size_t key, int* index = nullptr) const;
    int GetCount() const { return mCount; }

    /// Returns the reference at `index`, and stores its key in `key`. If the index is out of range, returns 0
    /// and leaves `key` unchanged.
    size_t GetFromIndex(int index, size_t* key = nullptr) const;

    /// Changes the reference of an existing key. Returns false if the table doesn't contain the key.
    bool SetItem(size_t key, size_t reference);

    bool Remove(size_t key);
    bool RemoveFromIndex(int index);

    /// Removes all entries with this reference. Returns false if there are none.
    bool RemoveItem(size_t reference);

    /// Does nothing, because the table is always sorted. Returns true.
    bool Sort() const { return true; }

    /// Swaps the key and the reference of each entry, and sorts the table by the new keys. Returns true.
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

/// Maps strings to references. The entries are sorted by string. The table stores copies of the strings, and
/// ignores the case of ASCII letters by default. Otherwise, it works like `KSet`.
class ZEMSDK_API KCharPtrSet {
public:
    KCharPtrSet(int itemsPerBlock = 20);
    KCharPtrSet(const KCharPtrSet&) = delete;
    KCharPtrSet& operator=(const KCharPtrSet&) = delete;
    ~KCharPtrSet();

    void Clear();

    /// Sets whether the keys are case-sensitive. Call this only while the table is empty, because it doesn't
    /// sort existing entries again.
    void SetCaseSensitive(bool caseSensitive) { mCaseSensitive = caseSensitive; }

    void Add(const char* key, size_t reference);

    /// Returns the reference of a key, and stores the index of its entry in `index`. If the table doesn't
    /// contain the key, returns 0 and sets `index` to -1.
    size_t Get(const char* key, int* index = nullptr) const;
    int GetCount() const { return mCount; }

    /// Returns the reference at `index`, and stores its key in `key`. The key belongs to the table. If the
    /// index is out of range, returns 0 and leaves `key` unchanged.
    size_t GetFromIndex(int index, const char** key = nullptr) const;

    /// Returns the reference at `index`, without checking the index.
    size_t& operator[](int index) { return mTable[index].mReference; }

    bool Remove(const char* key);

    /// Removes the entry at `index`. Does nothing if the index is out of range, such as the index -1 that
    /// `Get` stores for a missing key.
    void RemoveFromIndex(int index);

    /// Does nothing, because the table is always sorted.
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
