#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCollection;

/// Base class of processors. A processor does the same work for each member of a collection, or for a single
/// object. Subclasses override `internal_ProcessObject`.
class ZEMSDK_API KZemProcessor : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemProcessor);

public:
    /// Creates a processor of the same class and with the same name. The properties of a deep clone have
    /// their default values, unless the subclass overrides this function and copies the values.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Processes a collection: calls `internal_ProcessCollectionBegin`, `internal_ProcessCollection` and
    /// `internal_ProcessCollectionEnd`. Returns the result of `internal_ProcessCollection`.
    ///
    /// If `internal_ProcessCollectionBegin` returns false, this function returns false without calling the
    /// other two. It also returns false if `collection` is null.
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
