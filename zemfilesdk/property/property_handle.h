#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/property/connection_point.h"
#include "zemfilesdk/property/property_flags.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

class KZemDataType;
class KZemPropertyPage;

/// Refers to a property of a `KZemPropertyPage`. Stores the page and the id of the property on this page.
///
/// A handle is small, so pass it by value. It doesn't keep the page alive: don't use it after the page has
/// been deleted. You can call all functions on a handle without a page. They then do nothing and return a
/// neutral value, such as false, 0 or an invalid handle.
///
/// Where a function expects a data type, pass a `KZemDataType`, or the handle from
/// `KZemDataType::GetTypeInfoHandle`.
class ZEMSDK_API KZemPropertyHandle {
public:
    static constexpr int kRootId = 0;
    static constexpr int kNoId = -1;

    constexpr KZemPropertyHandle() = default;
    constexpr explicit KZemPropertyHandle(KZemPropertyPage* page, int id = kRootId) : mPage(page), mId(id) {}

    // Creation. The `Create` functions create a new page and return its root property. To delete the page,
    // call `Destroy` on the root property.
    static KZemPropertyHandle Create();
    static KZemPropertyHandle Create(const char* name, EZemType type);
    /// Creates a page whose root property has the given data type. The root property gets copies of the child
    /// properties that the data type defines.
    static KZemPropertyHandle Create(const char* name, const KZemPropertyHandle& typeInfo);
    static KZemPropertyHandle Create(const char* name, const KZemDataType& type);
    /// Creates a page that inherits everything except connections from the page of `instanceOf`. The new page
    /// is called an instance of that page, and stores only what differs.
    static KZemPropertyHandle Create(const KZemPropertyHandle& instanceOf);

    /// If this is the root property, deletes the whole page. Otherwise removes everything that the page
    /// itself stores for this property, but keeps the child properties. If the property is inherited, it
    /// still exists afterwards, with the inherited value. Always returns false.
    bool Destroy();

    /// Adds a child property with the given data type. The new property gets copies of the child properties
    /// that the data type defines.
    KZemPropertyHandle Add(const char* name, const KZemPropertyHandle& typeInfo);
    KZemPropertyHandle Add(const char* name, const KZemDataType& type);

    KZemPropertyPage* GetPage() const { return mPage; }
    bool Valid() const { return mPage && mId != kNoId; }
    bool IsRoot() const { return mPage && mId == kRootId; }
    bool Is(const KZemPropertyHandle& other) const { return mPage == other.mPage && mId == other.mId; }
    bool Is(const KZemDataType& type) const;
    bool operator==(const KZemPropertyHandle& other) const { return Is(other); }
    bool operator!=(const KZemPropertyHandle& other) const { return !Is(other); }

    // Names and types.

    const char* GetName() const;
    const char* GetLabel() const;
    bool SetLabel(const char* label);
    EZemType GetType() const;
    /// Returns the data type, as the root property of the page that defines it. Returns an invalid handle if
    /// the property was created with an `EZemType` instead of a data type.
    KZemPropertyHandle GetTypeInfo() const;

    // Values. `type` is the type of the value that `dst` or `src` points to. If the property has another
    // type, the value is converted with `zemCopy`.

    bool Get(void* dst, EZemType type) const;
    /// Sets the value. Returns false without a change if the value can't be converted. If
    /// `checkValueEquality` is true and the new value equals the inherited one, the page stores no value of
    /// its own, and inherits the value instead.
    bool Set(const void* src, EZemType type, bool checkValueEquality);
    /// Whether the property already has this value, so that there is no need to call `Set`.
    ///
    /// Also returns false if the page stores a value of its own that equals the inherited one. Calling `Set`
    /// with `checkValueEquality` would then remove the page's own value.
    bool Holds(const void* src, EZemType type) const;
    /// Gets the default value. This is the value on the page to which the property was added, even if this
    /// page or another one overrides it.
    bool GetDefaultValue(void* dst, EZemType type) const;
    /// Returns `eInheritTypeLocal` if the page itself stores the value, and `eInheritTypeInherit` if it
    /// inherits the value. If `checkInstanceOf` is true, also returns `eInheritTypeLocal` if the page
    /// inherits a value that overrides the default value.
    KZemInheritType GetValueInheritType(bool checkInstanceOf) const;
    bool SetValueInheritType(KZemInheritType type);

    // Flags.

    ZemPropertyFlags::eZemPropertyFlags GetFlags() const;
    bool ModifyFlags(ZemPropertyFlags::eZemPropertyFlags flags, bool value);
    KZemInheritType GetFlagsInheritType(ZemPropertyFlags::eZemPropertyFlags flags,
                                        bool checkReferences) const;
    bool SetFlagsInheritType(ZemPropertyFlags::eZemPropertyFlags flags, KZemInheritType type);

    // User data, material flags, limits and enumeration names. A page shares them with its instances, the
    // pages that inherit from it. So setting them on one page changes them on all of these pages.

