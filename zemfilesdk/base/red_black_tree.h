#pragma once

#include <cstddef>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KString;

/// A pair of values, like `std::pair`.
template <typename FIRST, typename SECOND>
struct KPair {
    KPair() : mFirst(), mSecond() {}
    KPair(const FIRST& first, const SECOND& second) : mFirst(first), mSecond(second) {}

    FIRST mFirst;
    SECOND mSecond;
};

/// Compares two values with the operator `<`. Returns a negative number if `a` is less than `b`, 0 if they
/// are equal, and a positive number if `a` is greater. If you write your own comparison for `KMap` or
/// `KSet2`, it has to return such numbers too.
template <typename T>
struct KZemLessCompare {
    int operator()(const T& a, const T& b) const { return a < b ? -1 : b < a ? 1 : 0; }
};

/// Compares strings with `strcmp`. A container with this comparison stores only the pointers to its keys. So
/// each string must exist as long as the container uses it as a key.
struct KCharCompare {
    int operator()(const char* a, const char* b) const { return std::strcmp(a, b); }
};

using KZemMapKStringCompare = KZemLessCompare<KString>;

/// Allocates the records of a `KRedBlackTree` with `ZemSdkMalloc`.
///
/// You can write your own allocator class, which needs the same functions. Its constructor receives the size
/// of a record in bytes, and its assignment operator has to copy this size. The tree frees all its records
/// before it destroys the allocator.
class ZEMSDK_API KBaseAllocator {
public:
    explicit KBaseAllocator(size_t recordSize) : mRecordSize(recordSize) {}

    void* AllocateRecords(size_t count = 1);
    void FreeMemory(void* record);
    size_t GetRecordSize() const { return mRecordSize; }
    void Reserve(size_t) {}

private:
    size_t mRecordSize;
};

/// A key and its value, as stored in a `KMap`.
template <typename KEY, typename VALUE>
class KKeyValuePair {
public:
    using KeyType = KEY;

    KKeyValuePair(const KEY& key, const VALUE& value) : mKey(key), mValue(value) {}

    const KEY& GetKey() const { return mKey; }
    VALUE& GetValue() { return mValue; }
    const VALUE& GetValue() const { return mValue; }

private:
    KEY mKey;
    VALUE mValue;
};

/// A value of a `KSet2`. The value is also its own key.
template <typename VALUE>
class KValue {
public:
    using KeyType = VALUE;

    explicit KValue(const VALUE& value) : mValue(value) {}

    const VALUE& GetKey() const { return mValue; }
    const VALUE& GetValue() const { return mValue; }

private:
    VALUE mValue;
};

/// Iterates over the records of a `KRedBlackTree` in ascending order of their keys.
template <typename RECORD>
class RedBack_IteratorType {
public:
    explicit RedBack_IteratorType(RECORD* record = nullptr) : mRecord(record) {}

    /// Converts an iterator to a `RedBack_ConstIteratorType`.
    template <typename OTHER, typename = std::enable_if_t<std::is_same_v<const OTHER, RECORD>>>
    RedBack_IteratorType(const RedBack_IteratorType<OTHER>& other) : mRecord(other.operator->())
    {
    }

    RECORD& operator*() const { return *mRecord; }
    RECORD* operator->() const { return mRecord; }

    RedBack_IteratorType& operator++()
    {
        mRecord = mRecord->Successor();
        return *this;
    }
    RedBack_IteratorType operator++(int)
    {
        const RedBack_IteratorType before = *this;
        ++*this;
        return before;
    }

    friend bool operator==(RedBack_IteratorType a, RedBack_IteratorType b) { return a.mRecord == b.mRecord; }
    friend bool operator!=(RedBack_IteratorType a, RedBack_IteratorType b) { return a.mRecord != b.mRecord; }

private:
    RECORD* mRecord;
};

template <typename RECORD>
using RedBack_ConstIteratorType = RedBack_IteratorType<const RECORD>;

/// A balanced binary tree, in which `KMap` and `KSet2` store their records. Its keys are unique and sorted.
/// Finding, inserting and removing a record takes logarithmic time.
///
/// A record keeps its address until it is removed, even if other records are inserted or removed. If there
/// isn't enough memory, functions throw `std::bad_alloc`, and the tree remains valid.
template <typename DATA_TYPE, typename COMPARE, typename ALLOCATOR = KBaseAllocator>
class KRedBlackTree {
public:
    using DataType = DATA_TYPE;
    using KeyType = typename DATA_TYPE::KeyType;

