#pragma once

#include <cstddef>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/binding/binding_table_entry.h"

namespace zemsdk_vq_infra {

/// Base class of binding tables and binding operators. Contains their entries. The class is abstract:
/// `Create` returns null.
class ZEMSDK_API KZemBindingTableBase : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemBindingTableBase);

public:
    /// Appends an entry. References to existing entries can become invalid.
    KZemBindingTableEntry& AddNewEntry();
    void RemoveAllEntries();
    size_t GetEntryCount() const { return mCount; }
    /// Returns the entry at `index`, which must be less than `GetEntryCount()`.
    KZemBindingTableEntry& GetEntry(size_t index) { return mEntries[index]; }
    const KZemBindingTableEntry& GetEntry(size_t index) const { return mEntries[index]; }

    /// The `GetEntryFor...` functions return the first entry whose source or destination has this name, or
    /// null if there is none. Names are case-sensitive.
    const KZemBindingTableEntry* GetEntryForSource(const char* name) const;
    const KZemBindingTableEntry* GetEntryForDestination(const char* name) const;
    KZemBindingTableEntry* GetEntryForSource(const char* name);
    KZemBindingTableEntry* GetEntryForDestination(const char* name);

    /// Copies the entries, but not the name.
    KZemBindingTableBase& operator=(const KZemBindingTableBase& other);

protected:
    /// Implements `Clone` for the subclass `T`. A deep clone has no name. Reference clones need their own
    /// copies of the entries, because clones read only properties from their original, and entries aren't
    /// properties.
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

    /// An array of entries, which is allocated with `ZemSdkMalloc`.
    KZemBindingTableEntry* mEntries = nullptr;
    size_t mCapacity = 0;
    size_t mCount = 0;
};

}  // namespace zemsdk_vq_infra
