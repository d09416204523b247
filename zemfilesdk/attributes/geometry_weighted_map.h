#pragma once

#include <memory>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemGeometry;

/// Relates the control points of an original geometry to those of a geometry that was created from it. For
/// example, the original can be a NURBS surface, and the created geometry a mesh.
///
/// The original geometry is a source of the map. The map is a source of the created geometry, and is
/// destroyed with that geometry.
class ZEMSDK_API KZemGeometryWeightedMap : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemGeometryWeightedMap);

public:
    enum EError : int {
        eError = 0,
        eErrorCount,
    };

    /// Reference clones and deep clones get a copy of the mapping, but aren't connected to the geometries.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the mapping of `other`. Pointers that `GetValues` has returned stay valid, unless `other` has
    /// no mapping: in this case, the mapping of this map is deleted.
    KZemGeometryWeightedMap& operator=(const KZemGeometryWeightedMap& other);

    /// Returns the mapping, or null if there is none.
    KZemWeightedMapping* GetValues() const { return mValues.get(); }
    /// Replaces the mapping. The map owns the new mapping, so create it with `new`, or pass null. Returns the
    /// previous mapping, which the caller must delete. Returns null if there was none, or if `values` is
    /// already the current mapping.
    KZemWeightedMapping* SetValues(KZemWeightedMapping* values);

    KZemGeometry* GetSourceGeometry() const;
    KZemGeometry* GetDestinationGeometry() const;

    KError& GetError() { return mError; }
    /// Returns -1 if no error has been recorded.
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    std::unique_ptr<KZemWeightedMapping> mValues;
    KError mError;
};

}  // namespace zemsdk_vq_infra
