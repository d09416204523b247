#include "zemfilesdk/property/property_handle.h"

#include <mutex>

#include "zemfilesdk/property/data_type.h"
#include "zemfilesdk/property/property_page_p.h"

namespace zemsdk_vq_infra {

namespace {

using KInfo = KZemPropertyInfo;

/// Calls a function of a page, as in `KPageLock(page)->GetName(id)`. If several threads use the page, locks
/// it until the function has returned.
class KPageLock {
public:
    explicit KPageLock(KZemPropertyPage* page) : mPage(page)
    {
        if (KZemClassPage::IsShared(*page)) mLock = std::unique_lock(KZemClassPageMutex());
    }

    KZemPropertyPage* operator->() const { return mPage; }

private:
    KZemPropertyPage* const mPage;
    std::unique_lock<std::recursive_mutex> mLock;
};

}  // namespace

KZemPropertyHandle KZemPropertyHandle::Create()
{
    return KZemPropertyHandle(KZemPropertyPage::Create(nullptr));
}

KZemPropertyHandle KZemPropertyHandle::Create(const char* name, EZemType type)
{
    return KZemPropertyHandle(KZemPropertyPage::Create(name, type));
}

KZemPropertyHandle KZemPropertyHandle::Create(const char* name, const KZemPropertyHandle& typeInfo)
{
    return KZemPropertyHandle(KZemPropertyPage::Create(name, typeInfo.mPage));
}

KZemPropertyHandle KZemPropertyHandle::Create(const char* name, const KZemDataType& type)
{
    return Create(name, type.GetTypeInfoHandle());
}

KZemPropertyHandle KZemPropertyHandle::Create(const KZemPropertyHandle& instanceOf)
{
    return KZemPropertyHandle(KZemPropertyPage::Create(instanceOf.mPage));
}

bool KZemPropertyHandle::Destroy()
{
    if (IsRoot()) {
        mPage->Destroy();
        mPage = nullptr;
    } else if (mPage && mPage->Remove(mId)) {
        *this = KZemPropertyHandle();
    }
    return false;
}

KZemPropertyHandle KZemPropertyHandle::Add(const char* name, const KZemPropertyHandle& typeInfo)
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->Add(mId, name, typeInfo.mPage))
                 : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::Add(const char* name, const KZemDataType& type)
{
    return Add(name, type.GetTypeInfoHandle());
}

bool KZemPropertyHandle::Is(const KZemDataType& type) const
{
    return Is(type.GetTypeInfoHandle());
}

// Names and types.

const char* KZemPropertyHandle::GetName() const
{
    return mPage ? KPageLock(mPage)->GetName(mId) : "";
}

const char* KZemPropertyHandle::GetLabel() const
{
    return mPage ? KPageLock(mPage)->GetLabel(mId) : "";
}

bool KZemPropertyHandle::SetLabel(const char* label)
{
    return mPage ? KPageLock(mPage)->SetLabel(mId, label) : false;
}

EZemType KZemPropertyHandle::GetType() const
{
    return mPage ? KPageLock(mPage)->GetType(mId) : eZemNone;
}

KZemPropertyHandle KZemPropertyHandle::GetTypeInfo() const
{
    return mPage ? KZemPropertyHandle(KPageLock(mPage)->GetTypeInfo(mId)) : KZemPropertyHandle();
}

// Values.

bool KZemPropertyHandle::Get(void* dst, EZemType type) const
{
    return mPage ? KPageLock(mPage)->Get(mId, dst, type) : false;
}

bool KZemPropertyHandle::Set(const void* src, EZemType type, bool checkValueEquality)
{
    return mPage ? KPageLock(mPage)->Set(mId, src, type, checkValueEquality) : false;
}

bool KZemPropertyHandle::Holds(const void* src, EZemType type) const
{
    return mPage && KPageLock(mPage)->Holds(mId, src, type);
}

bool KZemPropertyHandle::GetDefaultValue(void* dst, EZemType type) const
{
    return mPage ? KPageLock(mPage)->GetDefaultValue(mId, dst, type) : false;
}

KZemInheritType KZemPropertyHandle::GetValueInheritType(bool checkInstanceOf) const
{
    return mPage ? KPageLock(mPage)->GetValueInherit(mId, checkInstanceOf) : eInheritTypeLocal;
}

