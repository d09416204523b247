#include "zemfilesdk/shading/binding/binding_table_base.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_BASE(KZemBindingTableBase);

KZemBindingTableBase::KZemBindingTableBase(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name)
{
}

KZemBindingTableBase::~KZemBindingTableBase()
{
    std::destroy_n(mEntries, mCount);
    ZemSdkFree(mEntries);
}

void KZemBindingTableBase::Reserve(size_t capacity)
{
    if (capacity <= mCapacity) return;
    capacity = std::max(capacity, mCapacity + mCapacity / 2);
    auto* block = static_cast<KZemBindingTableEntry*>(ZemSdkMalloc(capacity * sizeof(KZemBindingTableEntry)));
    if (!block) throw std::bad_alloc();
    std::uninitialized_move_n(mEntries, mCount, block);
    std::destroy_n(mEntries, mCount);
    ZemSdkFree(mEntries);
    mEntries = block;
    mCapacity = capacity;
}

KZemBindingTableEntry& KZemBindingTableBase::AddNewEntry()
{
    Reserve(mCount + 1);
    new (mEntries + mCount) KZemBindingTableEntry;
    return mEntries[mCount++];
}

void KZemBindingTableBase::RemoveAllEntries()
{
    std::destroy_n(mEntries, mCount);
    mCount = 0;
}

KZemBindingTableEntry* KZemBindingTableBase::FindEntry(KSide side, const char* name) const
{
    for (size_t i = 0; name && i < mCount; ++i) {
        if (std::strcmp((mEntries[i].*side)(), name) == 0) return &mEntries[i];
    }
    return nullptr;
}

const KZemBindingTableEntry* KZemBindingTableBase::GetEntryForSource(const char* name) const
{
    return FindEntry(&KZemBindingTableEntry::GetSource, name);
}

const KZemBindingTableEntry* KZemBindingTableBase::GetEntryForDestination(const char* name) const
{
    return FindEntry(&KZemBindingTableEntry::GetDestination, name);
}

KZemBindingTableEntry* KZemBindingTableBase::GetEntryForSource(const char* name)
{
    return FindEntry(&KZemBindingTableEntry::GetSource, name);
}

KZemBindingTableEntry* KZemBindingTableBase::GetEntryForDestination(const char* name)
{
    return FindEntry(&KZemBindingTableEntry::GetDestination, name);
}

KZemBindingTableBase& KZemBindingTableBase::operator=(const KZemBindingTableBase& other)
{
    if (this == &other) return *this;
    Reserve(other.mCount);
    RemoveAllEntries();
    std::uninitialized_copy_n(other.mEntries, other.mCount, mEntries);
    mCount = other.mCount;
    return *this;
}

}  // namespace zemsdk_vq_infra
