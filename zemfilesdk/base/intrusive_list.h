#pragma once

namespace zemsdk_vq_infra {

template <typename T, int NodeIndex>
class KIntrusiveList;

/// Links an object to its neighbors in a `KIntrusiveList`. The object contains the node as a member, so it is
/// removed from the list when it is destroyed.
template <typename T>
class KListNode {
public:
    explicit KListNode(T* owner = nullptr) : mOwner(owner) {}
    ~KListNode() { Unlink(); }
    KListNode(const KListNode&) = delete;
    KListNode& operator=(const KListNode&) = delete;

    /// Returns the object that contains this node. Returns null for the head of a list, because the head
    /// belongs to no object.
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

/// A linked list that stores its links in the objects themselves. So adding an object needs no memory, and
/// removing an object takes constant time.
///
/// Objects of type `T` contain the links as `KListNode` members. `T` needs a function
/// `GetListNode(int index)` that returns these members. An object with several of them can be in several
/// lists at the same time. `NodeIndex` is the index of the member that this list uses. The list doesn't own
/// its objects.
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
    /// Returns the first object, or null if the list is empty.
    T* GetFirst() const { return mHead.mNext->GetOwner(); }
    /// Returns the head of the list: a node that belongs to no object. The list is circular, so the head
    /// comes before the first object and after the last one.
    KListNode<T>* GetHead() { return &mHead; }

    /// Appends an object. If the object is already in a list that uses the same `NodeIndex`, first removes it
    /// from that list.
    void PushBack(T& object)
    {
        KListNode<T>& node = object.GetListNode(NodeIndex);
        node.Unlink();
        node.mNext = &mHead;
        node.mPrevious = mHead.mPrevious;
        mHead.mPrevious->mNext = &node;
        mHead.mPrevious = &node;
    }

    /// Whether the list contains the object. Compares only addresses, so `object` can point to an object that
    /// has been destroyed.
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