    /// An item of the tree, with a key and a value.
    class RecordType {
    public:
        const KeyType& GetKey() const { return mData.GetKey(); }
        decltype(auto) GetValue() { return mData.GetValue(); }
        decltype(auto) GetValue() const { return mData.GetValue(); }

        /// Returns the record with the next greater key, or null if this is the last record.
        RecordType* Successor() { return const_cast<RecordType*>(std::as_const(*this).Successor()); }
        const RecordType* Successor() const
        {
            if (mRightChild) {
                return mRightChild->Leftmost();
            }
            const RecordType* record = this;
            while (record->mParent && record == record->mParent->mRightChild) {
                record = record->mParent;
            }
            return record->mParent;
        }

    private:
        friend class KRedBlackTree;

        enum EColor : unsigned int { eRed = 0, eBlack = 1 };

        template <typename... ARGS>
        explicit RecordType(const ARGS&... data) : mData(data...), mColor(eRed)
        {
        }

        RecordType* Leftmost() { return const_cast<RecordType*>(std::as_const(*this).Leftmost()); }
        const RecordType* Leftmost() const
        {
            const RecordType* record = this;
            while (record->mLeftChild) {
                record = record->mLeftChild;
            }
            return record;
        }

        DATA_TYPE mData;
        RecordType* mParent = nullptr;
        RecordType* mLeftChild = nullptr;
        RecordType* mRightChild = nullptr;
        unsigned int mColor : 2;
    };

    using IteratorType = RedBack_IteratorType<RecordType>;
    using ConstIteratorType = RedBack_ConstIteratorType<RecordType>;

    KRedBlackTree() : mAllocator(sizeof(RecordType)) {}
    KRedBlackTree(const KRedBlackTree& other) : KRedBlackTree() { *this = other; }
    ~KRedBlackTree() { Clear(); }

    /// Replaces the records with copies of those in the other tree. Copies the structure of the tree as well,
    /// so no keys have to be compared.
    KRedBlackTree& operator=(const KRedBlackTree& other)
    {
        if (this != &other) {
            Clear();
            mAllocator = other.mAllocator;
            try {
                Duplicate(other.mRoot, nullptr, mRoot);
            } catch (...) {
                Clear();
                throw;
            }
            mSize = other.mSize;
        }
        return *this;
    }

    /// Inserts a record. Returns the new record and true. If the key already exists, leaves the tree
    /// unchanged, and returns the existing record and false.
    template <typename... VALUE>
    KPair<RecordType*, bool> Insert(const KeyType& key, const VALUE&... value)
    {
        RecordType* parent = nullptr;
        RecordType** link = &mRoot;
        while (*link) {
            parent = *link;
            const int order = mCompare(parent->GetKey(), key);
            if (order == 0) {
                return {parent, false};
            }
            link = order < 0 ? &parent->mRightChild : &parent->mLeftChild;
        }
        RecordType* record = CreateRecord(key, value...);
        record->mParent = parent;
        *link = record;
        ++mSize;
        RepairInsertion(record);
        return {record, true};
    }

    /// Removes the record with this key. Returns the number of removed records, 0 or 1. `key` can be a
    /// reference to the key in the record itself.
    int Remove(const KeyType& key)
    {
        RecordType* record = Find(key);
        if (!record) {
            return 0;
        }
        Unlink(record);
        --mSize;
        DestroyRecord(record);
        return 1;
    }

    RecordType* Find(const KeyType& key) { return const_cast<RecordType*>(std::as_const(*this).Find(key)); }
    const RecordType* Find(const KeyType& key) const
    {
        const RecordType* record = mRoot;
        while (record) {
            const int order = mCompare(record->GetKey(), key);
            if (order == 0) {
                break;
            }
            record = order < 0 ? record->mRightChild : record->mLeftChild;
        }
        return record;
    }

    /// Returns the record with the smallest key that is greater than `key`, or null if there is none.
    RecordType* UpperBound(const KeyType& key)
    {
        return const_cast<RecordType*>(std::as_const(*this).UpperBound(key));
    }
    const RecordType* UpperBound(const KeyType& key) const
    {
        const RecordType* candidate = nullptr;
        const RecordType* record = mRoot;
        while (record) {
            if (mCompare(record->GetKey(), key) > 0) {
                candidate = record;
                record = record->mLeftChild;
            } else {
                record = record->mRightChild;
            }
        }
        return candidate;
    }

