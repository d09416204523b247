// The functions of `KZemObject` for shading implementations. `AddImplementation` connects the object as a
// source of the implementation. `LoadImplementationFile` connects them in the opposite direction, so these
// functions don't find implementations that were read from a description file.

#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/shading/binding/implementation.h"
#include "zemfilesdk/shading/binding/implementation_filter.h"

namespace zemsdk_vq_infra {

namespace {

bool IsMatch(const KZemImplementationFilter* filter, const KZemObject* object)
{
    // `GetDstObject` selects by the runtime class. So also check the C++ class, which can be a different one.
    return object->Is(KZemImplementation::ClassId) && (!filter || filter->Match(object));
}

}  // namespace

bool KZemObject::AddImplementation(KZemImplementation* implementation)
{
    return ConnectDstObject(implementation);
}

bool KZemObject::RemoveImplementation(KZemImplementation* implementation)
{
    if (mPrivate->mDefaultImplementation == implementation) {
        mPrivate->mDefaultImplementation = nullptr;
    }
    return DisconnectDstObject(implementation);
}

bool KZemObject::HasDefaultImplementation() const
{
    return mPrivate->mDefaultImplementation != nullptr;
}

KZemImplementation* KZemObject::GetDefaultImplementation() const
{
    return KZemCheckedCast<KZemImplementation>(mPrivate->mDefaultImplementation);
}

bool KZemObject::SetDefaultImplementation(KZemImplementation* implementation)
{
    if (!IsConnectedDstObject(implementation)) {
        return false;
    }
    mPrivate->mDefaultImplementation = implementation;
    return true;
}

int KZemObject::GetImplementationCount(const KZemImplementationFilter* filter) const
{
    int count = 0;
    for (int i = 0; const KZemObject* object = GetDstObject(KZemImplementation::ClassId, i); ++i) {
        count += IsMatch(filter, object);
    }
    return count;
}

KZemImplementation* KZemObject::GetImplementation(int index, const KZemImplementationFilter* filter) const
{
    for (int i = 0; KZemObject* object = GetDstObject(KZemImplementation::ClassId, i); ++i) {
        if (IsMatch(filter, object) && index-- == 0) {
            return KZemCheckedCast<KZemImplementation>(object);
        }
    }
    return nullptr;
}

}  // namespace zemsdk_vq_infra
