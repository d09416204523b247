#include "zemfilesdk/attributes/geometry_weighted_map.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemGeometryWeightedMap);

static const char* const kErrorTexts[KZemGeometryWeightedMap::eErrorCount] = {"Error"};

KZemGeometryWeightedMap::KZemGeometryWeightedMap(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mError(kErrorTexts, eErrorCount)
{
}

KZemGeometryWeightedMap::~KZemGeometryWeightedMap() = default;

void KZemGeometryWeightedMap::Destruct(bool recursive, bool dependents)
{
    mValues.reset();
    KZemObject::Destruct(recursive, dependents);
}

KZemGeometryWeightedMap& KZemGeometryWeightedMap::operator=(const KZemGeometryWeightedMap& other)
{
    if (!other.mValues) {
        mValues.reset();
    } else if (mValues) {
        *mValues = *other.mValues;
    } else {
        mValues = std::make_unique<KZemWeightedMapping>(*other.mValues);
    }
    return *this;
}

KZemObject* KZemGeometryWeightedMap::Clone(KZemObject* container, ECloneType type) const
{
    KZemGeometryWeightedMap* clone =
        KZemObjectBinding<KZemGeometryWeightedMap>::Clone(*this, container, type);
    if (clone && type == eReferenceClone) *clone = *this;
    return clone;
}

KZemWeightedMapping* KZemGeometryWeightedMap::SetValues(KZemWeightedMapping* values)
{
    if (values == mValues.get()) return nullptr;
    KZemWeightedMapping* previous = mValues.release();
    mValues.reset(values);
    return previous;
}

KZemGeometry* KZemGeometryWeightedMap::GetSourceGeometry() const
{
    return KZemCheckedCast<KZemGeometry>(GetSrcObject(KZemGeometry::ClassId));
}

KZemGeometry* KZemGeometryWeightedMap::GetDestinationGeometry() const
{
    return KZemCheckedCast<KZemGeometry>(GetDstObject(KZemGeometry::ClassId));
}

}  // namespace zemsdk_vq_infra
