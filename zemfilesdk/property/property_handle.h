#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/property/connection_point.h"
#include "zemfilesdk/property/property_flags.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

class KZemDataType;
class KZemPropertyPage;

/// Names one property: the page that holds or reads it, and its id there.
///
/// A small value. It doesn't keep the page alive, and must not be used once the page is deleted. Every
/// operation accepts a handle without a page and gives a neutral answer. Operations that take a data type
/// work with the root property of its type page.
class ZEMSDK_API KZemPropertyHandle {
public:
    static constexpr int kRootId = 0;
    static constexpr int kNoId = -1;

    constexpr KZemPropertyHandle() = default;
    constexpr explicit KZemPropertyHandle(KZemPropertyPage* page, int id = kRootId) : mPage(page), mId(id) {}

    // Each makes a new page, which is deleted by `Destroy` on its root, and returns the handle of its root
    // property.
    static KZemPropertyHandle Create();
    static KZemPropertyHandle Create(const char* name, EZemType type);
    /// The root takes the value type of the type page and copies of its child properties.
    static KZemPropertyHandle Create(const char* name, const KZemPropertyHandle& typeInfo);
    static KZemPropertyHandle Create(const char* name, const KZemDataType& type);
    /// A page that reads everything it doesn't hold itself from that of `instanceOf`.
    static KZemPropertyHandle Create(const KZemPropertyHandle& instanceOf);

    /// On a root, deletes the page. On another property, removes what the page itself holds of it; its
    /// children are left behind. The result is always false.
    bool Destroy();

    /// A new child, with copies of the children of its type.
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
    /// The root property of the data type's page; without a page when the property has only a value type.
    KZemPropertyHandle GetTypeInfo() const;

    // Values, converted as by `zemCopy`.

    bool Get(void* dst, EZemType type) const;
    /// With the equality check, a value equal to the inherited one is not stored, and drops one that was.
    bool Set(const void* src, EZemType type, bool checkValueEquality);
    /// Whether `Set` with the equality check would leave all as it is.
    bool Holds(const void* src, EZemType type) const;
    /// The value of the page furthest up the chain that has one.
    bool GetDefaultValue(void* dst, EZemType type) const;
    /// With `checkInstanceOf`, tells whether the value in use overrides one further up, wherever it is held.
    KZemInheritType GetValueInheritType(bool checkInstanceOf) const;
    bool SetValueInheritType(KZemInheritType type);

    // Flags.

    ZemPropertyFlags::eZemPropertyFlags GetFlags() const;
    bool ModifyFlags(ZemPropertyFlags::eZemPropertyFlags flags, bool value);
    KZemInheritType GetFlagsInheritType(ZemPropertyFlags::eZemPropertyFlags flags,
                                        bool checkReferences) const;
    bool SetFlagsInheritType(ZemPropertyFlags::eZemPropertyFlags flags, KZemInheritType type);

    // The description, which all pages that read the property share.

    void* GetUserData() const;
    bool SetUserData(const void* data);
    int GetUserTag() const;
    bool SetUserTag(int tag);
    eVespariPropertyFlags GetVespariPropFlags() const;
    /// Adds the flags to those that are set; 0 clears them all.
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

    // The property tree. Names are compared exactly, whatever `caseSensitive` says.

    KZemPropertyHandle GetParent() const;
    KZemPropertyHandle GetChild() const;
    KZemPropertyHandle GetSibling() const;
    KZemPropertyHandle GetFirstDescendent() const;
    KZemPropertyHandle GetNextDescendent(const KZemPropertyHandle& previous) const;
    bool IsChildOf(const KZemPropertyHandle& parent) const;
    bool IsDescendentOf(const KZemPropertyHandle& ancestor) const;
    /// Does nothing.
    bool SetParent(const KZemPropertyHandle& parent);

    KZemPropertyHandle Find(const char* name, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const KZemPropertyHandle& typeInfo, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const KZemDataType& type, bool caseSensitive) const;
    /// Each character of `childrenSeparators` ends the name of a property and begins that of one of its
    /// children.
    KZemPropertyHandle Find(const char* name, const char* childrenSeparators, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const char* childrenSeparators,
                            const KZemPropertyHandle& typeInfo, bool caseSensitive) const;
    KZemPropertyHandle Find(const char* name, const char* childrenSeparators, const KZemDataType& type,
                            bool caseSensitive) const;

    /// Stand around a batch of look-ups and additions; nothing depends on them.
    void BeginCreateOrFindProperty() {}
    void EndCreateOrFindProperty() {}

    // Connections. They belong to the page itself and are never inherited.

    bool ConnectSrc(const KZemPropertyHandle& src, kZemConnectionType type);
    bool ConnectDst(const KZemPropertyHandle& dst, kZemConnectionType type);
    /// Of several connections to one property, these remove the last that the filter shows.
    bool DisconnectSrc(const KZemPropertyHandle& src, KZemConnectionPointFilter* filter = nullptr);
    bool DisconnectDst(const KZemPropertyHandle& dst, KZemConnectionPointFilter* filter = nullptr);
    bool IsConnectedSrc(const KZemPropertyHandle& src) const;
    bool IsConnectedDst(const KZemPropertyHandle& dst) const;
    int GetSrcCount(KZemConnectionPointFilter* filter) const;
    int GetDstCount(KZemConnectionPointFilter* filter) const;
    KZemPropertyHandle GetSrc(KZemConnectionPointFilter* filter, int index) const;
    KZemPropertyHandle GetDst(KZemConnectionPointFilter* filter, int index) const;
    void ClearConnectCache();
    /// The next property of the page that has, or had, connections.
    KZemPropertyHandle GetNextConnected() const;

    // The page's owner, and the owners of the pages before and after it in the chain of instances.

    void* GetPageDataPtr() const;
    void SetPageDataPtr(void* data);
    bool IsAReferenceTo() const;
    void* GetReferenceTo() const;
    bool IsReferencedBy() const;
    int GetReferencedByCount() const;
    void* GetReferencedBy(int index) const;
    /// Moves what the page holds, connections aside, to the page that it is an instance of. Only for a root.
    bool PushPropertiesToParentInstance();

private:
    KZemPropertyPage* mPage = nullptr;
    int mId = kNoId;
};

}  // namespace zemsdk_vq_infra
