#pragma once

#include <memory>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemGeometry;

/// Relates the control points of a geometry to those of another geometry that was created from it, such as a
/// mesh that was created from a NURBS surface.
///
/// The original geometry is a source of the map. The map is a source of the created geometry, and is
/// destroyed with it.
class ZEMSDK_API KZemGeometryWeightedMap : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemGeometryWeightedMap);

public:
    enum EError : int {
        eError = 0,
        eErrorCount,
    };

    /// Reference clones and deep clones get a copy of the mapping, but aren't connected to the geometries.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the values of the other mapping to the mapping of this map, which is created if necessary. If
    /// `other` has no mapping, deletes the mapping of this map.
    KZemGeometryWeightedMap& operator=(const KZemGeometryWeightedMap& other);

    /// Returns the mapping, or null if there is none.
    KZemWeightedMapping* GetValues() const { return mValues.get(); }
    /// Replaces the mapping. The map owns the new mapping, which must have been created with `new` or be
    /// null. Returns the previous mapping, which the caller must delete. Returns null if there was none, or
    /// if `values` is the current mapping.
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
