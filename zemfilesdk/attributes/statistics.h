#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Named counts that describe a file, such as the number of its objects of each type.
///
/// A reader fills a subclass while it opens the file; the host gets a copy from the importer.
class ZEMSDK_API KZemStatistics {
public:
    KZemStatistics() = default;
    KZemStatistics(const KZemStatistics& other);
    KZemStatistics& operator=(const KZemStatistics& other);
    virtual ~KZemStatistics();

    int GetNbItems() const { return mItemNames.GetCount(); }
    /// False, with the arguments untouched, when there is no such item. Names may repeat.
    bool GetItemPair(int index, KString& name, int& count) const;
    void Reset();

protected:
    /// Adds nothing and answers false. A subclass that can be filled overrides it with `AppendItem`.
    virtual bool AddItem(KString& name, int count);
    /// False without memory; the list then stays as it was.
    bool AppendItem(const char* name, int count);

    /// Item i is name i, which the list owns, with count i.
    KArrayTemplate<KString*> mItemNames;
    KArrayTemplate<int> mItemCounts;
};

}  // namespace zemsdk_vq_infra