bool KZemPropertyHandle::SetValueInheritType(KZemInheritType type)
{
    return mPage ? KPageLock(mPage)->SetValueInherit(mId, type) : false;
}

// Flags.

ZemPropertyFlags::eZemPropertyFlags KZemPropertyHandle::GetFlags() const
{
    return mPage ? KPageLock(mPage)->GetFlags(mId) : ZemPropertyFlags::eFlagNone;
}

bool KZemPropertyHandle::ModifyFlags(ZemPropertyFlags::eZemPropertyFlags flags, bool value)
{
    return mPage ? KPageLock(mPage)->ModifyFlags(mId, flags, value, true) : false;
}

KZemInheritType KZemPropertyHandle::GetFlagsInheritType(ZemPropertyFlags::eZemPropertyFlags flags,
                                                        bool checkReferences) const
{
    return mPage ? KPageLock(mPage)->GetFlagsInheritType(flags, checkReferences, mId) : eInheritTypeInherit;
}

bool KZemPropertyHandle::SetFlagsInheritType(ZemPropertyFlags::eZemPropertyFlags flags, KZemInheritType type)
{
    return mPage ? KPageLock(mPage)->SetFlagsInheritType(type, flags, mId) : false;
}

// User data, material flags, limits and enumeration names.

void* KZemPropertyHandle::GetUserData() const
{
    return mPage ? KPageLock(mPage)->GetUserData(mId) : nullptr;
}

bool KZemPropertyHandle::SetUserData(const void* data)
{
    return mPage ? KPageLock(mPage)->SetUserData(mId, data) : false;
}

int KZemPropertyHandle::GetUserTag() const
{
    return mPage ? KPageLock(mPage)->GetUserTag(mId) : 0;
}

bool KZemPropertyHandle::SetUserTag(int tag)
{
    return mPage ? KPageLock(mPage)->SetUserTag(mId, tag) : false;
}

eVespariPropertyFlags KZemPropertyHandle::GetVespariPropFlags() const
{
    return mPage ? KPageLock(mPage)->GetVespariPropFlags(mId) : eVespariFlagNone;
}

bool KZemPropertyHandle::SetVespariPropFlags(eVespariPropertyFlags flags)
{
    return mPage ? KPageLock(mPage)->SetVespariPropFlags(mId, flags) : false;
}

bool KZemPropertyHandle::HasMin() const
{
    return mPage ? KPageLock(mPage)->HasMinMax(mId, KInfo::eValueMin) : false;
}

bool KZemPropertyHandle::GetMin(void* dst, EZemType type) const
{
    return mPage ? KPageLock(mPage)->GetMinMax(mId, KInfo::eValueMin, dst, type) : false;
}

bool KZemPropertyHandle::SetMin(const void* src, EZemType type)
{
    return mPage ? KPageLock(mPage)->SetMinMax(mId, KInfo::eValueMin, src, type) : false;
}

bool KZemPropertyHandle::HasSoftMin() const
{
    return mPage ? KPageLock(mPage)->HasMinMax(mId, KInfo::eValueSoftMin) : false;
}

bool KZemPropertyHandle::GetSoftMin(void* dst, EZemType type) const
{
    return mPage ? KPageLock(mPage)->GetMinMax(mId, KInfo::eValueSoftMin, dst, type) : false;
}

bool KZemPropertyHandle::SetSoftMin(const void* src, EZemType type)
{
    return mPage ? KPageLock(mPage)->SetMinMax(mId, KInfo::eValueSoftMin, src, type) : false;
}

bool KZemPropertyHandle::HasMax() const
{
    return mPage ? KPageLock(mPage)->HasMinMax(mId, KInfo::eValueMax) : false;
}

bool KZemPropertyHandle::GetMax(void* dst, EZemType type) const
{
    return mPage ? KPageLock(mPage)->GetMinMax(mId, KInfo::eValueMax, dst, type) : false;
}

bool KZemPropertyHandle::SetMax(const void* src, EZemType type)
{
    return mPage ? KPageLock(mPage)->SetMinMax(mId, KInfo::eValueMax, src, type) : false;
}

