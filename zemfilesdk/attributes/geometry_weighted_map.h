#pragma once

#include <memory>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemGeometry;

/// Relates the control points of a geometry to those of one that was made from it.
///
/// The first geometry is a source of the map, and the map a source of the second, with which it is destroyed.
class ZEMSDK_API KZemGeometryWeightedMap : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemGeometryWeightedMap);

public:
    enum EError : int {
        eError = 0,
        eErrorCount,
    };

    /// Both types get a copy of the values, and no geometries.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the values into the mapping that is here, or into a new one. When the other map has none, the
    /// mapping that is here is deleted.
    KZemGeometryWeightedMap& operator=(const KZemGeometryWeightedMap& other);

    /// Null when the map has none.
    KZemWeightedMapping* GetValues() const { return mValues.get(); }
    /// The map owns the mapping from now on, which was made with `new` or is null. The one it had is returned
    /// and is the caller's to delete; null when it is the same one.
    KZemWeightedMapping* SetValues(KZemWeightedMapping* values);

    KZemGeometry* GetSourceGeometry() const;
    KZemGeometry* GetDestinationGeometry() const;

    KError& GetError() { return mError; }
    /// -1 while nothing has failed.
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    std::unique_ptr<KZemWeightedMapping> mValues;
    KError mError;
};

}  // namespace zemsdk_vq_infra
