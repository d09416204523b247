#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A list of names with counts that describes the content of a file, such as the number of objects of each
/// type.
///
/// Readers fill an object of a derived class. To get a copy, call `KZemImporter::ParseForStatistics` before
/// the file is opened, and `KZemImporter::GetStatistics` afterwards.
class ZEMSDK_API KZemStatistics {
public:
    KZemStatistics() = default;
    KZemStatistics(const KZemStatistics& other);
    KZemStatistics& operator=(const KZemStatistics& other);
    virtual ~KZemStatistics();

    int GetNbItems() const { return mItemNames.GetCount(); }
    /// Gets the name and the count of an item. Returns false and changes neither parameter if the index is
    /// out of range. Several items can have the same name.
    bool GetItemPair(int index, KString& name, int& count) const;
    void Reset();

protected:
    /// Does nothing and returns false. Derived classes can override this function to call `AppendItem`.
    virtual bool AddItem(KString& name, int count);
    /// Adds an item. Returns false and changes nothing if there isn't enough memory.
    bool AppendItem(const char* name, int count);

    /// The names and the counts of the items, in the same order. This object owns the names.
    KArrayTemplate<KString*> mItemNames;
    KArrayTemplate<int> mItemCounts;
};

}  // namespace zemsdk_vq_infra
