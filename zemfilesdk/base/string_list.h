#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <new>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A text with a value whose meaning the caller chooses.
class KStringListItem {
public:
    KStringListItem() = default;
    KStringListItem(const char* text, size_t reference) : mString(text), mReference(reference) {}

    KString mString;
    size_t mReference = 0;
};

/// An ordered list of texts with references. It owns its items, which are made with plain new.
///
/// Positions count from 0 and -1 means that nothing was found. GetStringAt and SetStringAt answer for a
/// position beyond the end; the other operations want an existing one. The order is that of insertion until
/// Sort is called, and the list doesn't keep itself sorted.
template <typename Type>
class ZEMSDK_API KStringListTemplate {
public:
    KStringListTemplate() = default;
    KStringListTemplate(const KStringListTemplate&) = delete;
    KStringListTemplate& operator=(const KStringListTemplate&) = delete;
    virtual ~KStringListTemplate() { DeleteItems(); }

    virtual bool SetStringAt(int index, const char* text)
    {
        if (index >= GetCount()) return false;
        mList[index]->mString = text;
        return true;
    }

    /// Inserts before `index`, or appends when that is beyond the end. Returns the position, or -1 without
    /// memory; the list then stays as it was.
    virtual int InsertAt(int index, const char* text, size_t reference)
    {
        Type* item = new Type(text, reference);
        const int position = InsertItemAt(index, item);
        if (position < 0) delete item;
        return position;
    }

    virtual void RemoveAt(int index) { delete mList.RemoveAt(index); }

    /// Deletes the items and releases the memory of the list.
    virtual void Clear() { DeleteItems(); }

    /// Appends the texts of all items to `text`, with "~" between them.
    virtual void GetText(KString& text) const
    {
        for (int i = 0; i < GetCount(); ++i) {
            if (i > 0) text += '~';
            text += mList[i]->mString;
        }
    }

    /// Replaces the list by the pieces of `text`, each ended by a "~"; the last one may go without. Returns
    /// the last position, or 0 when there are no items.
    virtual int SetText(const char* text)
    {
        // A copy, since the text may belong to an item of this list.
        const KString whole(text);
        Clear();
        int last = 0;
        const char* piece = whole.Buffer();
        while (const char* end = std::strchr(piece, '~')) {
            last = InsertAt(GetCount(), KString(piece, size_t(end - piece)), 0);
            if (last < 0) return last;
            piece = end + 1;
        }
        if (*piece) last = InsertAt(GetCount(), piece, 0);
        return last;
    }

    int Add(const char* text, size_t reference = 0) { return InsertAt(GetCount(), text, reference); }

    /// The list takes the item over, unless the answer is -1.
    int AddItem(Type* item) { return mList.Add(item); }
    int InsertItemAt(int index, Type* item) { return mList.InsertAt(index, item); }

    int GetCount() const { return mList.GetCount(); }
    Type* GetItemAt(int index) const { return mList[index]; }
    KString& operator[](int index) const { return mList[index]->mString; }
    /// Null beyond the end.
    char* GetStringAt(int index) const
    {
        return index < GetCount() ? mList[index]->mString.Buffer() : nullptr;
    }
    size_t GetReferenceAt(int index) const { return mList[index]->mReference; }
    void SetReferenceAt(int index, size_t reference) { mList[index]->mReference = reference; }

    /// The first item with exactly that text, or with that reference.
    int FindIndex(const char* text) const
    {
        return FindFirst([text](const Type& item) { return item.mString == text; });
    }
    int FindIndex(size_t reference) const
    {
        return FindFirst([reference](const Type& item) { return item.mReference == reference; });
    }
    /// 0 when there is no such text.
    size_t FindReference(const char* text) const
    {
        const int index = FindIndex(text);
        return index < 0 ? 0 : GetReferenceAt(index);
    }
    /// That very item, not an equal one.
    int Find(const Type& item) const { return FindItem(&item); }
    int FindItem(const Type* item) const
    {
        return FindFirst([item](const Type& other) { return &other == item; });
    }

    /// Orders the items without regard to case.
    void Sort()
    {
        std::stable_sort(mList.GetArray(), mList.GetArray() + GetCount(), [](const Type* a, const Type* b) {
            return KCompareNoCase(a->mString, b->mString) < 0;
        });
    }

    /// The place of an equal text in a list that Sort has ordered; null when there is none.
    Type** FindEqual(const char* text) const { return FindSorted(text, KCompareNoCase); }
    /// The same for a list that is ordered by bytes, which Sort only does when no letter is upper case.
    Type** FindCaseSensitive(const char* text) const
    {
        return FindSorted(text ? text : "", [](const char* a, const char* b) { return std::strcmp(a, b); });
    }

    void RemoveLast()
    {
        if (GetCount() > 0) RemoveAt(GetCount() - 1);
    }
    /// Removes and deletes that very item; false when it isn't in the list.
    bool Remove(Type& item) { return RemoveFound(Find(item)); }
    bool RemoveIt(Type& item) { return Remove(item); }
    /// Removes the first item with exactly that text.
    bool Remove(const char* text) { return RemoveFound(FindIndex(text)); }

private:
    void DeleteItems() { KDeleteArrayElements(mList); }

    bool RemoveFound(int index)
    {
        if (index < 0) return false;
        RemoveAt(index);
        return true;
    }

    template <typename Test>
    int FindFirst(Test test) const
    {
        for (int i = 0; i < GetCount(); ++i) {
            if (test(*mList[i])) return i;
        }
        return -1;
    }

    template <typename Compare>
    Type** FindSorted(const char* text, Compare compare) const
    {
        Type** end = mList.GetArray() + GetCount();
        Type** slot =
            std::lower_bound(mList.GetArray(), end, text, [compare](const Type* item, const char* wanted) {
                return compare(item->mString, wanted) < 0;
            });
        return slot != end && compare((*slot)->mString, text) == 0 ? slot : nullptr;
    }

    KArrayTemplate<Type*> mList;
};

/// The list of texts that interfaces use. Copies hold items of their own.
class ZEMSDK_API KStringList : public KStringListTemplate<KStringListItem> {
public:
    KStringList() = default;
    KStringList(const KStringList& other);
    KStringList& operator=(const KStringList& other);
    ~KStringList() override;

    void CopyFrom(const KStringList* source);
};

}  // namespace zemsdk_vq_infra
