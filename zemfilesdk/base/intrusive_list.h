#pragma once

namespace zemsdk_vq_infra {

template <typename T, int NodeIndex>
class KIntrusiveList;

/// The place of one object in one list. The object holds the node; when the node goes, it leaves its list.
template <typename T>
class KListNode {
public:
    explicit KListNode(T* owner = nullptr) : mOwner(owner) {}
    ~KListNode() { Unlink(); }
    KListNode(const KListNode&) = delete;
    KListNode& operator=(const KListNode&) = delete;

    /// The object that holds the node; null for the head of a list.
    T* GetOwner() const { return mOwner; }
    KListNode* GetNext() const { return mNext; }
    KListNode* GetPrevious() const { return mPrevious; }
    bool IsLinked() const { return mNext != nullptr; }

    void Unlink()
    {
        if (!mNext) return;
        mNext->mPrevious = mPrevious;
        mPrevious->mNext = mNext;
        mNext = mPrevious = nullptr;
    }

private:
    template <typename, int>
    friend class KIntrusiveList;

    KListNode* mNext = nullptr;
    KListNode* mPrevious = nullptr;
    T* mOwner;
};

/// A list whose links live in its objects: nothing is allocated, and an object leaves in constant time.
///
/// `T` gives its nodes through `KListNode<T>& GetListNode(int index)`; an object may be in one list for each
/// node that it holds. The list never owns its objects.
template <typename T, int NodeIndex = 0>
class KIntrusiveList {
public:
    /// Iterates over the objects of a list.
    class Iterator {
    public:
        explicit Iterator(const KListNode<T>* node) : mNode(node) {}
        T& operator*() const { return *mNode->GetOwner(); }
        T* operator->() const { return mNode->GetOwner(); }
        Iterator& operator++()
        {
            mNode = mNode->GetNext();
            return *this;
        }
        bool operator==(const Iterator& other) const { return mNode == other.mNode; }
        bool operator!=(const Iterator& other) const { return mNode != other.mNode; }

    private:
        const KListNode<T>* mNode;
    };

    KIntrusiveList() { mHead.mNext = mHead.mPrevious = &mHead; }
    ~KIntrusiveList()
    {
        while (!IsEmpty()) mHead.mNext->Unlink();
    }

    bool IsEmpty() const { return mHead.mNext == &mHead; }
    /// Null when the list is empty.
    T* GetFirst() const { return mHead.mNext->GetOwner(); }
    /// The node before the first and after the last object.
    KListNode<T>* GetHead() { return &mHead; }

    /// Appends; an object that is in a list through the same node leaves that first.
    void PushBack(T& object)
    {
        KListNode<T>& node = object.GetListNode(NodeIndex);
        node.Unlink();
        node.mNext = &mHead;
        node.mPrevious = mHead.mPrevious;
        mHead.mPrevious->mNext = &node;
        mHead.mPrevious = &node;
    }

    /// Compares addresses only, so that asking for an object that is gone is safe.
    bool Contains(const T* object) const
    {
        for (const T& member : *this)
            if (&member == object) return true;
        return false;
    }

    Iterator begin() const { return Iterator(mHead.mNext); }
    Iterator end() const { return Iterator(&mHead); }

private:
    KListNode<T> mHead;
};

}  // namespace zemsdk_vq_infra