    /// `Minimum` returns the record with the smallest key, and `Maximum` the record with the greatest key.
    /// Both return null if the tree is empty.
    RecordType* Minimum() { return mRoot ? mRoot->Leftmost() : nullptr; }
    const RecordType* Minimum() const { return mRoot ? mRoot->Leftmost() : nullptr; }
    RecordType* Maximum() { return const_cast<RecordType*>(std::as_const(*this).Maximum()); }
    const RecordType* Maximum() const
    {
        const RecordType* record = mRoot;
        while (record && record->mRightChild) {
            record = record->mRightChild;
        }
        return record;
    }

    IteratorType Begin() { return IteratorType(Minimum()); }
    ConstIteratorType Begin() const { return ConstIteratorType(Minimum()); }
    IteratorType End() { return IteratorType(); }
    ConstIteratorType End() const { return ConstIteratorType(); }

    int GetSize() const { return mSize; }
    bool Empty() const { return mSize == 0; }

    void Clear()
    {
        DestroySubtree(mRoot);
        mRoot = nullptr;
        mSize = 0;
    }

    /// Asks the allocator to reserve memory for `count` records. `KBaseAllocator` ignores this.
    void Reserve(unsigned int count) { mAllocator.Reserve(count); }

    /// Whether the tree is valid. Checks the colors, links and order of its records, and their number.
    bool IsSane() const
    {
        int size = 0;
        return !IsRed(mRoot) && GetBlackHeight(mRoot, nullptr, size) > 0 && size == mSize;
    }

private:
    static bool IsRed(const RecordType* record) { return record && record->mColor == RecordType::eRed; }

    template <typename... ARGS>
    RecordType* CreateRecord(const ARGS&... data)
    {
        void* memory = mAllocator.AllocateRecords(1);
        if (!memory) {
            throw std::bad_alloc();
        }
        try {
            return new (memory) RecordType(data...);
        } catch (...) {
            mAllocator.FreeMemory(memory);
            throw;
        }
    }

    void DestroyRecord(RecordType* record)
    {
        record->~RecordType();
        mAllocator.FreeMemory(record);
    }

    void DestroySubtree(RecordType* record)
    {
        if (record) {
            DestroySubtree(record->mLeftChild);
            DestroySubtree(record->mRightChild);
            DestroyRecord(record);
        }
    }

    // Copies a subtree, and stores the root of the copy in `link`. Links each new record to its parent before
    // copying the record's children. So if there isn't enough memory for the children, `Clear` can find and
    // destroy all new records.
    void Duplicate(const RecordType* source, RecordType* parent, RecordType*& link)
    {
        if (source) {
            link = CreateRecord(source->mData);
            link->mParent = parent;
            link->mColor = source->mColor;
            Duplicate(source->mLeftChild, link, link->mLeftChild);
            Duplicate(source->mRightChild, link, link->mRightChild);
        }
    }

    RecordType*& LinkTo(RecordType* record)
    {
        RecordType* parent = record->mParent;
        return !parent ? mRoot : record == parent->mLeftChild ? parent->mLeftChild : parent->mRightChild;
    }

    // Links `child` to the parent of `record`, in place of `record`. `child` can be null.
    void Replace(RecordType* record, RecordType* child)
    {
        LinkTo(record) = child;
        if (child) {
            child->mParent = record->mParent;
        }
    }

    void RotateLeft(RecordType* record)
    {
        RecordType* child = record->mRightChild;
        Replace(record, child);
        record->mRightChild = child->mLeftChild;
        if (record->mRightChild) {
            record->mRightChild->mParent = record;
        }
        child->mLeftChild = record;
        record->mParent = child;
    }

    void RotateRight(RecordType* record)
    {
        RecordType* child = record->mLeftChild;
        Replace(record, child);
        record->mLeftChild = child->mRightChild;
        if (record->mLeftChild) {
            record->mLeftChild->mParent = record;
        }
        child->mRightChild = record;
        record->mParent = child;
    }

    void RepairInsertion(RecordType* record)
    {
        while (IsRed(record->mParent)) {
            RecordType* parent = record->mParent;
            RecordType* grandparent = parent->mParent;
            const bool left = parent == grandparent->mLeftChild;
            RecordType* uncle = left ? grandparent->mRightChild : grandparent->mLeftChild;
            if (IsRed(uncle)) {
                parent->mColor = RecordType::eBlack;
                uncle->mColor = RecordType::eBlack;
                grandparent->mColor = RecordType::eRed;
                record = grandparent;
                continue;
            }
            if (record == (left ? parent->mRightChild : parent->mLeftChild)) {
                left ? RotateLeft(parent) : RotateRight(parent);
                std::swap(record, parent);
            }
            parent->mColor = RecordType::eBlack;
            grandparent->mColor = RecordType::eRed;
            left ? RotateRight(grandparent) : RotateLeft(grandparent);
        }
        mRoot->mColor = RecordType::eBlack;
    }

