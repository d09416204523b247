#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCollection;

/// Base class of processors, which do the same work for each member of a collection, or for single objects.
/// Subclasses override `internal_ProcessObject`.
class ZEMSDK_API KZemProcessor : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemProcessor);

public:
    /// Creates a processor of the same class, with the same name. Deep clones have default values in their
    /// properties, unless the subclass copies the values.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Calls `internal_ProcessCollectionBegin`, `internal_ProcessCollection` and
    /// `internal_ProcessCollectionEnd`, and returns the result of `internal_ProcessCollection`. If
    /// `collection` is null or `internal_ProcessCollectionBegin` returns false, returns false without calling
    /// the other functions.
    bool ProcessCollection(KZemCollection* collection);
    /// Processes a single object. Calls only `internal_ProcessObject`, and returns its result.
    bool ProcessObject(KZemObject* object);

protected:
    virtual bool internal_ProcessCollectionBegin(KZemCollection* collection);
    virtual bool internal_ProcessCollectionEnd(KZemCollection* collection);
    /// Processes an object. By default, does nothing and returns false.
    virtual bool internal_ProcessObject(KZemObject* object);
    /// Calls `internal_ProcessObject` for each member of the collection, but not for the members of nested
    /// collections. Returns true even if some of these calls return false.
    virtual bool internal_ProcessCollection(KZemCollection* collection);
};

}  // namespace zemsdk_vq_infra
