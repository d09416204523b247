#include "zemfilesdk/attributes/statistics.h"

#include <new>

namespace zemsdk_vq_infra {

KZemStatistics::KZemStatistics(const KZemStatistics& other) : KZemStatistics()
{
    *this = other;
}

KZemStatistics& KZemStatistics::operator=(const KZemStatistics& other)
{
    if (this == &other) return *this;
    Reset();
    for (int i = 0; i < other.GetNbItems(); ++i) {
        if (!AppendItem(*other.mItemNames[i], other.mItemCounts[i])) throw std::bad_alloc();
    }
    return *this;
}

KZemStatistics::~KZemStatistics()
{
    Reset();
}

bool KZemStatistics::GetItemPair(int index, KString& name, int& count) const
{
    if (index < 0 || index >= GetNbItems()) return false;
    name = *mItemNames[index];
    count = mItemCounts[index];
    return true;
}

void KZemStatistics::Reset()
{
    for (int i = 0; i < mItemNames.GetCount(); ++i) delete mItemNames[i];
    mItemNames.Clear();
    mItemCounts.Clear();
}

bool KZemStatistics::AddItem(KString&, int)
{
    return false;
}

bool KZemStatistics::AppendItem(const char* name, int count)
{
    KString* copy = new KString(name);
    if (mItemCounts.Add(count) >= 0 && mItemNames.Add(copy) >= 0) return true;
    mItemCounts.SetCount(mItemNames.GetCount());
    delete copy;
    return false;
}

}  // namespace zemsdk_vq_infra
