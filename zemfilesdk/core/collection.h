#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A container of objects. Its members are the sources of its root property, so that membership is a
/// connection like any other and an object may belong to several collections.
class ZEMSDK_API KZemCollection : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCollection);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    KZemCollection& operator=(const KZemCollection& other);

    bool AddMember(KZemObject* object);
    bool RemoveMember(KZemObject* object);
    int GetMemberCount() const;
    int GetMemberCount(KZemCriteria criteria) const;
    KZemObject* GetMember(int index = 0) const;
    KZemObject* GetMember(KZemCriteria criteria, int index = 0) const;

    /// Empties what the collection keeps beside its members. The plain collection keeps nothing.
    virtual void Clear();
    virtual bool IsMember(const KZemObject* object) const;

    /// Selection is a flag of the members: an object selected through one collection is selected everywhere.
    virtual void SetSelectedAll(bool selected);
    virtual void SetSelected(KZemObject* object, bool selected);
    virtual bool GetSelected(KZemObject* object);
    using KZemObject::GetSelected;
    using KZemObject::SetSelected;
};

}  // namespace zemsdk_vq_infra
