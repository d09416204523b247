#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <new>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// An item of a string list: a string with a reference, which is a number that the host can use as it likes.
class KStringListItem {
public:
    KStringListItem() = default;
    KStringListItem(const char* text, size_t reference) : mString(text), mReference(reference) {}

    KString mString;
    size_t mReference = 0;
};

/// A list of strings, each with a reference: a number that the host can use as it likes. The list owns its
/// items, and deletes them with `delete`.
///
/// Indices start at 0, and -1 means that nothing was found. Only `GetStringAt`, `SetStringAt` and the
/// functions that insert items accept an index beyond the end.
///
/// The list isn't sorted automatically. If you add items after a call of `Sort`, call `Sort` again.
template <typename Type>
class ZEMSDK_TEMPLATE_API KStringListTemplate {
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

    /// Inserts a new item at `index`, or appends it if `index` is beyond the end. Returns the index of the
    /// item. If there is no memory to enlarge the list, returns -1 and leaves the list unchanged.
    virtual int InsertAt(int index, const char* text, size_t reference)
    {
        Type* item = new Type(text, reference);
        const int position = InsertItemAt(index, item);
        if (position < 0) delete item;
        return position;
    }

    virtual void RemoveAt(int index) { delete mList.RemoveAt(index); }

    /// Deletes all items and releases the memory of the list.
    virtual void Clear() { DeleteItems(); }

    /// Appends the strings of all items to `text`, with "~" between them.
    virtual void GetText(KString& text) const
    {
        for (int i = 0; i < GetCount(); ++i) {
            if (i > 0) text += '~';
            text += mList[i]->mString;
        }
    }

    /// Replaces all items with the parts of `text` that are separated by "~". A "~" at the end of `text` adds
    /// no empty item. Returns the index of the last item, or 0 if there are no items. Returns -1 if there is
    /// no memory.
    virtual int SetText(const char* text)
    {
        // Copy `text`, because it can belong to an item that `Clear` deletes.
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

    /// `AddItem` and `InsertItemAt` add an existing item, which must have been created with `new`, and return
    /// its index. The list then owns the item. If there is no memory, they return -1, and the caller still
    /// owns the item.
    int AddItem(Type* item) { return mList.Add(item); }
    int InsertItemAt(int index, Type* item) { return mList.InsertAt(index, item); }

    int GetCount() const { return mList.GetCount(); }
    Type* GetItemAt(int index) const { return mList[index]; }
    KString& operator[](int index) const { return mList[index]->mString; }
    /// Returns the string at `index`, or null if `index` is beyond the end.
    char* GetStringAt(int index) const
    {
        return index < GetCount() ? mList[index]->mString.Buffer() : nullptr;
    }
    size_t GetReferenceAt(int index) const { return mList[index]->mReference; }
    void SetReferenceAt(int index, size_t reference) { mList[index]->mReference = reference; }

    /// Returns the index of the first item whose string equals `text`. Case matters.
    int FindIndex(const char* text) const
    {
        return FindFirst([text](const Type& item) { return item.mString == text; });
    }
    /// Returns the index of the first item whose reference is `reference`.
    int FindIndex(size_t reference) const
    {
        return FindFirst([reference](const Type& item) { return item.mReference == reference; });
    }
    /// Returns the reference of the first item whose string equals `text`, or 0 if there is none.
    size_t FindReference(const char* text) const
    {
        const int index = FindIndex(text);
        return index < 0 ? 0 : GetReferenceAt(index);
    }
    /// `Find` and `FindItem` return the index of the object `item` itself, not that of another item with the
    /// same string.
    int Find(const Type& item) const { return FindItem(&item); }
    int FindItem(const Type* item) const
    {
        return FindFirst([item](const Type& other) { return &other == item; });
    }

    /// Sorts the items by their strings, ignoring case.
    void Sort()
    {
        std::stable_sort(mList.GetArray(), mList.GetArray() + GetCount(), [](const Type* a, const Type* b) {
            return KCompareNoCase(a->mString, b->mString) < 0;
        });
    }

    /// Searches for an item whose string equals `text`, ignoring case. The list must have been sorted by
    /// `Sort`. Returns a pointer to the entry of the list, which is itself a pointer to the item. Returns
    /// null if there is no such item.
    Type** FindEqual(const char* text) const { return FindSorted(text, KCompareNoCase); }
    /// Like `FindEqual`, but case matters. The strings in the list must be sorted by their bytes. `Sort`
    /// guarantees this order only if the strings contain no uppercase letters.
    Type** FindCaseSensitive(const char* text) const
    {
        return FindSorted(text ? text : "", [](const char* a, const char* b) { return std::strcmp(a, b); });
    }

    void RemoveLast()
    {
        if (GetCount() > 0) RemoveAt(GetCount() - 1);
    }
    /// Removes and deletes `item`. Returns false if it isn't in the list.
    bool Remove(Type& item) { return RemoveFound(Find(item)); }
    bool RemoveIt(Type& item) { return Remove(item); }
    /// Removes and deletes the first item whose string equals `text`. Returns false if there is none.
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

/// A list of strings, each with a number that the host can use as it likes. Copying the list also copies its
/// items.
class ZEMSDK_API KStringList : public KStringListTemplate<KStringListItem> {
public:
    KStringList() = default;
    KStringList(const KStringList& other);
    KStringList& operator=(const KStringList& other);
    ~KStringList() override;

    void CopyFrom(const KStringList* source);
};

}  // namespace zemsdk_vq_infra
