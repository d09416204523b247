#pragma once

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

/// A sorted map. Adding a key that already exists doesn't change its value.
template <typename KEY, typename VALUE, typename COMPARE = KZemLessCompare<KEY>>
class KZemMap {
public:
    using RecordType = typename KMap<KEY, VALUE, COMPARE>::RecordType;

    /// Adds a key with its value, and returns the new record. If the key already exists, returns the existing
    /// record unchanged.
    RecordType* Add(const KEY& key, const VALUE& value) { return mMap.Insert(key, value).mFirst; }

    /// Returns the record with the key, or null if there is none.
    RecordType* Find(const KEY& key) { return mMap.Find(key); }
    const RecordType* Find(const KEY& key) const { return mMap.Find(key); }

    void Remove(RecordType* record)
    {
        if (record) mMap.Remove(record->GetKey());
    }
    void Clear() { mMap.Clear(); }

    /// Returns the record with the lowest key, or null if the map is empty. `GetNext` returns the next record
    /// in the order of the keys, or null at the end.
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