    void* GetUserData() const;
    bool SetUserData(const void* data);
    int GetUserTag() const;
    bool SetUserTag(int tag);
    eVespariPropertyFlags GetVespariPropFlags() const;
    /// Adds `flags` to the flags that are already set. Pass `eVespariFlagNone` to clear all flags.
    bool SetVespariPropFlags(eVespariPropertyFlags flags);

    bool HasMin() const;
    bool GetMin(void* dst, EZemType type) const;
    bool SetMin(const void* src, EZemType type);
    bool HasSoftMin() const;
    bool GetSoftMin(void* dst, EZemType type) const;
    bool SetSoftMin(const void* src, EZemType type);
    bool HasMax() const;
    bool GetMax(void* dst, EZemType type) const;
    bool SetMax(const void* src, EZemType type);
    bool HasSoftMax() const;
    bool GetSoftMax(void* dst, EZemType type) const;
    bool SetSoftMax(const void* src, EZemType type);

    int AddEnumValue(const char* name);
    void InsertEnumValue(int index, const char* name);
    void SetEnumValue(int index, const char* name);
    void RemoveEnumValue(int index);
    int GetEnumCount() const;
    const char* GetEnumValue(int index) const;

    // The tree of properties. `Find` always compares names exactly, and ignores `caseSensitive` and the data
    // type.

    KZemPropertyHandle GetParent() const;
    KZemPropertyHandle GetChild() const;
    KZemPropertyHandle GetSibling() const;
    KZemPropertyHandle GetFirstDescendent() const;
    KZemPropertyHandle GetNextDescendent(const KZemPropertyHandle& previous) const;
    bool IsChildOf(const KZemPropertyHandle& parent) const;
    bool IsDescendentOf(const KZemPropertyHandle& ancestor) const;
    /// Does nothing and returns false.
    bool SetParent(const KZemPropertyHandle& parent);

    KZemPropertyHandle Find(const char* name, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const KZemPropertyHandle& typeInfo, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const KZemDataType& type, bool caseSensitive) const;
    /// Finds a descendant by its path. Each character in `childrenSeparators` is a separator: with `|`, the
    /// path `A|B` leads to the child "B" of the child "A".
    KZemPropertyHandle Find(const char* name, const char* childrenSeparators, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const char* childrenSeparators,
                            const KZemPropertyHandle& typeInfo, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const char* childrenSeparators, const KZemDataType& type,
                            bool caseSensitive) const;

    /// `BeginCreateOrFindProperty` and `EndCreateOrFindProperty` do nothing.
    void BeginCreateOrFindProperty() {}
    void EndCreateOrFindProperty() {}

    // Connections. The instances of a page don't inherit its connections.

    bool ConnectSrc(const KZemPropertyHandle& src, kZemConnectionType type);
    bool ConnectDst(const KZemPropertyHandle& dst, kZemConnectionType type);
    /// `DisconnectSrc` and `DisconnectDst` remove one connection to the given property. If several
    /// connections to it pass the filter, only the last one is removed.
    bool DisconnectSrc(const KZemPropertyHandle& src, KZemConnectionPointFilter* filter = nullptr);
    bool DisconnectDst(const KZemPropertyHandle& dst, KZemConnectionPointFilter* filter = nullptr);
    bool IsConnectedSrc(const KZemPropertyHandle& src) const;
    bool IsConnectedDst(const KZemPropertyHandle& dst) const;
    int GetSrcCount(KZemConnectionPointFilter* filter) const;
    int GetDstCount(KZemConnectionPointFilter* filter) const;
    KZemPropertyHandle GetSrc(KZemConnectionPointFilter* filter, int index) const;
    KZemPropertyHandle GetDst(KZemConnectionPointFilter* filter, int index) const;
    void ClearConnectCache();
    /// Returns the next property on the page, after this one, that has or has had connections. Returns an
    /// invalid handle if there is none.
    KZemPropertyHandle GetNextConnected() const;

    // Owners of pages.

    /// Returns the owner of the page, or null. The owner is the object whose properties the page stores.
    void* GetPageDataPtr() const;
    void SetPageDataPtr(void* data);
    /// Whether this page inherits from the page of another object, and not only from the defaults of a class.
    bool IsAReferenceTo() const;
    /// Returns the owner of the page from which this page inherits. Returns null if there is no such page, or
    /// if it has no owner.
    void* GetReferenceTo() const;
    /// Whether other pages inherit from this page.
    bool IsReferencedBy() const;
    int GetReferencedByCount() const;
    /// Returns the owner of the page at `index` in the list of pages that inherit from this page. Returns
    /// null if that page has no owner, or if the index is out of range.
    void* GetReferencedBy(int index) const;
    /// Moves everything that this page itself stores, except the connections, to the page from which it
    /// inherits. Returns false without a change if this isn't a root property.
    bool PushPropertiesToParentInstance();

private:
    KZemPropertyPage* mPage = nullptr;
    int mId = kNoId;
};

}  // namespace zemsdk_vq_infra
