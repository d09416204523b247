#include "zemfilesdk/core/collection.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCollection);

KZemCollection::KZemCollection(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemCollection::~KZemCollection() = default;

KZemObject* KZemCollection::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemCollection>::Clone(*this, container, type);
}

KZemCollection& KZemCollection::operator=(const KZemCollection& other)
{
    // Don't copy the members. `KZemCloneManager`, for example, connects them itself when it clones a
    // collection together with its members.
    KZemObject::operator=(other);
    return *this;
}

bool KZemCollection::AddMember(KZemObject* object)
{
    return ConnectSrcObject(object);
}

bool KZemCollection::RemoveMember(KZemObject* object)
{
    return DisconnectSrcObject(object);
}

int KZemCollection::GetMemberCount() const
{
    return GetSrcObjectCount();
}

int KZemCollection::GetMemberCount(KZemCriteria criteria) const
{
    return GetSrcObjectCount(criteria);
}

KZemObject* KZemCollection::GetMember(int index) const
{
    return GetSrcObject(index);
}

KZemObject* KZemCollection::GetMember(KZemCriteria criteria, int index) const
{
    return GetSrcObject(criteria, index);
}

void KZemCollection::Clear() {}

bool KZemCollection::IsMember(const KZemObject* object) const
{
    return IsConnectedSrcObject(object);
}

void KZemCollection::SetSelectedAll(bool selected)
{
    for (int i = 0; KZemObject* member = GetMember(i); ++i) SetSelected(member, selected);
}

void KZemCollection::SetSelected(KZemObject* object, bool selected)
{
    if (object) object->SetSelected(selected);
}

bool KZemCollection::GetSelected(KZemObject* object)
{
    return object && object->GetSelected();
}

}  // namespace zemsdk_vq_infra