    // Removes `record` from the tree, but doesn't destroy it. If `record` has two children, the record with
    // the next greater key replaces it. Data isn't moved between records, so pointers to other records remain
    // valid.
    void Unlink(RecordType* record)
    {
        if (record->mLeftChild && record->mRightChild) {
            RecordType* successor = record->mRightChild->Leftmost();
            Unlink(successor);
            successor->mColor = record->mColor;
            Replace(record, successor);
            successor->mLeftChild = record->mLeftChild;
            successor->mRightChild = record->mRightChild;
            for (RecordType* child : {successor->mLeftChild, successor->mRightChild}) {
                if (child) {
                    child->mParent = successor;
                }
            }
            return;
        }
        RecordType* child = record->mLeftChild ? record->mLeftChild : record->mRightChild;
        Replace(record, child);
        if (!IsRed(record)) {
            RepairRemoval(child, record->mParent);
        }
    }

    // Restores the balance after a black child of `parent` has been removed. All paths through `record`,
    // which has replaced that child, now have one black record too few. `record` can be null.
    void RepairRemoval(RecordType* record, RecordType* parent)
    {
        while (parent && !IsRed(record)) {
            const bool left = record == parent->mLeftChild;
            RecordType* sibling = left ? parent->mRightChild : parent->mLeftChild;
            if (IsRed(sibling)) {
                sibling->mColor = RecordType::eBlack;
                parent->mColor = RecordType::eRed;
                left ? RotateLeft(parent) : RotateRight(parent);
                sibling = left ? parent->mRightChild : parent->mLeftChild;
            }
            RecordType* nearChild = left ? sibling->mLeftChild : sibling->mRightChild;
            RecordType* farChild = left ? sibling->mRightChild : sibling->mLeftChild;
            if (!IsRed(nearChild) && !IsRed(farChild)) {
                sibling->mColor = RecordType::eRed;
                record = parent;
                parent = record->mParent;
                continue;
            }
            if (!IsRed(farChild)) {
                nearChild->mColor = RecordType::eBlack;
                sibling->mColor = RecordType::eRed;
                left ? RotateRight(sibling) : RotateLeft(sibling);
                farChild = sibling;
                sibling = nearChild;
            }
            sibling->mColor = parent->mColor;
            parent->mColor = RecordType::eBlack;
            farChild->mColor = RecordType::eBlack;
            left ? RotateLeft(parent) : RotateRight(parent);
            return;
        }
        if (record) {
            record->mColor = RecordType::eBlack;
        }
    }

    // Returns the black height of a subtree: the number of black records on each path from `record` to a
    // leaf, plus 1 for the null pointer at the end of the path. Returns 0 if the subtree is invalid. Adds the
    // number of its records to `size`.
    int GetBlackHeight(const RecordType* record, const RecordType* parent, int& size) const
    {
        if (!record) {
            return 1;
        }
        ++size;
        const RecordType* left = record->mLeftChild;
        const RecordType* right = record->mRightChild;
        const int height = GetBlackHeight(left, record, size);
        const bool sane = record->mParent == parent && !(IsRed(record) && (IsRed(left) || IsRed(right))) &&
                          !(left && mCompare(left->GetKey(), record->GetKey()) >= 0) &&
                          !(right && mCompare(record->GetKey(), right->GetKey()) >= 0) &&
                          height == GetBlackHeight(right, record, size);
        return sane && height ? height + !IsRed(record) : 0;
    }

    RecordType* mRoot = nullptr;
    int mSize = 0;
    mutable COMPARE mCompare;  // `mutable`, because `COMPARE::operator()` needn't be `const`.
    ALLOCATOR mAllocator;
};

/// A map with unique, sorted keys. Functions such as `Find` return a record, or null if there is none. Call
/// `GetKey` and `GetValue` on the record.
template <typename KEY, typename VALUE, typename COMPARE = KZemLessCompare<KEY>,
          typename ALLOCATOR = KBaseAllocator>
