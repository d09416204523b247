// Shading implementations: objects that an object is connected to as a source, one of them the default.

#include "zemfilesdk/core/class_table_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_filter.h"
#include "zemfilesdk/core/object_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kImplementationRow = KZemFindClassRow("KZemImplementation");

// WAITS FOR `KZemImplementationFilter`: it derives from `KZemObjectFilter` alone, or this cast is wrong.
bool IsMatch(const KZemImplementationFilter* filter, const KZemObject* object)
{
    // The lookup went by the runtime class, which any object can have.
    return object->Is(KZemGetRowClassId(kImplementationRow)) &&
           (!filter || reinterpret_cast<const KZemObjectFilter*>(filter)->Match(object));
}

}  // namespace

bool KZemObject::AddImplementation(KZemImplementation* implementation)
{
    return ConnectDstObject(KZemAsObject(implementation));
}

bool KZemObject::RemoveImplementation(KZemImplementation* implementation)
{
    if (mPrivate->mDefaultImplementation == implementation) {
        mPrivate->mDefaultImplementation = nullptr;
    }
    return DisconnectDstObject(KZemAsObject(implementation));
}

bool KZemObject::HasDefaultImplementation() const
{
    return mPrivate->mDefaultImplementation != nullptr;
}

KZemImplementation* KZemObject::GetDefaultImplementation() const
{
    return mPrivate->mDefaultImplementation;
}

bool KZemObject::SetDefaultImplementation(KZemImplementation* implementation)
{
    if (!IsConnectedDstObject(KZemAsObject(implementation))) {
        return false;
    }
    mPrivate->mDefaultImplementation = implementation;
    return true;
}

int KZemObject::GetImplementationCount(const KZemImplementationFilter* filter) const
{
    const kZemClassId classId = KZemGetRowClassId(kImplementationRow);
    int count = 0;
    for (int i = 0; const KZemObject* object = GetDstObject(classId, i); ++i) {
        count += IsMatch(filter, object);
    }
    return count;
}

KZemImplementation* KZemObject::GetImplementation(int index, const KZemImplementationFilter* filter) const
{
    const kZemClassId classId = KZemGetRowClassId(kImplementationRow);
    for (int i = 0; KZemObject* object = GetDstObject(classId, i); ++i) {
        if (IsMatch(filter, object) && index-- == 0) {
            return KZemObjectAs<KZemImplementation>(object);
        }
    }
    return nullptr;
}

}  // namespace zemsdk_vq_infra