bool KZemPropertyHandle::HasSoftMax() const
{
    return mPage ? KPageLock(mPage)->HasMinMax(mId, KInfo::eValueSoftMax) : false;
}

bool KZemPropertyHandle::GetSoftMax(void* dst, EZemType type) const
{
    return mPage ? KPageLock(mPage)->GetMinMax(mId, KInfo::eValueSoftMax, dst, type) : false;
}

bool KZemPropertyHandle::SetSoftMax(const void* src, EZemType type)
{
    return mPage ? KPageLock(mPage)->SetMinMax(mId, KInfo::eValueSoftMax, src, type) : false;
}

int KZemPropertyHandle::AddEnumValue(const char* name)
{
    return mPage ? KPageLock(mPage)->AddEnumValue(mId, name) : -1;
}

void KZemPropertyHandle::InsertEnumValue(int index, const char* name)
{
    if (mPage) {
        KPageLock(mPage)->InsertEnumValue(mId, index, name);
    }
}

void KZemPropertyHandle::SetEnumValue(int index, const char* name)
{
    if (mPage) {
        KPageLock(mPage)->SetEnumValue(mId, index, name);
    }
}

void KZemPropertyHandle::RemoveEnumValue(int index)
{
    if (mPage) {
        KPageLock(mPage)->RemoveEnumValue(mId, index);
    }
}

int KZemPropertyHandle::GetEnumCount() const
{
    return mPage ? KPageLock(mPage)->GetEnumCount(mId) : 0;
}

const char* KZemPropertyHandle::GetEnumValue(int index) const
{
    return mPage ? KPageLock(mPage)->GetEnumValue(mId, index) : "";
}

// The tree of properties.

KZemPropertyHandle KZemPropertyHandle::GetParent() const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->GetParent(mId)) : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::GetChild() const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->GetChild(mId)) : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::GetSibling() const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->GetSibling(mId)) : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::GetFirstDescendent() const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->GetFirstDescendent(mId))
                 : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::GetNextDescendent(const KZemPropertyHandle& previous) const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->GetNextDescendent(mId, previous.mId))
                 : KZemPropertyHandle();
}

bool KZemPropertyHandle::IsChildOf(const KZemPropertyHandle& parent) const
{
    return mPage && mPage == parent.mPage && KPageLock(mPage)->IsChildOf(mId, parent.mId);
}

bool KZemPropertyHandle::IsDescendentOf(const KZemPropertyHandle& ancestor) const
{
    return mPage && mPage == ancestor.mPage && KPageLock(mPage)->IsDescendentOf(mId, ancestor.mId);
}

bool KZemPropertyHandle::SetParent(const KZemPropertyHandle&)
{
    return false;
}

