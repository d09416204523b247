#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A group of objects, called members. The members are connected as sources of the collection. An object can
/// be a member of several collections.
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

    /// Does nothing in this class. Derived classes such as `KZemScene` override it to clear their content.
    virtual void Clear();
    virtual bool IsMember(const KZemObject* object) const;

    /// Selects or deselects all members. The objects themselves store whether they are selected, so this also
    /// affects other collections that contain them.
    virtual void SetSelectedAll(bool selected);
    virtual void SetSelected(KZemObject* object, bool selected);
    virtual bool GetSelected(KZemObject* object);
    using KZemObject::GetSelected;
    using KZemObject::SetSelected;
};

}  // namespace zemsdk_vq_infra
