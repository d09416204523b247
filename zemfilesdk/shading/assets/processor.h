#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCollection;

/// Does one job on each member of a collection, or on single objects. This class fixes the order of the
/// visit; subclasses do the work.
class ZEMSDK_API KZemProcessor : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemProcessor);

public:
    /// A processor of the same class and name. Subclasses with properties copy them into a deep clone.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// The begin step, the members, the end step. A begin step that fails is the end of it; otherwise the
    /// result is that of `internal_ProcessCollection`. False for null.
    bool ProcessCollection(KZemCollection* collection);
    /// Without a begin or an end step.
    bool ProcessObject(KZemObject* object);

protected:
    virtual bool internal_ProcessCollectionBegin(KZemCollection* collection);
    virtual bool internal_ProcessCollectionEnd(KZemCollection* collection);
    /// Does nothing here, and answers false.
    virtual bool internal_ProcessObject(KZemObject* object);
    /// Visits the members in their order, but not their members. True whatever the visits answer.
    virtual bool internal_ProcessCollection(KZemCollection* collection);
};

}  // namespace zemsdk_vq_infra
