#pragma once

#include <cstddef>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/binding/binding_table_entry.h"

namespace zemsdk_vq_infra {

/// What binding tables and binding operators share: entries in the order in which they were added. `Create`
/// gives null for this class itself.
class ZEMSDK_API KZemBindingTableBase : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemBindingTableBase);

public:
    /// References to entries last until the next one is added.
    KZemBindingTableEntry& AddNewEntry();
    void RemoveAllEntries();
    size_t GetEntryCount() const { return mCount; }
    /// The index must be below the count.
    KZemBindingTableEntry& GetEntry(size_t index) { return mEntries[index]; }
    const KZemBindingTableEntry& GetEntry(size_t index) const { return mEntries[index]; }

    /// The first entry with exactly that name, or null.
    const KZemBindingTableEntry* GetEntryForSource(const char* name) const;
    const KZemBindingTableEntry* GetEntryForDestination(const char* name) const;
    KZemBindingTableEntry* GetEntryForSource(const char* name);
    KZemBindingTableEntry* GetEntryForDestination(const char* name);

    /// Copies the entries; the name stays.
    KZemBindingTableBase& operator=(const KZemBindingTableBase& other);

protected:
    /// `Clone` for the subclass T. A deep clone has no name. Entries are no properties that a reference clone
    /// could read through to, so both kinds get copies.
    template <class T>
    static T* CloneTable(const T& original, KZemObject* container, ECloneType type)
    {
        T* clone = nullptr;
        if (type == eReferenceClone) {
            clone = T::CreateForClone(original.GetZemSdkManager(), original.GetName(), &original);
            if (clone) clone->KZemBindingTableBase::operator=(original);
        } else if (type == eDeepClone) {
            clone = T::Create(original.GetZemSdkManager(), "");
            if (clone) *clone = original;
        }
        if (clone && container) container->ConnectSrcObject(clone);
        return clone;
    }

private:
    using KSide = const char* (KZemBindingTableEntry::*)() const;

    KZemBindingTableEntry* FindEntry(KSide side, const char* name) const;
    void Reserve(size_t capacity);

    /// A block from the memory hooks.
    KZemBindingTableEntry* mEntries = nullptr;
    size_t mCapacity = 0;
    size_t mCount = 0;
};

}  // namespace zemsdk_vq_infra