class KMap {
public:
    using DataType = KKeyValuePair<KEY, VALUE>;
    using StorageType = KRedBlackTree<DataType, COMPARE, ALLOCATOR>;
    using RecordType = typename StorageType::RecordType;
    using IteratorType = typename StorageType::IteratorType;
    using ConstIteratorType = typename StorageType::ConstIteratorType;

    /// Inserts a key and its value. Returns the new record and true. If the key already exists, leaves its
    /// value unchanged, and returns the existing record and false.
    KPair<RecordType*, bool> Insert(const KEY& key, const VALUE& value) { return mTree.Insert(key, value); }

    /// Removes a key and its value. Returns the number of removed records, 0 or 1.
    int Remove(const KEY& key) { return mTree.Remove(key); }

    RecordType* Find(const KEY& key) { return mTree.Find(key); }
    const RecordType* Find(const KEY& key) const { return mTree.Find(key); }

    /// Returns the record with the smallest key that is greater than `key`, or null if there is none.
    RecordType* UpperBound(const KEY& key) { return mTree.UpperBound(key); }
    const RecordType* UpperBound(const KEY& key) const { return mTree.UpperBound(key); }

    RecordType* Minimum() { return mTree.Minimum(); }
    const RecordType* Minimum() const { return mTree.Minimum(); }
    RecordType* Maximum() { return mTree.Maximum(); }
    const RecordType* Maximum() const { return mTree.Maximum(); }

    /// Returns the value of a key. If the key doesn't exist, first adds it with a default value.
    VALUE& operator[](const KEY& key)
    {
        RecordType* record = Find(key);
        return record ? record->GetValue() : Insert(key, VALUE()).mFirst->GetValue();
    }

    IteratorType Begin() { return mTree.Begin(); }
    ConstIteratorType Begin() const { return mTree.Begin(); }
    IteratorType End() { return mTree.End(); }
    ConstIteratorType End() const { return mTree.End(); }

    int GetSize() const { return mTree.GetSize(); }
    bool Empty() const { return mTree.Empty(); }
    void Clear() { mTree.Clear(); }
    void Reserve(unsigned int count) { mTree.Reserve(count); }

private:
    StorageType mTree;
};

/// A set of unique, sorted values. Functions such as `Find` return a record, or null if there is none. Call
/// `GetValue` on the record.
template <typename VALUE, typename COMPARE = KZemLessCompare<VALUE>, typename ALLOCATOR = KBaseAllocator>
class KSet2 {
public:
    using DataType = KValue<VALUE>;
    using StorageType = KRedBlackTree<DataType, COMPARE, ALLOCATOR>;
    using RecordType = typename StorageType::RecordType;
    using IteratorType = typename StorageType::IteratorType;
    using ConstIteratorType = typename StorageType::ConstIteratorType;

    /// Inserts a value. Returns the new record and true. If the value already exists, returns the existing
    /// record and false.
    KPair<RecordType*, bool> Insert(const VALUE& value) { return mTree.Insert(value); }

    /// Removes a value. Returns the number of removed records, 0 or 1.
    int Remove(const VALUE& value) { return mTree.Remove(value); }

    RecordType* Find(const VALUE& value) { return mTree.Find(value); }
    const RecordType* Find(const VALUE& value) const { return mTree.Find(value); }

    RecordType* Minimum() { return mTree.Minimum(); }
    const RecordType* Minimum() const { return mTree.Minimum(); }
    RecordType* Maximum() { return mTree.Maximum(); }
    const RecordType* Maximum() const { return mTree.Maximum(); }

    IteratorType Begin() { return mTree.Begin(); }
    ConstIteratorType Begin() const { return mTree.Begin(); }
    IteratorType End() { return mTree.End(); }
    ConstIteratorType End() const { return mTree.End(); }

    int GetSize() const { return mTree.GetSize(); }
    bool Empty() const { return mTree.Empty(); }
    void Clear() { mTree.Clear(); }
    void Reserve(unsigned int count) { mTree.Reserve(count); }

    /// Whether both sets contain the same values.
    bool operator==(const KSet2& other) const
    {
        if (this == &other) {
            return true;
        }
        if (GetSize() != other.GetSize()) {
            return false;
        }
        for (auto a = Begin(), b = other.Begin(); a != End(); ++a, ++b) {
            if (!(a->GetValue() == b->GetValue())) {
                return false;
            }
        }
        return true;
    }

    bool operator!=(const KSet2& other) const { return !(*this == other); }

private:
    StorageType mTree;
};

}  // namespace zemsdk_vq_infra
