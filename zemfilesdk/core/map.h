#pragma once

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

/// A map in which the first value of a key stays.
template <typename KEY, typename VALUE, typename COMPARE = KZemLessCompare<KEY>>
class KZemMap {
public:
    using RecordType = typename KMap<KEY, VALUE, COMPARE>::RecordType;

    /// The record of the key: the new one, or the one that was there already, left as it is.
    RecordType* Add(const KEY& key, const VALUE& value) { return mMap.Insert(key, value).mFirst; }

    /// Null when there is none.
    RecordType* Find(const KEY& key) { return mMap.Find(key); }
    const RecordType* Find(const KEY& key) const { return mMap.Find(key); }

    void Remove(RecordType* record)
    {
        if (record) mMap.Remove(record->GetKey());
    }
    void Clear() { mMap.Clear(); }

    /// In the order of the keys; null at the end.
    RecordType* GetFirst() { return mMap.Minimum(); }
    const RecordType* GetFirst() const { return mMap.Minimum(); }
    RecordType* GetNext(RecordType* record) { return record ? record->Successor() : nullptr; }
    const RecordType* GetNext(const RecordType* record) const
    {
        return record ? record->Successor() : nullptr;
    }

private:
    KMap<KEY, VALUE, COMPARE> mMap;
};

}  // namespace zemsdk_vq_infra