KZemPropertyHandle KZemPropertyHandle::Find(const char* name, bool caseSensitive) const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->FastFind(mId, name, nullptr, caseSensitive))
                 : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::Find(const char* name, const KZemPropertyHandle& typeInfo,
                                            bool caseSensitive) const
{
    return mPage ? KZemPropertyHandle(mPage,
                                      KPageLock(mPage)->FastFind(mId, name, typeInfo.mPage, caseSensitive))
                 : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::Find(const char* name, const KZemDataType& type,
                                            bool caseSensitive) const
{
    return Find(name, type.GetTypeInfoHandle(), caseSensitive);
}

KZemPropertyHandle KZemPropertyHandle::Find(const char* name, const char* childrenSeparators,
                                            bool caseSensitive) const
{
    return mPage ? KZemPropertyHandle(
                       mPage, KPageLock(mPage)->Find(mId, name, nullptr, caseSensitive, childrenSeparators))
                 : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::Find(const char* name, const char* childrenSeparators,
                                            const KZemPropertyHandle& typeInfo, bool caseSensitive) const
{
    return mPage ? KZemPropertyHandle(mPage, KPageLock(mPage)->Find(mId, name, typeInfo.mPage, caseSensitive,
                                                                    childrenSeparators))
                 : KZemPropertyHandle();
}

KZemPropertyHandle KZemPropertyHandle::Find(const char* name, const char* childrenSeparators,
                                            const KZemDataType& type, bool caseSensitive) const
{
    return Find(name, childrenSeparators, type.GetTypeInfoHandle(), caseSensitive);
}

// Connections.

bool KZemPropertyHandle::ConnectSrc(const KZemPropertyHandle& src, kZemConnectionType type)
{
    return mPage ? mPage->ConnectSrc(mId, src.mPage, src.mId, type) : false;
}

bool KZemPropertyHandle::ConnectDst(const KZemPropertyHandle& dst, kZemConnectionType type)
{
    return mPage ? mPage->ConnectDst(mId, dst.mPage, dst.mId, type) : false;
}

bool KZemPropertyHandle::DisconnectSrc(const KZemPropertyHandle& src, KZemConnectionPointFilter* filter)
{
    return mPage ? mPage->DisconnectSrc(mId, src.mPage, src.mId, filter) : false;
}

bool KZemPropertyHandle::DisconnectDst(const KZemPropertyHandle& dst, KZemConnectionPointFilter* filter)
{
    return mPage ? mPage->DisconnectDst(mId, dst.mPage, dst.mId, filter) : false;
}

bool KZemPropertyHandle::IsConnectedSrc(const KZemPropertyHandle& src) const
{
    return mPage ? mPage->IsConnectedSrc(mId, src.mPage, src.mId) : false;
}

bool KZemPropertyHandle::IsConnectedDst(const KZemPropertyHandle& dst) const
{
    return mPage ? mPage->IsConnectedDst(mId, dst.mPage, dst.mId) : false;
}

int KZemPropertyHandle::GetSrcCount(KZemConnectionPointFilter* filter) const
{
    return mPage ? mPage->GetSrcCount(mId, filter) : 0;
}

int KZemPropertyHandle::GetDstCount(KZemConnectionPointFilter* filter) const
{
    return mPage ? mPage->GetDstCount(mId, filter) : 0;
}

KZemPropertyHandle KZemPropertyHandle::GetSrc(KZemConnectionPointFilter* filter, int index) const
{
    KZemPropertyHandle end;
    if (mPage) {
        mPage->GetSrc(mId, index, filter, &end.mPage, &end.mId);
    }
    return end;
}

KZemPropertyHandle KZemPropertyHandle::GetDst(KZemConnectionPointFilter* filter, int index) const
{
    KZemPropertyHandle end;
    if (mPage) {
        mPage->GetDst(mId, index, filter, &end.mPage, &end.mId);
    }
    return end;
}

void KZemPropertyHandle::ClearConnectCache()
{
    if (mPage) {
        mPage->ClearConnectCache(mId);
    }
}

KZemPropertyHandle KZemPropertyHandle::GetNextConnected() const
{
    return mPage ? KZemPropertyHandle(mPage, mPage->GetNextConnected(mId)) : KZemPropertyHandle();
}

// Owners of pages.

void* KZemPropertyHandle::GetPageDataPtr() const
{
    return mPage ? mPage->GetDataPtr() : nullptr;
}

void KZemPropertyHandle::SetPageDataPtr(void* data)
{
    if (mPage) {
        mPage->SetDataPtr(data);
    }
}

bool KZemPropertyHandle::IsAReferenceTo() const
{
    return GetReferenceTo() != nullptr;
}

void* KZemPropertyHandle::GetReferenceTo() const
{
    const KZemPropertyPage* instanceOf = mPage ? mPage->GetInstanceOf() : nullptr;
    return instanceOf ? instanceOf->GetDataPtr() : nullptr;
}

bool KZemPropertyHandle::IsReferencedBy() const
{
    return GetReferencedByCount() > 0;
}

int KZemPropertyHandle::GetReferencedByCount() const
{
    return mPage ? mPage->GetInstanceCount() : 0;
}

void* KZemPropertyHandle::GetReferencedBy(int index) const
{
    return index >= 0 && index < GetReferencedByCount() ? mPage->GetInstances()[index]->GetDataPtr()
                                                        : nullptr;
}

bool KZemPropertyHandle::PushPropertiesToParentInstance()
{
    if (!IsRoot()) {
        return false;
    }
    mPage->PushPropertiesToParentInstance();
    return true;
}

}  // namespace zemsdk_vq_infra
