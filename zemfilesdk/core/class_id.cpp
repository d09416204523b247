#include "zemfilesdk/core/class_id.h"

#include <new>
#include <utility>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/class_defaults_p.h"
#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/core/class_registry_p.h"
#include "zemfilesdk/core/object_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Whether `create` belongs to a class of the library. The library's own create functions return null only if
/// there isn't enough memory. Those of hosts can also refuse to create an object.
bool IsOwn(KZemClassCreateFunction create)
{
    const KZemClassBinding* binding = KZemClassBinding::GetFirst();
    while (binding && binding->GetCreateFunction() != create) binding = binding->GetNext();
    return binding != nullptr;
}

}  // namespace

kZemClassId::kZemClassId(const char* name, const kZemClassId& parent, KZemClassCreateFunction create,
                         const char* fileTypeName, const char* fileSubTypeName)
    : mInfo(new KZemClassIdInfo)
{
    mInfo->mName = name;
    mInfo->mParent = parent.mInfo;
    mInfo->mCreate = create;
    SetZemFileTypeName(fileTypeName);
    SetZemFileSubTypeName(fileSubTypeName);
}

// Threads share the data of a class. Access its strings as `const`: otherwise, `KString::Buffer` allocates
// memory if the string is empty, which is a data race.

const char* kZemClassId::GetName() const
{
    return mInfo ? std::as_const(*mInfo).mName.Buffer() : "";
}

kZemClassId kZemClassId::GetParent() const
{
    kZemClassId parent;
    if (mInfo) parent.mInfo = mInfo->mParent;
    return parent;
}

bool kZemClassId::Is(const kZemClassId& other) const
{
    if (!other.mInfo) return false;
    const KZemClassIdInfo* info = mInfo;
    while (info && info != other.mInfo) info = info->mParent;
    return info != nullptr;
}

KZemPlug* kZemClassId::Create(KZemSdkManager& manager, const char* name, const KZemPlug* from)
{
    const KZemClassIdInfo* info = mInfo;
    while (info && !info->mCreate) info = info->mParent;
    if (!info) return nullptr;
    KZemConstruction construction;
    try {
        KZemPlug* made =
            info->mCreate(manager, name, from, info->mFileTypeName.Buffer(), info->mFileSubTypeName.Buffer());
        if (made || !IsOwn(info->mCreate)) return made;
    } catch (const std::bad_alloc&) {
        construction.Undo();
        throw;
    }
    return KThrowOnAllocFailure::ReturnNullOrThrow();
}

bool kZemClassId::Override(KZemClassCreateFunction create)
{
    if (mInfo) mInfo->mCreate = create;
    return IsValid();
}

const char* kZemClassId::GetZemFileTypeName(bool askParents) const
{
    const KZemClassIdInfo* info = mInfo;
    while (askParents && info && info->mFileTypeName.IsEmpty()) info = info->mParent;
    return info ? info->mFileTypeName.Buffer() : "";
}

const char* kZemClassId::GetZemFileSubTypeName() const
{
    return mInfo ? std::as_const(*mInfo).mFileSubTypeName.Buffer() : "";
}

// Call `SetZemFileTypeName` and `SetZemFileSubTypeName` only before the class is registered. Afterwards, the
// keys of file class maps point to the strings that these functions change.

bool kZemClassId::SetZemFileTypeName(const char* name)
{
    if (mInfo) mInfo->mFileTypeName = name;
    return IsValid();
}

bool kZemClassId::SetZemFileSubTypeName(const char* name)
{
    if (mInfo) mInfo->mFileSubTypeName = name;
    return IsValid();
}

const char* kZemClassId::GetObjectTypePrefix()
{
    const KZemClassIdInfo* info = mInfo;
    while (info && info->mObjectTypePrefix.IsEmpty()) info = info->mParent;
    return info ? info->mObjectTypePrefix.Buffer() : "";
}

void kZemClassId::SetObjectTypePrefix(const char* prefix)
{
    if (mInfo) mInfo->mObjectTypePrefix = prefix;
}

KZemPropertyHandle* kZemClassId::GetRootClassDefaultPropertyHandle()
{
    if (!mInfo) return nullptr;
    KZemPropertyHandle* unfinished = KZemNewClassDefaults::Find(*this);
    return unfinished ? unfinished : &mInfo->mClassDefaultRoot;
}

int kZemClassId::ClassInstanceIncRef()
{
    return mInfo ? ++mInfo->mInstanceCount : 0;
}

int kZemClassId::ClassInstanceDecRef()
{
    return mInfo ? --mInfo->mInstanceCount : 0;
}

int kZemClassId::GetInstanceRef()
{
    return mInfo ? mInfo->mInstanceCount.load() : 0;
}

void kZemClassId::Destroy()
{
    if (!mInfo) return;
    // `KZemForgetClass` resets the static ids of the class. This object can be one of them, so use a copy.
    const kZemClassId classId = *this;
    KZemForgetClass(classId);
    mInfo = nullptr;
    delete classId.mInfo;
}

}  // namespace zemsdk_vq_infra
